// Boxes: a random grid must come back from the right-hand side that the difference equations give it.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <string>
#include <vector>

#include "core/zelk_core_settings.h"
#include "tests/pde/api.h"
#include "tests/support/fill.h"
#include "tests/support/guarded.h"

using namespace zelk::test;

namespace {

// Makes up a solution on a grid, computes the right-hand side that belongs to it, and expects the
// solver to give the solution back. A box describes the problem; example draws the values and
// evaluates the difference equations in double; solve packs them for the solver, calls init once,
// then commit and solve in each round, and measures the error. expect_solved adds the statuses
// that follow from q and the sides. Places that mustn't be read are filled with this NaN. Tests
// that count live blocks expect the old count at their end.
constexpr double nan = std::numeric_limits<double>::quiet_NaN();

// In two dimensions there is nothing along z. With free steps along x the grid may hold only its unknowns.
struct box {
  // Counts steps, so an axis has n + 1 points.
  std::vector<int64_t> n;
  // D gives the value at a side, N the derivative, and PP closes the axis to a ring. The lower end
  // comes first.
  std::string letters; // two for each axis
  double q = 0;
  std::vector<double> x_steps = {};
  bool reduced = false;
  bool steps_of_one = false;
  bool smooth = false;
  double thickness = 0; // of the last axis, along which nothing changes

  int dimensions() const { return int(n.size()); }
  bool free_steps() const { return !x_steps.empty(); }
  // With q = 0 and no D, a constant can be added to any solution. The solver reports this as
  // status 1.
  bool open() const { return letters.find('D') == std::string::npos; }
  double length(int axis) const {
    if (thickness > 0 && axis == dimensions() - 1) return thickness;
    // Lengths of 1, 1.3 and 1.6 differ, so mixed-up axes change the result.
    return steps_of_one ? double(n[axis]) : 1 + 0.3 * axis;
  }
  double step(int axis, int64_t i) const {
    return axis == 0 && free_steps() ? x_steps[i] : length(axis) / double(n[axis]);
  }
  std::string name() const {
    std::string text = letters + " q " + std::to_string(q);
    for (int64_t size : n) text += " " + std::to_string(size);
    return text + (reduced ? " reduced" : "");
  }
};

struct point {
  int64_t at[3];
  int64_t operator[](int axis) const { return at[axis]; }
};

template <class T> struct example {
  // Kept by reference, so the box has to outlive the example. It stands first because the members
  // below are initialised from it.
  const box &b;
  int dims = b.dimensions();
  int64_t nx = b.n[0] + 1, ny = b.n[1] + 1, nz = dims == 3 ? b.n[2] + 1 : 1;
  std::vector<double> u = std::vector<double>(nx * ny * nz);
  // Derivatives pointing outwards, at 2 * axis + upper.
  std::vector<double> derivatives[6];
  // The seed comes from the box alone, so a failure repeats.
  random_source random{uint64_t(b.letters.size() + b.n[0])};

  double &value(point p) { return u[p[0] + nx * (p[1] + ny * p[2])]; }
  char side(int axis, bool upper) const { return b.letters[2 * axis + upper]; }
  // A point's place among the values of a side.
  int64_t place(int axis, point p) const {
    return axis == 0 ? p[1] + ny * p[2] : axis == 1 ? p[0] + nx * p[2] : p[0] + nx * p[1];
  }

  template <class Body> void for_points(Body body) const {
    for (int64_t k = 0; k < nz; ++k)
      for (int64_t j = 0; j < ny; ++j)
        for (int64_t i = 0; i < nx; ++i) body(point{{i, j, k}});
  }

  example(const box &b) : b(b) {
    for (auto &side : derivatives) {
      side.resize(nx * ny * nz);
      // Rounded to T first, so that the solver gets exactly the number the equations use.
      for (double &g : side) g = double(T(random.rough()));
    }
    // On a grid of inner points the values at both ends of z would be means of what isn't there.
    if (b.reduced || b.smooth) {
      for (auto &side : derivatives) std::fill(side.begin(), side.end(), 0.25);
    }
    for_points([&](point p) {
      auto wave = [&](int axis) { return std::cos(0.3 + 2 * std::numbers::pi * double(p[axis]) / double(b.n[axis])); };
      value(p) = double(T(b.smooth ? wave(0) * wave(1) : random.rough()));
    });
    if (b.thickness > 0) {
      for (int side = 0; side < 2 * dims; ++side)
        std::fill(derivatives[side].begin(), derivatives[side].end(), side / 2 == dims - 1 ? 0 : 0.25);
      for_points([&](point p) { value(p) = value(dims == 2 ? point{{p[0], 0, 0}} : point{{p[0], p[1], 0}}); });
    }
    // A ring's last point is its first, so the two have to agree. This comes after the values are
    // drawn, which know nothing of rings.
    for_points([&](point p) {
      point first = p;
      for (int axis = 0; axis < dims; ++axis) {
        if (side(axis, false) == 'P' && p[axis] == b.n[axis]) first.at[axis] = 0;
      }
      value(p) = value(first);
    });
  }

  // Whether the point has an equation. Others must not be read.
  bool is_unknown(point p) const {
    for (int axis = 0; axis < dims; ++axis) {
      if (p[axis] == 0 && side(axis, false) == 'D') return false;
      // A ring has its equation at the first point, so its upper end drops out as D's does. With n
      // = 4, DN has unknowns 1 to 4 and PP 0 to 3.
      if (p[axis] == b.n[axis] && side(axis, true) != 'N') return false;
    }
    return true;
  }

  double derivative(int axis, bool upper, point p) const {
    const std::vector<double> &g = derivatives[2 * axis + upper];
    // Means of two rows at the ends of a side: in two dimensions along it, in three along z.
    const int along = dims == 2 ? 1 - axis : 2;
    if (axis == along || (p[along] > 0 && p[along] < b.n[along])) return g[place(axis, p)];
    point next = p;
    // The neighbour lies inwards: 1 beside 0, n - 1 beside n.
    next.at[along] += p[along] ? -1 : 1;
    return 0.5 * (g[place(axis, p)] + g[place(axis, next)]);
  }

  double right_hand_side(point p) {
    double f = b.q * value(p);
    for (int axis = 0; axis < dims; ++axis) {
      const int64_t i = p[axis], n = b.n[axis];
      const bool at_end = side(axis, i > 0) == 'N' && (i == 0 || i == n);
      point before = p, after = p;
      // On a ring n is the same point as 0, so n - 1 comes before 0 and 1 after n. The steps a and
      // c wrap round in the same way.
      before.at[axis] = i ? i - 1 : n - 1;
      after.at[axis] = i < n ? i + 1 : 1;
      const double a = b.step(axis, (i + n - 1) % n), c = b.step(axis, i % n);
      if (at_end) {
        const double h = i ? a : c;
        // The point beyond the end is taken as the inner neighbour plus 2·h·g, where g is the
        // outward derivative. Put into the usual difference for -u'', it leaves 2·(u - inner) / h²
        // - 2·g / h.
        f += 2 * (value(p) - value(i ? before : after)) / (h * h) - 2 * derivative(axis, i > 0, p) / h;
      } else {
        // -u'' with unequal steps. For a = c = h it becomes (2·u - before - after) / h².
        f += 2 / (a + c) * ((value(p) - value(before)) / a + (value(p) - value(after)) / c);
      }
    }
    return f;
  }

  // Whether the grid holds the point, and its sizes.
  bool is_stored(point p) const {
    if (!b.reduced) return true;
    for (int axis = 0; axis < dims; ++axis) {
      // A ring keeps 1 to n here, not 0 to n - 1. With n = 5, DD holds 4 points, NN 6, and DN, ND
      // and PP 5 each.
      if (p[axis] == 0 && side(axis, false) != 'N') return false;
      if (p[axis] == b.n[axis] && side(axis, true) == 'D') return false;
    }
    return true;
  }
};

template <class T> struct solved {
  int64_t commit_status, status, after;
  double error; // the largest, over the largest value
};

// A second right-hand side goes through the same set-up.
template <class T> solved<T> solve(const box &b, int rounds = 1) {
  using use = api<T>;
  example<T> e(b);
  const int dims = e.dims;
  std::vector<double> f, u;
  std::vector<int64_t> sizes = b.n;
  e.for_points([&](point p) {
    if (!e.is_stored(p)) return;
    point first = p; // a ring's last point stands for the first where that isn't stored
    for (int axis = 0; axis < dims; ++axis) {
      if (b.reduced && e.side(axis, true) == 'P' && p[axis] == b.n[axis]) first.at[axis] = 0;
    }
    // Points without an equation go in as NaN but are compared afterwards like the others, so the
    // solver has to write given values and a ring's end itself.
    f.push_back(e.is_unknown(first) ? e.right_hand_side(first) : nan);
    u.push_back(e.value(p));
  });
  // Values of sides, in the grid that is stored: those of the second plane serve where the first isn't.
  std::vector<T> sides[6];
  for (int side = 0; side < 2 * dims; ++side) {
    const int axis = side / 2;
    const char letter = b.letters[side];
    e.for_points([&](point p) {
      if (p[axis] != (side % 2 ? b.n[axis] : 0)) return;
      point inner = p;
      // One step off the side, so that is_stored judges the point by the other axes. With a single
      // step there is no inner plane to go to.
      inner.at[axis] = b.n[axis] > 1 ? 1 : p[axis];
      if (b.reduced && b.n[axis] > 1 && !e.is_stored(inner)) return;
      const double g = letter == 'D' ? e.value(p) : e.derivatives[side][e.place(axis, p)];
      sides[side].push_back(letter == 'P' ? T(nan) : T(g));
    });
  }
  guarded<T> grid(f.size()), x_lo(sides[0]), x_hi(sides[1]), y_lo(sides[2]), y_hi(sides[3]), z_lo(sides[4]),
      z_hi(sides[5]), letters_unused(1);
  const int64_t nx = b.n[0], ny = b.n[1], nz = dims == 3 ? b.n[2] : 0;
  // The exact length for each case: {4, 1} needs 10 + 8 = 18, or 10 + 1 + 11 = 22 with a ring
  // along x.
  const int64_t params_length = dims == 2        ? 5 * nx / 2 + (b.letters[0] == 'P' ? ny + 11 : 8)
                                : b.free_steps() ? 5 * (ny + nz) / 2 + nx + 14
                                                 : 5 * (nx + ny) / 2 + 11;
  guarded<T> params(params_length);
  guarded<int64_t> ints(125);
  // A filling without meaning, so that init has to set what is used later. The form of the grid in
  // ints[4] is in place before init.
  for (int64_t i = 0; i < 125; ++i) ints[i] = 77;
  ints[4] = b.reduced;
  // With free steps init gets a length of 1 along x, even for a single step of 0.7. The steps
  // themselves go to commit.
  const T zero = 0, x = T(b.free_steps() ? 1 : b.length(0)), y = T(b.length(1)), z = T(dims == 3 ? b.length(2) : 0),
          q = T(b.q);
  dfti_node *first = nullptr, *second = nullptr;
  solved<T> result = {};
  if (dims == 2)
    use::init_2d(&zero, &x, &zero, &y, &nx, &ny, b.letters.data(), &q, ints, params, &result.status);
  else
    use::init_3d(&zero, &x, &zero, &y, &zero, &z, &nx, &ny, &nz, b.letters.data(), &q, ints, params, &result.status);
  EXPECT_EQ(result.status, 0);
  EXPECT_EQ(ints[0], 0);
  ints[1] = ints[2] = 0;
  for (int round = 0; round < rounds && !result.status; ++round) {
    // Later rounds start from a spoiled state, and ints[0] has to be back at 0 in the end.
    if (round) ints[0] = 9, ints[5] = 0;
    if (!round) ints[5] = 0;
    // The solution takes the place of the right-hand side, so each round fills the grid anew.
    for (size_t i = 0; i < f.size(); ++i) grid[i] = T(f[i]);
    if (dims == 2) {
      use::commit_2d(grid, x_lo, x_hi, y_lo, y_hi, &first, ints, params, &result.commit_status);
      use::solve_2d(grid, x_lo, x_hi, y_lo, y_hi, &first, ints, params, &result.status);
    } else if (b.free_steps()) {
      // The calls for free steps are in single precision, so such a box has to be solved as float.
      if constexpr (sizeof(T) == 4) {
        guarded<float> steps(std::vector<float>(b.x_steps.begin(), b.x_steps.end()));
        zelk_pdepl_avx2_s_commit_helmholtz_nonuniform_3d(grid, x_lo, x_hi, y_lo, y_hi, z_lo, z_hi, &first, &second,
                                                         ints, params, steps, &result.commit_status);
        zelk_pdepl_avx2_s_helmholtz_nonuniform_3d(grid, x_lo, x_hi, y_lo, y_hi, z_lo, z_hi, &first, &second, ints,
                                                  params, &result.status);
      }
    } else {
      use::commit_3d(grid, x_lo, x_hi, y_lo, y_hi, z_lo, z_hi, &first, &second, ints, params, &result.commit_status);
      use::solve_3d(grid, x_lo, x_hi, y_lo, y_hi, z_lo, z_hi, &first, &second, ints, params, &result.status);
    }
  }
  result.after = ints[0];
  double mean = 0, largest = 0;
  // Where a constant is open, the solver's choice is the solution whose plain mean over the stored
  // points is 0. Taking the mean off u makes the two comparable.
  if (result.status == 1) {
    for (double v : u) mean += v / double(u.size());
  }
  for (size_t i = 0; i < u.size(); ++i) {
    largest = std::max(largest, std::abs(u[i]));
    const double error = std::abs(double(grid[i]) - (u[i] - mean));
    // std::max would drop a NaN, since comparing with it is false. As 1e9 it fails any bound.
    result.error = std::max(result.error, std::isnan(error) ? 1e9 : error);
  }
  result.error /= largest;
  int64_t status = 0;
  if (dims == 2)
    zelk_pdepl_avx2_free_helmholtz_2d(&first, ints, &status);
  else
    zelk_pdepl_avx2_free_helmholtz_3d(&first, &second, ints, &status);
  EXPECT_TRUE(status == 0 || result.commit_status < 0) << b.name();
  return result;
}

const char *const pairs[] = {"DD", "DN", "ND", "NN", "PP"};

template <class T> void expect_solved(const box &b, double bound, int rounds = 1) {
  const solved<T> s = solve<T>(b, rounds);
  // A negative q gets a warning of 1 from commit, and the solve goes on.
  EXPECT_EQ(s.commit_status, b.q < 0) << b.name();
  EXPECT_EQ(s.status, b.open() && b.q == 0) << b.name();
  EXPECT_EQ(s.after, 0) << b.name();
  EXPECT_LT(s.error, bound) << b.name() << " bytes " << sizeof(T);
}

} // namespace

TEST(boxes, give_back_a_plane) {
  const int64_t live = zelk_core_live_blocks();
  for (const char *x : pairs) {
    for (const char *y : pairs) {
      for (double q : {0.0, 1.0}) {
        // With {4, 1} and DD along y there is no unknown at all, only given values.
        for (std::vector<int64_t> n : {std::vector<int64_t>{4, 1}, {5, 2}, {8, 6}, {7, 9}, {33, 40}}) {
          const box b = {n, std::string(x) + y, q};
          expect_solved<double>(b, 1e-11);
          expect_solved<float>(b, 2e-3);
        }
      }
    }
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(boxes, give_back_a_box) {
  const int64_t live = zelk_core_live_blocks();
  for (const char *x : pairs) {
    for (const char *y : pairs) {
      for (const char *z : pairs) {
        for (double q : {0.0, 1.0}) {
          for (std::vector<int64_t> n : {std::vector<int64_t>{4, 5, 1}, {5, 4, 2}, {6, 19, 7}}) {
            const box b = {n, std::string(x) + y + z, q};
            expect_solved<double>(b, 1e-11);
            expect_solved<float>(b, 2e-3);
          }
        }
      }
    }
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

// Pivots become 0 here on the way to a solution that exists. Where there is none, all that is asked for is an end.
TEST(boxes, take_a_negative_q) {
  for (const char *x : pairs) {
    for (const char *y : pairs) {
      for (const char *z : {"", "DD", "DN", "ND", "NN", "PP"}) {
        const int64_t live = zelk_core_live_blocks();
        box b = {{4, 4}, std::string(x) + y + z, -1, {}, false, true};
        if (*z) b.n.push_back(4);
        // The sums of one eigenvalue of each axis, which q mustn't meet.
        std::vector<double> sums = {0};
        for (int axis = 0; axis < b.dimensions(); ++axis) {
          const std::string pair = b.letters.substr(2 * axis, 2);
          std::vector<double> next;
          // With 4 steps DD has modes 1 to 3, NN 0 to 4, and the other pairs 0 to 3.
          for (int mode = pair == "DD"; mode < (pair == "NN" ? 5 : 4); ++mode) {
            // With steps of one the eigenvalues are (2·sin(π·angle))². DD's first mode has angle
            // 1/8 and gives 0.586; unlike ends shift the mode by a half.
            const double angle = pair == "PP" ? mode / 4.0 : (mode + (pair[0] != pair[1]) * 0.5) / 8.0;
            const double root = 2 * std::sin(std::numbers::pi * angle);
            for (double sum : sums) next.push_back(sum + root * root);
          }
          sums = next;
        }
        double distance = 9;
        // With q = -1 the system's eigenvalues are sum - 1, and one at 0 would leave no solution
        // to compare with.
        for (double sum : sums) distance = std::min(distance, std::abs(sum - 1));
        if (distance > 1e-6) {
          expect_solved<double>(b, 1e-11);
          expect_solved<float>(b, 1e-3);
        } else {
          EXPECT_EQ(solve<double>(b).commit_status, 1);
        }
        EXPECT_EQ(zelk_core_live_blocks(), live);
      }
    }
  }
}

// This q is one of x's eigenvalues, to the last bit.
TEST(boxes, refuse_a_q_without_a_solution) {
  // With 4 steps of one, NN's mode 4 and PP's mode 2 both have the eigenvalue 4, and y's constant
  // mode adds 0. So 4 + q = 0, and the solve has to refuse with -100.
  for (std::string x : {"NN", "PP"}) {
    for (const char *y : {"NN", "PP"})
      EXPECT_EQ(solve<double>({{4, 4}, x + y, -4, {}, false, true}).status, -100) << x << y;
  }
}

TEST(boxes, take_another_right_hand_side) {
  for (const char *x : pairs) {
    expect_solved<double>({{6, 5}, std::string(x) + "DN", 1}, 1e-11, 3);
    expect_solved<float>({{6, 5, 4}, std::string(x) + "NDNN", 1}, 1e-3, 3);
    expect_solved<double>({{6, 5, 4}, std::string(x) + "NNPP", 1}, 1e-11, 3);
    expect_solved<float>({{5, 6, 4}, std::string("NN") + x + "PP", 1, {0.1, 0.2, 0.15, 0.3, 0.25}}, 1e-3, 3);
  }
}

// Smooth modes are what single precision loses first.
TEST(boxes, keep_smooth_solutions_in_single_precision) {
  for (const char *x : pairs)
    expect_solved<float>({{1024, 1024}, std::string(x) + "DD", 0, {}, false, false, true}, 1e-4);
}

// What the other axes add to the equations is little beside the links between thin layers, and all that counts.
TEST(boxes, may_be_thin) {
  for (std::string x : {"DD", "DN", "ND"}) {
    for (const char *z : {"NN", "PP"}) {
      for (double thickness : {1e-3, 1e-6, 1e-7}) {
        // At 1e-7 the thin steps are 1e-9 and their links 1e18, where doubles lie 128 apart. A
        // step of 1/8 along x contributes links of 64, which a plain sum would lose.
        expect_solved<double>({{8, 100}, x + z, 0, {}, false, false, false, thickness}, 1e-11);
        expect_solved<double>({{6, 5, 100}, x + "PP" + z, 0, {}, false, false, false, thickness}, 1e-11);
      }
    }
  }
  // Here q is all that keeps the mean, or just less than nothing.
  for (std::string x : {"NN", "PP"}) {
    for (const char *z : {"NN", "PP"}) {
      for (double q : {1.0, -1.0}) {
        // A q of -1 makes commit warn, yet the error bound stays the same.
        expect_solved<double>({{8, 100}, x + z, q, {}, false, false, false, 1e-6}, 1e-11);
        expect_solved<double>({{6, 5, 100}, x + "PP" + z, q, {}, false, false, false, 1e-6}, 1e-11);
      }
    }
  }
}

// With fine steps a q of 1 adds little to the equations, but isn't nothing.
TEST(boxes, keep_the_mean_on_fine_grids) {
  for (const char *x : pairs) {
    // 512 steps along x put 2 · 512² = 524288 on the diagonal, to which q adds 1.
    for (const char *y : pairs) expect_solved<float>({{512, 512}, std::string(x) + y, 1, {}, false, false, true}, 1e-4);
  }
}

TEST(boxes, take_free_steps) {
  const int64_t live = zelk_core_live_blocks();
  for (const char *x : pairs) {
    for (const char *y : pairs) {
      for (const char *z : pairs) {
        for (double q : {0.0, 1.0}) {
          for (bool reduced : {false, true}) {
            const std::string letters = std::string(x) + y + z;
            // A single step along x leaves two points there. The reduced form is asked for with
            // five steps.
            if (!reduced) expect_solved<float>({{1, 4, 5}, letters, q, {0.7}}, 1e-3);
            if (!reduced) expect_solved<float>({{2, 5, 4}, letters, q, {0.3, 0.7}}, 1e-3);
            expect_solved<float>({{5, 6, 4}, letters, q, {0.1, 0.2, 0.15, 0.3, 0.25}, reduced}, 1e-3);
          }
        }
      }
    }
  }
  EXPECT_EQ(zelk_core_live_blocks(), live);
}

TEST(boxes, share_their_work_among_threads) {
  expect_solved<double>({{40, 52, 60}, "DNPPNN", 1}, 1e-10);
  expect_solved<double>({{61, 50, 40}, "PPNDDD", 0}, 1e-10);
  // 40 free steps of 0.025 make a length of 1, here in the reduced form.
  expect_solved<float>({{40, 52, 60}, "NNDDPP", 1, std::vector<double>(40, 0.025), true}, 1e-2);
}
