// The catalog of messages: of the PDE solvers, then of the trigonometric transforms.
//
// A message consists of lines, each with a number of its own. Callers in two languages, and the transforms' two
// precisions, have numbers of their own for the same texts.
#include "core/catalog.h"

#include <iterator>

// Five lines about a number of intervals, four about one that must be even.
#define SIZE(axis, name, entry)                                                                                        \
  "The number of intervals along " axis " is %s.", "It must be greater than 0.",                                       \
      "It is the argument " name " of the initialisation,", "which keeps it in int_params[" entry "].",                \
      "Give another one there, and commit again."
// The preprocessor leaves neighbouring literals to be joined, so axis and name must be string
// literals, not variables. A line more or less here moves the numbers of all later solver
// messages. EVEN("x", "nx") takes 38 to 41, and the two uses for phi take 42 to 45 and 46 to 49
// with the same words.
#define EVEN(axis, name)                                                                                               \
  "The number of intervals along " axis " is %s.", "A periodic axis needs an even one.",                               \
      "It is the argument " name " of the initialisation.", "Give another one there, and commit again."
// The value goes in through %g, so it is handed over as a number, where the counts above are
// strings. The entry is one of params, not of int_params: x and phi both name 0, y and theta 1, z
// 2. The use for x takes the numbers 54 to 58, and 247 to 251 in the second copy.
#define LENGTH(axis, entry)                                                                                            \
  "The length along " axis " is %g.", "It must be greater than 0.",                                                    \
      "It is the upper bound less the lower one, in params[" entry "],", "and a commit turns it into a step.",         \
      "Begin with the initialisation again."
#define SWITCHES(entry, most)                                                                                          \
  "int_params[" entry "] is %s.", "It must lie between 0 and " most ".", "The initialisation leaves it as it was.",    \
      "Give it a value before the commit."
// One use gives four lines. The sides along x and y take 87 to 102, then four lines about
// int_params[2] come between, and the sides along z follow from 107 to 114. A number for a side
// along z can't be reached by counting on from those along y.
#define SIDE(side, entry)                                                                                              \
  "int_params[" entry "], the kind of the " side " side, is %s.",                                                      \
      "It must be 0 (values given), 1 (derivatives given) or 2 (periodic).",                                           \
      "The initialisation makes it of the letter D, N or P.", "Begin there again with a letter for each side."
// Unlike the other macros, this one takes its entries with the brackets in them, as two are named
// at once: "[6] and [7]" becomes "int_params[6] and [7],". Six lines for each axis put x at 1185,
// y at 1191 and z at 1197.
#define HALF_PERIODIC(axis, entries)                                                                                   \
  "The kinds of the two sides along " axis " are %s and %s.", "Only one of them is periodic (2).",                     \
      "They stand in int_params" entries ",", "and the initialisation makes them of letters.",                         \
      "Give P for both sides or for none.", "Begin with the initialisation again."

// From 10 on, and from 203 on for callers that count from 1.
static const char *const solvers[] = {
    "zelk: fast solvers of Poisson's and Helmholtz's equation",
    "Error:",
    "Warning:",
    SIZE("x", "nx", "12"),
    SIZE("y", "ny", "13"),
    SIZE("phi", "np", "12"),
    SIZE("theta", "nt", "13"),
    SIZE("z", "nz", "14"),
    EVEN("x", "nx"),
    EVEN("phi", "np"),
    EVEN("phi", "np"),
    EVEN("y", "ny"),
    LENGTH("x", "0"),
    LENGTH("y", "1"),
    LENGTH("phi", "0"),
    LENGTH("theta", "1"),
    LENGTH("z", "2"),
    SWITCHES("5", "15"),
    SWITCHES("5", "63"),
    SIDE("lower x", "6"),
    SIDE("upper x", "7"),
    SIDE("lower y", "8"),
    SIDE("upper y", "9"),
    "int_params[2], the switch of warnings, is %s.",
    "On the sphere it must be 0 (no warnings) or 1 (on the screen).",
    "The initialisation sets it to 1.",
    "Give it another value before the commit.",
    SIDE("lower z", "10"),
    SIDE("upper z", "11"),
    "int_params[5] to [9] are %s, %s, %s, %s and %s.",
    "These kinds of sides don't go together.",
    "Begin with the initialisation again.",
    "int_params[5] to [11] are %s, %s, %s, %s, %s, %s and %s.",
    "Only one side along z is periodic (2).",
    "Begin with the initialisation again, with P for both sides or for none.",
    "int_params[0] doesn't allow this call.",
    "A commit follows an initialisation, and a solve a commit that succeeded;",
    "after a failure begin with the initialisation again.",
    "int_params[0] doesn't allow this call.",
    "A commit on the sphere follows an initialisation, and a solve a commit that succeeded;",
    "after a failure begin with the initialisation again.",
    "The kinds of the sides don't go together; int_params[5] is %s.",
    "Nothing was solved. Begin with the initialisation again.",
    "The transform couldn't be initialised.",
    "It is of type %s. Its own message tells more.",
    "The second transform couldn't be initialised.",
    "It is of type %s. Its own message tells more.",
    "The transform couldn't be committed.",
    "It is of type %s. Its own message tells more.",
    "The second transform couldn't be committed.",
    "It is of type %s. Its own message tells more.",
    "The first transform of a periodic axis couldn't be initialised.",
    "It is of type %s. Its own message tells more.",
    "The second transform of a periodic axis couldn't be initialised.",
    "It is of type %s. Its own message tells more.",
    "The first transform of a periodic axis couldn't be committed.",
    "It is of type %s. Its own message tells more.",
    "The second transform of a periodic axis couldn't be committed.",
    "It is of type %s. Its own message tells more.",
    "A transform along the first axis failed.",
    "It is of type %s.",
    "", // not used
    "A transform failed.",
    "The two axes have transforms of type %s and %s.",
    "The solution isn't complete.",
    "The transform couldn't be released.",
    "It is of type %s. Was the problem committed?",
    "A transform couldn't be released.",
    "The two axes have transforms of type %s and %s.",
    "Was the problem committed?",
    "A spectrum or the solution for one of its modes failed.",
    "With a negative q the equation may have no solution.",
    "The right-hand side couldn't be scaled.",
    "Begin with the initialisation again.",
    "The boundary values couldn't be taken in.",
    "Begin with the initialisation again.",
    "The step along y is %g.",
    "It must be greater than 0.",
    "A commit that keeps the last set-up takes the steps from there.",
    "The solution couldn't be stored.",
    "Begin with the initialisation again.",
    "The equation may have no solution, or more than one|: q is %g.",
    "Without given values the mean of the solution is set to 0.",
    "The sizes or places in int_params have changed since the commit.",
    "The solution can be wrong.",
    "", // not used
    "", // not used
    "A solution is looked for all the same.",
    "The transform along phi couldn't be released.",
    "It is of type %s. Was the problem committed?",
    "The second transform along phi couldn't be released.",
    "The transforms are of type %s and %s.",
    "Was the problem committed?",
    "The spectrum along phi couldn't be found.",
    "The step along phi is 0.",
    "The right-hand side on the sphere couldn't be transformed.",
    "Begin with the initialisation again.",
    "The equations along theta couldn't be solved.",
    "Begin with the initialisation again.",
    "The step along theta is %g.",
    "It must be greater than 0.",
    "A commit that keeps the last set-up takes the steps from there.",
    "The right-hand side on the sphere couldn't be scaled.",
    "The step along phi is 0.",
    "The equation on the sphere may have more than one solution.",
    "The mean of the solution is set to 0.",
    "The sizes or places in int_params have changed since the commit on the sphere.",
    "The solution can be wrong.",
    "q is %g, which is less than 0.",
    "The equation on the sphere may have no solution, or more than one.",
    "A solution is looked for all the same.",
    "Something is wrong that has no message of its own.",
    "The step along z may be 0 or less,",
    "or the parameters may have been changed between two calls.",
    "Begin with the initialisation again.",
    "ZELK_Poisson_Library_Log.txt couldn't be opened in the working folder.",
    "A message is lost.",
};

// From 1185 on, and from 1203 on.
static const char *const periodic_sides[] = {
    HALF_PERIODIC("x", "[6] and [7]"),
    HALF_PERIODIC("y", "[8] and [9]"),
    HALF_PERIODIC("z", "[10] and [11]"),
};

// From 396 on, and from 407 on.
static const char *const transform_heads[] = {"zelk: trigonometric transforms", "Error:", "Warning:"};
// A table apart from the heads, because the numbers 399 to 406 between the two have no text. In
// one table eight empty entries would have to fill that gap, or 407 would get the wrong line.
static const char *const transform_notes[] = {
    "Something is wrong that has no message of its own.",
    "%s couldn't be opened in the working folder.",
    "A message is lost.",
};

// Four times from 410 on.
static const char *const transforms[] = {
    "int_params[6], the status, is %s.",
    "A commit follows an initialisation.",
    "The size n is %s.",
    "It must be at least 2.",
    "The type is %s.",
    "It must lie between 0 and 5:",
    "sine and cosine transforms, staggered ones, and those of type IV.",
    "Begin with the initialisation again.",
    "A table of the transform holds a 0 that doesn't belong there.",
    "The real parameters were changed after the commit.",
    "Commit again.",
    "The transform isn't ready.",
    "int_params[6], the status, is %s.",
    "After a warning of the commit, set it to 0 to go on;",
    "after a failure begin with the initialisation again.",
    "The result can't be scaled.",
    "The size n is %s.",
    "int_params[0] was changed after the commit.",
    "The tolerance is %g.",
    "It must not be negative.",
    "It is params[0],",
    "with which the ends of the line are compared.",
    "It has been set to %g.",
    "The first value, %s in magnitude,",
    "is above the tolerance %g.",
    "A sine transform takes it for 0.",
    "The last value, %s in magnitude,",
    "is above the tolerance %g.",
    "A sine transform takes it for 0.",
    "The last value, %s in magnitude,",
    "is above the tolerance %g.",
    "A staggered cosine transform takes it for 0.",
    "int_params[9], the number of threads, is %s.",
    "It must not be negative.",
    "It has been set to %s.",
    "The first value, %s in magnitude,",
    "is above the tolerance %g.",
    "A staggered sine transform takes it for 0.",
    "The Fourier transform failed: %s.",
};

// Where texts are found: `times` blocks of numbers with the same ones.
static const struct {
  // The copies lie end to end from `first` on, so a block covers times * size numbers. The 193
  // lines of the solvers answer to 10 to 202 and again to 203 to 395, right up to the heads at
  // 396.
  int32_t first, times;
  // Points into a static table, so a block owns nothing and copies of a text are never made.
  const char *const *texts;
  // Taken from the table itself, so it also sets where the second copy begins. One more line among
  // the solvers would start that copy at 204 instead of 203 and let it run to 397, over the first
  // two heads.
  int32_t size;
} blocks[] = {
    {10, 2, solvers, std::size(solvers)},
    {396, 1, transform_heads, std::size(transform_heads)},
    {407, 1, transform_notes, std::size(transform_notes)},
    {410, 4, transforms, std::size(transforms)},
    {1185, 2, periodic_sides, std::size(periodic_sides)},
};

// Goes through the blocks in order and returns from the first that covers the number. As the
// ranges don't overlap, their order doesn't matter now; if they did, the earlier block would win.
// The result is a string literal, or part of static storage in any case: it is never null, and a
// caller must not free it.
const char *catalog_text(int32_t number) {
  // No block covers 0, so without this line it would get the empty text at the end.
  if (number == 0) return "zelk: a message couldn't be written.";
  for (const auto &block : blocks) {
    // Negative for a number below the block, such as 300 against 396, which the next test turns
    // away before the place serves as an index.
    const int32_t place = number - block.first;
    // For 500 the block at 410 gives place 90, which is below 4 * 39 = 156, and 90 % 39 = 12 picks
    // the line on int_params[6] in the third copy. For 1203 the place is 18, and 18 % 18 = 0 is
    // the first line about x again.
    if (place >= 0 && place < block.times * block.size) return block.texts[place % block.size];
  }
  // Reached by numbers in the gaps, such as 1 to 9, 399 to 406 and 566 to 1184, and by those above
  // 1220. An unused entry of a table gives the same empty text, so a caller can't tell the two
  // apart.
  return "";
}
