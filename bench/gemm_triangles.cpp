// Products and solves with triangles and symmetric operands, through the kernel table, against the fused multiply-adds
// that the processor can do in registers.
#include "bench/support/limits.h"
#include "blas/gemm/framework.h"
#include "blas/gemm/solve/solve.h"
#include "zelk_avx2/level3.h"

using namespace zelk;
using namespace zelk::bench;

// n: the order of the triangle; the other dimension is `other`, or as large.
template <class T> static void square(benchmark::State &state, zelk_gemm_type type, char side, bool upper) {
  // A second argument of 0 means a square B. Otherwise it must not exceed n, because c has room
  // for n * n elements while the result is m by cols.
  const int64_t n = state.range(0), other = state.range(1) ? state.range(1) : n;
  // The triangle stands on the given side of B, so its order fixes the rows of B for L and the
  // columns for R: n = 1000 with 8 gives 1000 by 8 or 8 by 1000.
  const int64_t m = side == 'L' ? n : other, cols = side == 'L' ? other : n;
  auto a = buffer<T>(n * n, 0), b = buffer<T>(n * other, 0.25), c = buffer<T>(n * n);
  // Steps of n + 1 walk down the diagonal, which makes the matrix the identity. Solves then never
  // divide by zero.
  for (int64_t i = 0; i < n; ++i) a.get()[i * (n + 1)] = number<T>(1);
  const bool half = type != zelk_gemm_symm;
  // A triangle has about half the elements of a full matrix, so its products and solves cost half.
  // An update is halved too, as it computes only one triangle of the result.
  const double operations = (half ? 1.0 : 2.0) * n * n * other * parts<T> * parts<T>;
  const char letter = 'N';
  race(
      state, operations,
      [&] {
        // Built anew for each run, so the setup is part of the time. beta is 0 only for the
        // symmetric product; the others get 1.
        gemm_problem<T> problem =
            gemm_problem_for<T>(&letter, &letter, number<T>(1), number<T>(type == zelk_gemm_symm ? 0 : 1));
        // gemm_problem_for has no argument for the kind of operation, so the type must be set
        // before the kernel info is initialised from the problem.
        problem.type = type;
        problem.side_code = side == 'R';
        problem.uplo_code = !upper;
        zelk_gemm_matrix triangle = gemm_operand('N', n, n, a.get(), n), right = gemm_operand('N', m, cols, b.get(), m);
        zelk_gemm_matrix result = gemm_operand('N', m, cols, c.get(), m);
        // Both get the flag, because in an update the triangle is the result, and in the other
        // cases it is the first operand.
        triangle.flags |= upper ? zelk_gemm_upper : zelk_gemm_lower;
        result.flags |= upper ? zelk_gemm_upper : zelk_gemm_lower;
        zelk_gemm_kernel_info info;
        // The block sizes come first, as the next call reads them through its own pointer into
        // info.
        gemm_init_blk_info<T>(&info.blk);
        gemm_initialize_kernel_info<T>(&problem, &triangle, &right, &info.blk, &info);
        const int64_t offset = 0;
        // tri_driver is set only for some problems; the rest go to the general driver, which takes
        // no offset.
        if (info.tri_driver)
          info.tri_driver(&problem, &triangle, &right, &result, &offset, nullptr, &info);
        else
          info.driver(&problem, &triangle, &right, &result, nullptr, &info);
      },
      arithmetic_limit<real_of<T>>(operations));
}

// Solves that don't pack B.
template <class T> static void small_solve(benchmark::State &state, char side, char trans) {
  const int64_t n = state.range(0), other = state.range(1), m = side == 'L' ? n : other, cols = side == 'L' ? other : n;
  auto a = buffer<T>(n * n, 0), b = buffer<T>(n * other, 0.25);
  // With ones on the diagonal, zeros elsewhere and alpha 1, a solve leaves B as it was. B is
  // overwritten in place, so its values would otherwise drift from run to run.
  for (int64_t i = 0; i < n; ++i) a.get()[i * (n + 1)] = number<T>(1);
  const double operations = 1.0 * n * n * other * parts<T> * parts<T>;
  // Built once outside the race, so only the solve is timed, unlike in square.
  const auto x = triangular_call_of<T>(side, 'U', trans, 'N', m, cols, number<T>(1), a.get(), n, b.get(), m);
  race(
      state, operations, [&] { solve_in_blocks(x); }, arithmetic_limit<real_of<T>>(operations));
}

// Small products with a symmetric matrix, and updates of one, as callers make them.
template <class T> static void small_symm(benchmark::State &state, char side, void(*symm) ZELK_SYMM_ARGS(T)) {
  const int64_t n = state.range(0);
  auto a = buffer<T>(n * n, 0.5), b = buffer<T>(n * n, 0.25), c = buffer<T>(n * n);
  const T one = number<T>(1), zero = number<T>(0);
  // The full matrix is counted although only the upper triangle is stored, since each stored
  // element off the diagonal is used twice.
  const double operations = 2.0 * n * n * n * parts<T> * parts<T>;
  race(
      state, operations, [&] { symm(&side, "U", &n, &n, &one, a.get(), &n, b.get(), &n, &zero, c.get(), &n); },
      arithmetic_limit<real_of<T>>(operations));
}
// Only the upper triangle of C is computed, so the count is half that of a general product: 262144
// for real numbers at n = 64.
template <class T> static void small_syrk(benchmark::State &state, char trans, void(*syrk) ZELK_SYRK_ARGS(T, T)) {
  const int64_t n = state.range(0);
  auto a = buffer<T>(n * n, 0.5), c = buffer<T>(n * n);
  const T one = number<T>(1), zero = number<T>(0);
  const double operations = 1.0 * n * n * n * parts<T> * parts<T>;
  race(
      state, operations, [&] { syrk("U", &trans, &n, &n, &one, a.get(), &n, &zero, c.get(), &n); },
      arithmetic_limit<real_of<T>>(operations));
}

// Real products with a triangle of a few rows, of which many columns or rows of B pass.
template <class R> static void small_trmm(benchmark::State &state, char side) {
  // The second argument is roughly the number of elements in B, and the long side follows from it:
  // order 7 with 2000 gives 285, so B has 1995 elements.
  const int64_t order = state.range(0), other = state.range(1) / order, m = side == 'L' ? order : other,
                n = side == 'L' ? other : order;
  auto a = buffer<R>(order * order, 0), b = buffer<R>(m * n, 0.25);
  // The identity again: the product is made in place, and B must keep its values over the runs.
  for (int64_t i = 0; i < order; ++i) a.get()[i * (order + 1)] = 1;
  const R one = 1;
  // B is read and written back; the few elements of the triangle are not counted.
  const double bytes = 2.0 * m * n * sizeof(R);
  // if constexpr drops the branch not taken, so the lambda has a single return type although the
  // two functions differ in theirs.
  constexpr auto trmm = [] {
    if constexpr (sizeof(R) == 4)
      return zelk_blas_avx2_xstrmm;
    else
      return zelk_blas_avx2_xdtrmm;
  }();
  race(
      state, bytes, [&] { trmm(&side, "U", "N", "N", &m, &n, &one, a.get(), &order, b.get(), &m); },
      traffic_limit(traffic::updating, bytes));
}

template <class T>
static void add(const char *letter, void(*symm) ZELK_SYMM_ARGS(T), void(*syrk) ZELK_SYRK_ARGS(T, T)) {
  // The letters after the slash give the side, and for trmm and trsm also the triangle, U for
  // upper and L for lower. They must agree with the fields beside them.
  const struct {
    const char *name;
    zelk_gemm_type type;
    char side;
    bool upper;
  } cases[] = {{"update/U", zelk_gemm_gemmt, 'L', true}, {"symm/L", zelk_gemm_symm, 'L', true},
               {"symm/R", zelk_gemm_symm, 'R', true},    {"trmm/LL", zelk_gemm_trmm, 'L', false},
               {"trmm/LU", zelk_gemm_trmm, 'L', true},   {"trmm/RL", zelk_gemm_trmm, 'R', false},
               {"trmm/RU", zelk_gemm_trmm, 'R', true},   {"trsm/LL", zelk_gemm_trsm, 'L', false},
               {"trsm/LU", zelk_gemm_trsm, 'L', true},   {"trsm/RL", zelk_gemm_trsm, 'R', false},
               {"trsm/RU", zelk_gemm_trsm, 'R', true}};
  for (const auto &x : cases) {
    auto *one = add_race(std::string("triangles/") + letter + "/" + x.name, 5, square<T>, x.type, x.side, x.upper);
    for (const int64_t n : {16, 100, 200, 500, 1000, 2000}) one->Args({n, 0});
    // The test relies on the order of the enumeration: trmm has to come before trsm, with neither
    // symm nor gemmt between them. The narrow B of 8 rows or columns is for these types alone.
    if (x.type >= zelk_gemm_trmm && x.type <= zelk_gemm_trsm) one->Args({1000, 8});
  }
  // small_trmm chooses between the two real routines by the size of R, so a complex type must not
  // get there.
  if constexpr (!is_complex<T>) {
    for (const char *side : {"L", "R"}) {
      auto *one = add_race(std::string("triangles/") + letter + "/small_trmm/" + side, 5, small_trmm<T>, *side);
      for (const int64_t n : {2, 4, 7, 10})
        for (const int64_t size : {2000, 8000000}) one->Args({n, size});
    }
  }
  // The first letter is the side, the second tells whether the triangle is transposed.
  for (const char *sides : {"LN", "LT", "RN", "RT"}) {
    auto *one =
        add_race(std::string("triangles/") + letter + "/small_solve/" + sides, 5, small_solve<T>, sides[0], sides[1]);
    for (const int64_t n : {8, 12, 32, 64, 88}) one->Args({n, 48});
    // 51 is 48 + 3, which leaves a remainder after blocks of 4 or more.
    one->Args({88, 51});
    for (const int64_t n : {12, 16, 20}) one->Args({n, n});
    // One to three right-hand sides against a triangle of 64. The loop variable hides the letters
    // of the outer loop, which are no longer needed here.
    for (const int64_t sides : {1, 2, 3}) one->Args({64, sides});
  }
  const std::string name = std::string("triangles/") + letter;
  for (const char *side : {"L", "R"}) {
    auto *one = add_race(name + "/small_symm/" + side, 5, small_symm<T>, *side, symm);
    // 7 is the one size that isn't even, so it leaves a part of a register over.
    for (const int64_t n : {2, 4, 7, 8, 10, 16}) one->Arg(n);
  }
  for (const char *trans : {"N", "T"}) {
    auto *one = add_race(name + "/small_syrk/" + trans, 5, small_syrk<T>, *trans, syrk);
    for (const int64_t n : {4, 8, 16, 32, 64}) one->Arg(n);
  }
}

[[maybe_unused]] static const bool added = [] {
  add<float>("s", zelk_blas_avx2_xssymm, zelk_blas_avx2_xssyrk);
  add<double>("d", zelk_blas_avx2_xdsymm, zelk_blas_avx2_xdsyrk);
  add<zelk_complex_float>("c", zelk_blas_avx2_xcsymm, zelk_blas_avx2_xcsyrk);
  add<zelk_complex_double>("z", zelk_blas_avx2_xzsymm, zelk_blas_avx2_xzsyrk);
  return true;
}();
