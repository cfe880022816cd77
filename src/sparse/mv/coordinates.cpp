// Products of matrices by coordinates with a vector: all at once, or some entries into a vector of their own.
#include "simd/unrolled.h"
#include "sparse/mv/positions.h"
#include "storage/entries.h"
#include "storage/mv_cases.h"
#include "zelk_avx2/sparse_mv.h"

namespace zelk::ZELK_WIDTH {

// Adds the products of entries stored as row, column and value to y. The two entry points pack
// their arguments into a job, find_entries_case turns operation and descr into a case, and add_all
// looks up the kernel of that case. The kernel, add_case, builds small functors that say how one
// entry is added and leaves the walk over the entries to add_entries. Kernels know no beta, so
// multiply_all has to deal with beta in combine before it adds entries. multiply_some adds
// unscaled products to what y holds, except for a unit diagonal, which it copies.
template <class T> struct entries_job {
  int64_t begin, end;
  coordinates<T> a;
  T alpha;
  const T *x;
  T *y;
};

// One element of T in double precision, whatever the precision of T.
template <class T> using wide_register = element_register<double_of<T>>;
// V need not be a register type: anything else takes the ordinary conversion to the return type.
template <class T, class V> ZELK_INLINE wide_register<T> widened(V v) {
  if constexpr (register_type<V>)
    return convert<wide_register<T>>(v);
  else
    return v;
}
// The way back from widened. In add_scaled_term this is the single rounding to T, so it has to
// come after the sum with y.
template <class T, class W> ZELK_INLINE element_register<T> narrowed(W w) {
  if constexpr (register_type<W>)
    return convert<element_register<T>>(w);
  else
    return element_register<T>(w);
}

// y + alpha·value·x, the entry conjugated or not. `fused` is how alpha meets it. Conjugated ones of single precision
// are computed in double and rounded once.
template <class T, bool conjugates, bool fused> struct add_scaled_term {
  // Kept in double for the widened branch. The others take it back with as<T>, which loses nothing
  // because it came from a T.
  double_of<T> alpha;
  using S = element_register<T>;
  // Alpha meets the entry first and x second: with y = 1, alpha = 2, value = 3 and x = 4 the steps
  // are 2·3 = 6, then 1 + 6·4 = 25. Another grouping could round differently. A conjugated float
  // takes the last branch too, so it is computed in double although its value has no imaginary
  // part.
  ZELK_INLINE S operator()(S y, S value, S x) const {
    if constexpr (std::is_same_v<T, zelk_complex_double>)
      return half_whole_step::add<T, false>(y, scaled_entry<conjugates>(alpha, value, fused), x);
    else if constexpr (!conjugates || std::is_same_v<T, double>)
      return plain_step::add<T, false>(y, scaled_entry(as<T>(alpha), value), x);
    else
      return narrowed<T>(half_whole_step::add<double_of<T>, false>(
          widened<T>(y), scaled_entry<true>(alpha, widened<T>(value), fused), widened<T>(x)));
  }
};
// The same for the diagonal of a Hermitian matrix, which is real.
template <class T> struct add_scaled_real {
  T alpha;
  using S = element_register<T>;
  // An imaginary part stored on the diagonal is ignored: alpha = 2+i and value = 3+5i give the
  // factor 6+3i, as if 3 were stored.
  ZELK_INLINE S operator()(S y, S value, S x) const {
    using step = std::conditional_t<std::is_same_v<T, zelk_complex_double>, half_whole_step, plain_step>;
    S real = value;
    if constexpr (is_complex<T>) real = real_parts(value);
    return step::template add<T, false>(y, broadcast_element<S>(alpha) * real, x);
  }
};

// y + value·x.
template <class T, bool conjugates> struct add_term {
  using S = element_register<T>;
  // The entry is what gets conjugated, not x: 1+2i with x = i adds (1-2i)·i = 2+i.
  ZELK_INLINE S operator()(S y, S value, S x) const {
    return std::conditional_t<conjugates, conjugated_step, plain_step>::template add<T, false>(y, value, x);
  }
};
template <class T> struct add_real {
  using S = element_register<T>;
  // The real part multiplies both parts of x, each with one rounding.
  ZELK_INLINE S operator()(S y, S value, S x) const {
    if constexpr (is_complex<T>)
      return fma(real_parts(value), x, y);
    else
      return fma(value, x, y);
  }
};

// Entries that go to other elements are those of the transpose, which the caller exchanges.
template <class T, mv_case me, bool has_alpha> static void add_case(entries_job<T> job) {
  // Hermitian means that exactly one of an entry and its mirror image is conjugated. With both or
  // neither the matrix is symmetric, and its diagonal follows the same rule as the other entries.
  constexpr bool hermitian = me.form == mv_form::mirror && me.conj_own != me.conj_spread;
  // The flag comes as a type because it picks the type of the functor that is returned.
  const auto rule = [&]<bool conjugates>(std::bool_constant<conjugates>) {
    if constexpr (has_alpha)
      return add_scaled_term<T, conjugates, !hermitian>{as<double_of<T>>(job.alpha)};
    else
      return add_term<T, conjugates>{};
  };
  const auto entry = rule(std::bool_constant<me.conj_own>{});
  if constexpr (me.form != mv_form::mirror) {
    add_entries<used_part(me)>(job.a, job.begin, job.end, job.x, job.y, entry);
  } else {
    const auto image = rule(std::bool_constant<me.conj_spread>{});
    // Generic, since the diagonal's functor has a different type in each branch below.
    const auto run = [&](const auto &diagonal) {
      add_entries<used_part(me)>(job.a, job.begin, job.end, job.x, job.y, entry, image, diagonal);
    };
    if constexpr (!hermitian)
      run(entry);
    else if constexpr (has_alpha)
      run(add_scaled_real<T>{job.alpha});
    else
      run(add_real<T>{});
  }
}

// ---- the choice ----

template <class T> using entries_kernel = void (*)(entries_job<T>);

// Null for numbers that no matrix has once the transposed ones are turned.
template <class T, int number, bool has_alpha> constexpr entries_kernel<T> entries_kernel_for() {
  constexpr mv_case me = mv_case::numbered(number);
  constexpr bool is_conjugated = me.conj_own || me.conj_spread;
  // Scatter has no kernel because add_all turns it into gather. A unit diagonal has none because
  // both callers finish it themselves; sending it to add_all would call a null pointer.
  constexpr bool is_used = std::is_same_v<T, double> && is_conjugated ? false
                           : me.form == mv_form::mirror               ? me.side != mv_side::whole
                           : me.form == mv_form::gather               ? !me.conj_spread
                                                        : me.form == mv_form::diagonal && !me.unit && !me.conj_spread;
  if constexpr (is_used)
    return add_case<T, me, has_alpha>;
  else
    return nullptr;
}

template <class T, bool has_alpha> static void add_all(mv_case me, entries_job<T> job) {
  static constexpr auto kernels =
      table_of<mv_case::count>([]<int number>() { return entries_kernel_for<T, number, has_alpha>(); });
  // Exchanging rows and columns moves an entry at (5, 2) to (2, 5), from the lower part to the
  // upper. The side must therefore change together with job.a, or the wrong triangle would be
  // used. The conjugation of spread entries passes to the gathered ones.
  if (me.form == mv_form::scatter) {
    const mv_side other = me.side == mv_side::lower ? mv_side::upper : mv_side::lower;
    me = {mv_form::gather, me.side == mv_side::whole ? me.side : other, me.unit, me.conj_spread};
    job.a = job.a.transposed();
  }
  // Float keeps its flags, since add_scaled_term computes its conjugated entries in double and the
  // result can differ.
  if (std::is_same_v<T, double>) me.conj_own = me.conj_spread = false; // nothing is computed differently
  kernels[me.number()](job);
}

template <class T> static int64_t multiply_all(int64_t rows, int64_t cols, const entries_job<T> &job, T beta,
                                               int32_t operation, const sparse_descr &descr) {
  // An unknown type leaves y as it was, without even applying beta.
  if (!known_mv_type(descr.type)) return 0;
  const mv_case me = find_entries_case(operation, descr);
  // With alpha zero neither x nor the entries are handed on, so a NaN among them can't reach y.
  const bool is_empty = is_zero(job.alpha);
  // A unit diagonal contributes alpha·x here, because its entries aren't taken from the matrix. If
  // the matrix is nothing but that diagonal, the work ends with this call.
  combine<T>({0, rows, cols}, job.alpha, me.unit && !is_empty ? job.x : nullptr, beta, {}, job.y);
  if (!is_empty && !(me.form == mv_form::diagonal && me.unit)) add_all<T, true>(me, job);
  return 0;
}

template <class T>
static int64_t multiply_some(const entries_job<T> &job, int32_t operation, const sparse_descr &descr) {
  // The range test also protects the copy below: begin = 5 and end = 3 would turn into a huge
  // unsigned size.
  if (!known_mv_type(descr.type) || job.begin >= job.end) return 0;
  const mv_case me = find_entries_case(operation, descr);
  // For this case begin and end count elements of the vectors rather than entries, and y is
  // overwritten.
  if (me.form == mv_form::diagonal && me.unit)
    std::memcpy(static_cast<void *>(job.y + job.begin), job.x + job.begin, (job.end - job.begin) * sizeof(T));
  else
    add_all<T, false>(me, job);
  return 0;
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// The full kernel takes entries 0 to nnz - 1. The workspace kernel passes an empty alpha, which
// the kernels without alpha don't read.
#define KERNELS(letter, T)                                                                                             \
  int64_t ZELK_SPARSE(letter##_coo_mv_def_ker_full) ZELK_SPARSE_COO_MV(index_t, , T) {                                 \
    return multiply_all<T>(rows, cols, {0, nnz, {values, row_indx, col_indx, base}, alpha, x, y}, beta, operation,     \
                           descr);                                                                                     \
  }                                                                                                                    \
  int64_t ZELK_SPARSE(letter##_coo_mv_def_ker_workspace) ZELK_SPARSE_COO_MV_WORKSPACE(index_t, , T) {                  \
    (void)reserved1, (void)reserved2;                                                                                  \
    return multiply_some<T>({start, end, {values, row_indx, col_indx, base}, {}, x, y}, operation, descr);             \
  }

KERNELS(s, float)
KERNELS(d, double)
KERNELS(c, zelk_complex_float)
KERNELS(z, zelk_complex_double)
