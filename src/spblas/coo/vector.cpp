// Products with a vector.
#include "spblas/axpy.h"
#include "spblas/coo/forms.h"
#include "zelk_avx2/spblas_coo.h"

namespace zelk::ZELK_WIDTH {

// The others take all entries in every call.
constexpr bool takes_range(member m) { return m.is_mirrored() || (m.kind == matrix_kind::general && m.base == 1); }

// General products of more real entries than these round each product before they add it.
inline constexpr int64_t fused_entries = 64;

// Adds the products of entries begin to end - 1 to y. `me` comes without its base, so the base has
// to be taken from `a`. Mirrored members store one triangle and let each entry off the diagonal
// count twice, once for its mirror image.
template <member me, class T>
static void add_entries(const coordinates<T> &a, int64_t begin, int64_t end, T alpha, const T *x, T *y) {
  constexpr complex_form form = vector_form(me);
  constexpr bool conjugates = me.is_conjugated();
  using S = element_register<T>;
  const auto entry = [=](S to, S value, S from) __attribute__((always_inline)) {
    return add_by_form<T>(to, scaled_entry<conjugates>(alpha, value, !form.rounds_factor), from, form.half_fused);
  };
  if constexpr (!me.is_mirrored()) {
    add_entries<used_part(me)>(a, begin, end, x, y, entry);
  } else {
    const auto image = [=](S to, S value, S from) __attribute__((always_inline)) {
      constexpr bool is_hermitian = me.kind == matrix_kind::hermitian;
      // A Hermitian image is the conjugate of its entry, so the flag flips. For a stored 2+3i the
      // plain member uses 2-3i here, and the conjugated one, whose entry already became 2-3i, uses
      // 2+3i.
      const S t = scaled_entry<conjugates != is_hermitian>(alpha, value, !form.rounds_factor);
      if constexpr (me.kind == matrix_kind::skew)
        return subtract_product<T, false>(to, t, from);
      else
        return plain_step::add<T, false>(to, t, from);
    };
    // A diagonal entry is its own mirror image, so it has a step of its own that adds it once.
    const auto diagonal = [=](S to, S value, S from) __attribute__((always_inline)) {
      return plain_step::add<T, false>(to, scaled_entry<conjugates>(alpha, value), from);
    };
    add_entries<used_part(me)>(a, begin, end, x, y, entry, image, diagonal);
  }
}

template <class T>
static void add_rounded(const coordinates<T> &a, int64_t begin, int64_t end, T alpha, const T *x, T *y) {
  // Evaluated from the left, so alpha·a is rounded first, as in the fused way. Only general real
  // members come here, so there is no part to choose and nothing to conjugate.
  add_entries<part::all>(
      a, begin, end, x,
      y, [=](T to, T value, T from) __attribute__((always_inline)) { return to + alpha * value * from; });
}

template <member me, class T> ZELK_INLINE void multiply(const index_t *first, const index_t *last, const index_t *m,
                                                        T alpha, const T *val, const index_t *rowind,
                                                        const index_t *colind, const index_t *nnz, const T *x, T *y) {
  // The ones aren't read from the entries, so x is added directly and val, rowind and colind stay
  // untouched.
  if constexpr (me.kind == matrix_kind::diagonal && me.is_unit()) {
    axpy(*m, alpha, x, y);
  } else {
    const coordinates<T> a(val, rowind, colind, me.base);
    // `first` counts from 1 and `last` is included: 101 and 200 give entries 100 to 199. Both may
    // be null for members that take no range, so they are read only behind the test.
    const int64_t begin = takes_range(me) ? int64_t(*first) - 1 : 0, end = takes_range(me) ? *last : *nnz;
    constexpr bool may_round = me.kind == matrix_kind::general && !is_complex<T> && (wide_index || me.base == 1);
    if constexpr (may_round) {
      // Goes by the length of this call's range, not by nnz: 64 entries are still fused, 65 are
      // not. How a product is split between calls can thus change its last bits.
      if (end - begin > fused_entries) return add_rounded(a, begin, end, alpha, x, y);
    }
    add_entries<without_base(me)>(a, begin, end, alpha, x, y);
    // The ones of a unit diagonal are added apart from the entries. With m = 10, complex elements
    // 0 to 7 are fused and 8 and 9 half fused.
    if constexpr (me.is_unit()) add_scaled(*m, *m / 4 * 4, alpha, x, y);
  }
}

} // namespace zelk::ZELK_WIDTH

using namespace zelk::ZELK_WIDTH;

// y is only added to, so it has to hold its starting values before the call.
#define DEFINE_PAR(T, name)                                                                                            \
  void ZELK_SPBLAS(name##__mvout_par) ZELK_COO_MVOUT_PAR_ARGS(index_t, T) {                                            \
    (void)k;                                                                                                           \
    multiply<zelk::member_named(#name)>(first, last, m, *alpha, val, rowind, colind, nnz, x, y);                       \
  }
ZELK_COO_PRODUCTS(DEFINE_PAR)
#define DEFINE_SEQ(T, name)                                                                                            \
  void ZELK_SPBLAS(name##__mvout_seq) ZELK_COO_MVOUT_SEQ_ARGS(index_t, T) {                                            \
    (void)k;                                                                                                           \
    multiply<zelk::member_named(#name)>(nullptr, nullptr, m, *alpha, val, rowind, colind, nnz, x, y);                  \
  }
ZELK_COO_DIAGONALS(DEFINE_SEQ)
