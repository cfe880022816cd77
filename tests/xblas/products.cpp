// Every routine against the scalar model, to the last bit. Whatever must not be read holds NaN: the other triangle, the
// corners of a band, gaps between elements, the imaginary parts of Hermitian diagonals.
#include "tests/xblas/model.h"

namespace zelk::test {
namespace {

// A call with its matrix in storage, and the matrix as a whole.
template <class T> struct prepared {
  xblas_call<T> call;
  stored_matrix<T> a;
  std::vector<T> values; // m by n
  bool symmetric, upper;

  // The initializers read the parameter c. The matrix is built in the body, because stored() needs
  // call, symmetric and upper to be set.
  prepared(xblas_call<T> c, std::vector<T> numbers, int64_t more_lda)
      : call(c), values(std::move(numbers)), symmetric(c.name == routine::symv || c.name == routine::hemv),
        upper(c.form == ZELK_BLAS_UPPER) {
    const bool by_rows = c.p.order == ZELK_BLAS_ROWS, band = c.name == routine::gbmv;
    // The leading dimension is the least that fits plus more_lda. A band with kl = 1 and ku = 2
    // needs 4.
    const int64_t lda = (band ? c.kl + c.ku + 1 : by_rows ? c.n : c.m) + more_lda, kl = c.kl, ku = c.ku;
    call.p.lda = lda;
    // For a band this holds only where stored() is true. With kl = 1, ku = 2 and lda = 4 by
    // columns, (3, 2) lies at 2 + 3 - 2 + 8 = 11, and (0, 3), outside the band, would fall on the
    // same 11.
    const auto position = [=](int64_t i, int64_t j) {
      if (band) return by_rows ? kl + j - i + i * lda : ku + i - j + j * lda;
      return by_rows ? i * lda + j : i + j * lda;
    };
    a = make_matrix<T>(
        c.m, c.n, position, [this](int64_t i, int64_t j) { return stored(i, j); }, values);
    // Only the storage gets these NaNs. The numbers in values stay as they were, and the model
    // ignores their imaginary parts on the diagonal.
    if constexpr (is_complex<T>) {
      for (int64_t i = 0; i < c.n && c.name == routine::hemv; ++i) a(i, i).im = nans<T>(1)[0].im;
    }
  }
  // Takes indices of A itself, not of op(A), so callers with a transposed form must swap them.
  bool stored(int64_t i, int64_t j) const {
    if (symmetric) return upper ? i <= j : i >= j;
    return call.name != routine::gbmv || (j - i <= call.ku && i - j <= call.kl);
  }
  // The form of a symmetric matrix names a triangle, not a transposition, so it never turns the
  // matrix.
  bool plain() const { return symmetric || call.form == ZELK_BLAS_PLAIN; }
  // The length of y; columns() gives that of x and tail.
  int64_t rows() const { return plain() ? call.m : call.n; }
  int64_t columns() const { return plain() ? call.n : call.m; }
  // Element (i, j) of op(A).
  T operator()(int64_t i, int64_t j) const {
    // A symmetric matrix takes elements of the missing triangle from their mirror image. With the
    // upper one stored and m = 3, (2, 0) reads values[0 + 2 * 3], which is (0, 2).
    const bool turned = symmetric ? !stored(i, j) : !plain();
    const T element = values[turned ? j + i * call.m : i + j * call.m];
    const bool conjugates = call.name == routine::hemv || call.form == ZELK_BLAS_CONJUGATED;
    return turned && conjugates ? conjugate(element) : element;
  }

  std::vector<T> expected(const std::vector<T> &x, const std::vector<T> &tail, const std::vector<T> &y) const {
    std::vector<T> result(rows());
    for (int64_t i = 0; i < rows(); ++i) {
      // The second function swaps the indices for a transposed form, as stored() expects those of
      // A. A symmetric matrix has all its elements, the missing triangle being mirrored.
      result[i] = model_result_in<T>(
          call.p.prec, call, columns(), [&](int64_t j) { return (*this)(i, j); },
          [&](int64_t j) { return symmetric || (plain() ? stored(i, j) : stored(j, i)); },
          [&](int64_t j) { return call.name == routine::hemv && i == j; }, x, tail, y[i]);
    }
    return result;
  }

  // The call on guarded arrays. `tail` is used if the call has one.
  std::vector<T> result(const std::vector<T> &x, const std::vector<T> &tail, const std::vector<T> &y,
                        placement at = {1, 1, 0}) const {
    const guarded<T> matrix(a.data, at.odd_bytes), head(spread(x, at.incx), at.odd_bytes);
    const guarded<T> rest(spread(tail, at.incx), at.odd_bytes);
    guarded<T> to(spread(y, at.incy), at.odd_bytes);
    // The pointers go into a copy, so the prepared call stays unchanged and can be run again. The
    // guarded arrays outlive run(c).
    xblas_call<T> c = call;
    c.p.a = matrix;
    c.p.x = head;
    // Until here the pointer only tells that there is a second vector; now it gets the real one.
    if (c.p.tail) c.p.tail = rest;
    c.p.y = to;
    c.p.incx = at.incx;
    c.p.incy = at.incy;
    run(c);
    return gathered(to, y.size(), at.incy);
  }
};

// Symmetric routines come last, since the tests ask for name >= routine::symv. The names below are
// indexed by the routine's value and must keep its order.
const routine routines[] = {routine::gemv, routine::gbmv, routine::symv, routine::hemv};
const char *const names[] = {"gemv", "gbmv", "symv", "hemv"};
const int32_t precisions[] = {ZELK_BLAS_SINGLE, ZELK_BLAS_DOUBLE, ZELK_BLAS_INDIGENOUS, ZELK_BLAS_EXTRA};

template <class T> std::string describe(const xblas_call<T> &c) {
  std::ostringstream text;
  // The letter is picked by two bits: complex double gives 1 * 2 + 1 = 3, a z.
  text << "sdcz"[is_complex<T> * 2 + (sizeof(real_of<T>) == 8)] << names[int(c.name)] << (c.p.tail ? "2" : "")
       << ", order " << c.p.order << ", form " << c.form << ", precision " << c.p.prec << ", " << c.m << " by " << c.n
       << ", strip " << c.strip << ", band " << c.kl << " " << c.ku << ", alpha " << in_hex(c.p.alpha) << ", beta "
       << in_hex(c.p.beta);
  return text.str();
}

// Calls check(call) for every routine that T has, with one vector and with two, for every form of its matrix.
template <class T, class Check> void for_each_call(const Check &check) {
  // Serves as a non-null mark for calls with two vectors; prepared::result puts the real array in
  // its place.
  static const T tail{};
  for (routine name : routines) {
    if (name == routine::hemv && !is_complex<T>) continue;
    const bool symmetric = name >= routine::symv;
    for (int32_t order : {ZELK_BLAS_COLUMNS, ZELK_BLAS_ROWS}) {
      // Relies on the forms having consecutive values, two for triangles and three for the rest.
      for (int32_t form = symmetric ? 121 : 111; form <= (symmetric ? 122 : 113); ++form) {
        for (bool two : {false, true}) {
          // Sizes and bands are placeholders, which each check replaces in its own copy.
          xblas_call<T> c{name, form, 1, 1, 0, 0, {}};
          c.p.order = order;
          c.p.tail = two ? &tail : nullptr;
          c.p.incx = c.p.incy = 1;
          check(c);
        }
      }
    }
  }
}

template <class T> void check_call(xblas_call<T> c, uint64_t seed, placement at) {
  // The padding of the leading dimension runs through 0, 1 and 2 with the seed. Matrix and vectors
  // get different seeds, so mixing them up shows.
  const prepared<T> p(c, rough_numbers<T>(c.m * c.n, seed), seed % 3);
  const auto x = rough_numbers<T>(p.columns(), seed + 1), y = rough_numbers<T>(p.rows(), seed + 3);
  std::vector<T> tail = rough_numbers<T>(p.columns(), seed + 2);
  // A failed assertion leaves only this function, which is why the callers ask for HasFatalFailure
  // after it.
  ASSERT_TRUE(same_bits(p.result(x, tail, y, at), p.expected(x, tail, y))) << describe(p.call);
}

template <class T> void check_bits() {
  const int64_t sizes[] = {1, 3, 15, 16, 17, 33};
  const T factors[] = {number<T>(0), number<T>(1), number<T>(-0.7, 0.3)};
  uint64_t seed = 0;
  for_each_call<T>([&](xblas_call<T> c) {
    for (int32_t prec : precisions) {
      for (int64_t n : sizes) {
        // Counts through the pairs of alpha and beta: 5 gives factors[1] and factors[2], so alpha
        // is 1 and beta the general number.
        for (int both = 0; both < 9; ++both) {
          ++seed;
          c.n = n;
          // Symmetric matrices must be square. This comes before kl, whose limit depends on m.
          c.m = c.name >= routine::symv ? n : sizes[seed % 6];
          // The remainder keeps kl below m and at most 18; ku is bounded by n in the same way.
          c.kl = seed / 2 % std::min<int64_t>(c.m, 19);
          c.ku = seed / 3 % std::min<int64_t>(c.n, 19);
          c.p.prec = prec;
          c.p.alpha = factors[both / 3];
          c.p.beta = factors[both % 3];
          check_call(c, seed, placements[seed % 6]); // the last two have an increment of 0
          if (testing::Test::HasFatalFailure()) return;
        }
      }
    }
  });
}

TEST(Xblas, HasTheBitsOfTheModel) {
  for_each_type([]<class T>(T) { check_bits<T>(); });
}

// Sums of thousands of rows are kept at a time, and eight columns join them in a pass.
TEST(Xblas, TallAndWideMatrices) {
  for_each_type([]<class T>(T) {
    for_each_call<T>([](xblas_call<T> c) {
      if (c.name != routine::gemv) return;
      for (int32_t prec : precisions) {
        for (bool tall : {true, false}) {
          // Nine columns are one more than a pass of eight, so a single column remains.
          c.m = tall ? 2117 : 9;
          c.n = tall ? 9 : 2117;
          c.p.prec = prec;
          c.p.alpha = c.p.beta = number<T>(0.3, 0.1);
          // The precision doubles as the seed, so a tall and a wide matrix share the numbers they
          // are made from.
          check_call(c, prec, placements[prec % 6]);
          if (testing::Test::HasFatalFailure()) return;
        }
      }
    });
  });
}

// Triangles whose sums are formed in strips, and in one: then an element serves both of its rows at once.
TEST(Xblas, LargeTriangles) {
  for_each_type([]<class T>(T) {
    for_each_call<T>([](xblas_call<T> c) {
      if (c.name < routine::symv) return;
      for (int32_t prec : precisions) {
        for (int64_t strip : {0, 32, 64}) {
          c.m = c.n = 150 + prec % 2 * 10; // whole blocks and others
          c.strip = strip;
          c.p.prec = prec;
          c.p.alpha = c.p.beta = number<T>(0.3, 0.1);
          // Strips 0, 32 and 64 take placements 0, 2 and 4, the last with an increment of 0.
          check_call(c, prec, placements[strip % 6]);
          if (testing::Test::HasFatalFailure()) return;
        }
      }
    });
  });
}

// Whole numbers, where every order of adding gives the same. Zero rows and bands of every kind.
TEST(Xblas, AllSmallBands) {
  for_each_type([]<class T>(T) {
    for_each_call<T>([](xblas_call<T> c) {
      if (c.name != routine::gbmv) return;
      c.p.alpha = number<T>(2, 1);
      c.p.beta = number<T>(-1, 1);
      for (int64_t size = 0; size < 36; ++size) {
        // Unpacks both sizes, each from 1 to 6: 8 gives m = 3 and n = 2.
        c.m = size % 6 + 1;
        c.n = size / 6 + 1;
        // Covers each band that fits. With m = 6, n = 1 and kl = 0, rows 1 to 5 are empty and the
        // result there is just beta * y.
        for (c.kl = 0; c.kl < c.m; ++c.kl) {
          for (c.ku = 0; c.ku < c.n; ++c.ku) {
            c.p.prec = precisions[(c.kl + c.ku + size) % 4];
            const prepared<T> p(c, whole_numbers<T>(c.m * c.n, size + 1), 0);
            const auto x = whole_numbers<T>(p.columns(), 2), tail = whole_numbers<T>(p.columns(), 3);
            const auto y = whole_numbers<T>(p.rows(), 4), got = p.result(x, tail, y);
            for (int64_t i = 0; i < p.rows(); ++i) {
              T sum{};
              for (int64_t j = 0; j < p.columns(); ++j) {
                // Adding the vectors first is allowed here because whole numbers this small add
                // without rounding; elsewhere it would change bits.
                const T factor = c.p.tail ? sum_of(x[j], tail[j]) : x[j];
                if (p.plain() ? p.stored(i, j) : p.stored(j, i)) sum = sum_of(sum, product_of(p(i, j), factor));
              }
              const T want = sum_of(product_of(c.p.alpha, sum), product_of(c.p.beta, y[i]));
              // The difference is compared with zero, not the bits, so a zero of either sign
              // passes.
              const T off = sum_of(got[i], negated(want));
              ASSERT_TRUE(is(off, 0)) << describe(p.call) << ", row " << i;
            }
          }
        }
      }
    });
  });
}

} // namespace
} // namespace zelk::test
