// The products of blocks with several dense columns, once for all kinds of matrices.
#include "spblas/bsr/dense.h"

namespace zelk::ZELK_WIDTH {

// Eight terms meet before they reach C.
template <class N> struct eight_terms_rules {
  N alpha;
  // The order of the blocks; add_blocks passes a constant 8 where it is known in advance.
  int64_t size;
  template <class Old> ZELK_INLINE N start(const Old &old, int) const { return old(); }
  template <class A, class X> ZELK_INLINE void add(N &sum, const A &a, const X &x, int) const {
    int64_t k = 0;
    // A block of size 20 makes two groups of eight here and leaves four terms to the loop below.
    for (; k + 8 <= size; k += 8) {
      // Joins terms j and j + 4. For float both products are rounded before they are added;
      // otherwise only the later one is, and the earlier is fused.
      const auto pair = [&](int64_t j) __attribute__((always_inline)) {
        const N last = alpha * a(j + 4) * x(j + 4);
        return std::is_same_v<lane_type<N>, float> ? alpha * a(j) * x(j) + last : fma(alpha * a(j), x(j), last);
      };
      // The grouping decides the last bits: terms 0, 4, 2, 6 meet first, then 1, 5, 3, 7, then
      // both halves, and the old sum comes last. Other parentheses would round differently.
      sum = ((pair(k) + pair(k + 2)) + (pair(k + 1) + pair(k + 3))) + sum;
    }
    // The terms left over join the sum one by one, each fused.
    for (; k < size; ++k) sum = fma(alpha * a(k), x(k), sum);
  }
  template <class Old> ZELK_INLINE N finish(N sum, const Old &, int) const { return sum; }
};

template <term how, bool conjugates, class T, layout order>
void add_blocks(const block_product<T, order> &p, T alpha, bool transposes, int64_t i, int64_t begin, int64_t end) {
  // The template argument is the block size if it is fixed, or 0 if it is read from p.a.size.
  const auto add = [&]<int size>() {
    if constexpr (how == term::in_eights && (size == 0 || size == 8)) {
      const auto rules = [alpha, any = p.a.size]<class N>(N) {
        return eight_terms_rules<N>{spread<N>(alpha), size > 0 ? size : any};
      };
      // Needed for size 0, where only the call tells whether a group of eight fits.
      if (p.a.size >= 8) return add_by_rules<size, false, taking::at_once>(p, i, begin, end, rules);
    }
    // Blocks smaller than 8 have no full group, so their terms are fused singly.
    const auto rules = rules_of_terms < how == term::in_eights ? term::fused : how, conjugates > (alpha);
    // Terms are taken away only for transposed blocks. With `taken` and transposes false the call
    // leaves C as it was.
    if (transposes)
      add_by_rules<size, true, taking::singly>(p, i, begin, end, rules);
    else if constexpr (how != term::taken)
      add_by_rules<size, false, taking::singly>(p, i, begin, end, rules);
  };
  // Only real row-major products get versions for fixed sizes; the others use the general one.
  if constexpr (is_complex<T> || order == layout::column_major)
    add.template operator()<0>();
  else
    with_size(p.a.size, add);
}

// The template is defined only here, so a combination that isn't listed below fails to link. A new
// use elsewhere needs its line.
#define INSTANCE(T, order, how, conjugates)                                                                            \
  template void add_blocks<term::how, conjugates>(const block_product<T, layout::order> &, T, bool, int64_t, int64_t,  \
                                                  int64_t);
// Real elements ignore `conjugates`, so false is enough. Eights exist for row-major only.
#define REAL(T)                                                                                                        \
  INSTANCE(T, row_major, fused, false)                                                                                 \
  INSTANCE(T, row_major, in_eights, false)                                                                             \
  INSTANCE(T, column_major, fused, false)
// Column-major complex products are half fused throughout, and `taken` comes without conjugation.
#define COMPLEX(T)                                                                                                     \
  INSTANCE(T, row_major, fused, false)                                                                                 \
  INSTANCE(T, row_major, fused, true)                                                                                  \
  INSTANCE(T, row_major, taken, false)                                                                                 \
  INSTANCE(T, row_major, half_fused, false)                                                                            \
  INSTANCE(T, row_major, half_fused, true)                                                                             \
  INSTANCE(T, column_major, half_fused, false)                                                                         \
  INSTANCE(T, column_major, half_fused, true)
REAL(float)
REAL(double)
COMPLEX(zelk_complex_float)
COMPLEX(zelk_complex_double)

} // namespace zelk::ZELK_WIDTH
