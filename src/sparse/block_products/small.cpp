// Products of blocks of size 2 and 3: every element written out, each with an order of its own.
#include "rounding/products.h"
#include "simd/lanes.h"
#include "simd/unrolled.h"
#include "sparse/block_products/multiply.h"

namespace zelk {

// Elements of a block, by their place in memory.
using places = uint32_t;
// A set with one bit for each place: at(2, 6) is 4 + 64 = 68, and at() is the empty set.
template <class... I> constexpr places at(I... i) { return ((1u << i) | ... | 0u); }
constexpr places everywhere = ~0u;
constexpr bool holds(places some, int i) { return some >> i & 1; }

// Orders are template arguments of the kernels, so an order costs no test at run time. Places
// count along memory: in a block of size 3, place 1 is row 0, column 1 by rows, but row 1, column
// 0 by columns. With all sets empty, the products come in turn and real sums start from the old
// value.
struct element_orders {
  places turned = 0; // product 1 comes before product 0: of real numbers, or of real parts
  places added = 0;  // real numbers: the finished sum is added to the block, and not each product

  // Complex numbers: product 1 of two imaginary parts comes first; the first pair of an imaginary part is exchanged.
  places imaginary_turned = 0, exchanged = 0;
  bool first_between = false; // element 0 adds the old value before it subtracts
  bool last_fused = false;    // element 8 is fused, in one chain for each part
  bool last_in_turn = false;  // and its real products come in turn
};

struct block_layouts {
  bool a_by_columns, b_by_columns, c_by_columns;
};

// The tables of orders are indexed by these numbers, 0 to 2, so their order has to stay as it is.
enum class making { first, fresh, there };

// ---- the orders ----

// Layouts in the order in which they are written here.
constexpr int number_of(block_layouts l) { return l.a_by_columns ? (l.b_by_columns ? 0 : 1) : l.b_by_columns ? 2 : 3; }

template <class R, int n> constexpr element_orders real_orders(const block_case &which, block_layouts l, making how) {
  using enum block_use;
  // Layouts count from 0: A and B both by columns, A alone, B alone, neither.
  const int layout = number_of(l), now = int(how);
  // In the second product of A·B·Aᵀ, the products are fused onto the old value only while C's
  // structure is being made as well.
  const bool fuses = which.use == middle_at_last && !which.values_alone;
  if (which.use == middle || which.use == middle_at_last) return {.added = fuses ? 0 : everywhere};
  if (n == 2) {
    // One narrow case: A by rows, B by columns, 64-bit indices, structure made too, and not a
    // block from the first one of a row of A. Only element 0 then starts with product 1.
    const bool turns = which.use == product && layout == 2 && which.wide_index && !which.values_alone && now > 0;
    return {.turned = turns ? at(0) : 0, .added = which.use == product && which.values_alone ? 0 : everywhere};
  }
  if (which.use == transposed) {
    const places turned = how == making::there ? at(3, 5) : l.a_by_columns ? at(3, 4, 7) : at(3, 4);
    // add_real() asks about the first place of a register and takes the answer for all its lanes.
    // So this set may only hold whole registers: places 0 to 7 fill one of float, and 0 to 3 the
    // first of two of double.
    return {.turned = turned, .added = sizeof(R) == 4 ? at(0, 1, 2, 3, 4, 5, 6, 7) : at(0, 1, 2, 3)};
  }
  // One row for each layout, and in it one set each for first, fresh and there. With both blocks
  // by columns, a block that is added to starts elements 3 and 7 with product 1.
  constexpr places doubles[4][3] = {{at(2, 6), at(2, 6), at(3, 7)},
                                    {0, at(6), at(1, 5)},
                                    {at(2, 4), at(0, 1, 3), at(0, 3, 6)},
                                    {at(2, 7), at(2, 6), at(0, 3, 4, 5)}};
  // Float tells only A by rows with B by columns from the other three layouts. `added` stays
  // empty, so the old value starts the chain.
  constexpr places singles[2][3] = {{at(1, 4, 7), at(0, 2, 3, 5, 6), at(5)}, {at(0, 2, 3, 5, 7), at(1, 4, 6), at(4)}};
  return {.turned = sizeof(R) == 4 ? singles[layout == 2][now] : doubles[layout][now]};
}

template <class R, int n>
constexpr element_orders complex_orders(const block_case &which, block_layouts l, making how) {
  // Double complex numbers and both products of A·B·Aᵀ keep the plain order throughout.
  if (sizeof(R) == 8 || which.use == block_use::middle || which.use == block_use::middle_at_last) return {};
  const int layout = number_of(l), now = int(how);
  const bool there = how == making::there, fresh = !there;
  element_orders o;
  o.first_between = there && (layout == 1 || layout == 3);
  if (n == 2) {
    // Rows are layouts and columns are first, fresh and there, as in real_orders().
    constexpr places exchanged[4][3] = {
        {at(0, 2), at(1, 3), at(2)}, {0, 0, at(1)}, {at(0, 2), at(0, 2), at(2)}, {0, 0, at(1)}};
    o.turned = fresh && layout >= 2 ? at(0, 1, 2) : 0;
    o.imaginary_turned = layout == 2 ? at(0, 2) : fresh && layout != 1 ? at(1) : 0;
    o.exchanged = exchanged[layout][now];
    return o;
  }
  constexpr places imaginary_turned[4] = {at(0, 1, 2, 4, 5), at(4), at(1, 5, 7), at(4)};
  o.turned = layout == 2 ? at(0, 1, 2, 4) : 0;
  // Layout 3 has two sets: this one for new blocks, and the table's for blocks that are added to.
  o.imaginary_turned = layout == 3 && fresh ? at(0, 1, 2, 4) : imaginary_turned[layout];
  o.exchanged = layout == 0 ? at(0, 1, 4, 6) : layout == 2 ? at(1, 6) : 0;
  // Off only for blocks that are added to in layouts 0 and 3. add_complex() looks at last_in_turn
  // only where this is on.
  o.last_fused = fresh || layout == 1 || layout == 2;
  o.last_in_turn = layout == 0;
  return o;
}

template <class T, int n> constexpr element_orders orders_of(const block_case &which, block_layouts l, making how) {
  // For A·Aᵀ both kinds of new blocks share one order, so functions_of() names the same function
  // for them.
  if (how == making::first && which.use == block_use::transposed) how = making::fresh;
  if constexpr (is_complex<T>)
    return complex_orders<real_of<T>, n>(which, l, how);
  else
    return real_orders<T, n>(which, l, how);
}

// ---- the elements: as many at a time as N has lanes, from place `first` on ----

template <class N, int first> constexpr int place_of(int lane) {
  // The parts of complex numbers are held in registers of their own, where lanes needn't follow
  // memory; parts_order() gives the place for a lane.
  return first + (is_complex<N> ? parts_order<real_of<N>>(lane) : lane);
}

// The lanes of `yes` whose places are in the set, and those of `no`.
template <places some, class N, int first, class V> ZELK_INLINE V choose(V yes, V no) {
  // Lane numbers from lanes<V> on mean the second argument. With at(2, 6), four real lanes and
  // first = 4, only lane 2 is place 6, so the picks are 4, 5, 2, 7.
  if constexpr (lanes<V> == 1)
    return holds(some, first) ? yes : no;
  else
    return pick_lanes<lanes<V>, [](int i) { return holds(some, place_of<N, first>(i)) ? i : lanes<V> + i; }>(yes, no);
}

// -0 changes no product that is added to it.
template <class V> ZELK_INLINE V nothing() { return broadcast<V>(lane_type<V>(-0.0)); }

// The parts of one factor for all n products of a sum: element index(i, m) of the block for lane i of the m-th.
template <int n, class V> struct element_parts { V re[n], im[n]; };
template <class N, int n, class T, class Index> ZELK_INLINE auto take_elements(const T *block, const Index &index) {
  using V = real_of<N>;
  using R = real_of<T>;
  // `index` counts whole elements, so the step to the imaginary part is added after the cast to
  // real numbers.
  const auto take = [=](int m, int part) __attribute__((always_inline)) {
    return from_elements<V, R>([=](int i) { return load<R>(reinterpret_cast<const R *>(block + index(i, m)) + part); });
  };
  element_parts<n, V> all;
  unrolled<n>([&]<int m>() __attribute__((always_inline)) {
    all.re[m] = take(m, 0);
    if constexpr (is_complex<T>) all.im[m] = take(m, 1);
  });
  return all;
}

// sum + the products of a and b, the second one first where they are `turned`.
template <int n, places turned, class N, int first, class V> ZELK_INLINE V add_chain(V sum, const V *a, const V *b) {
  // Both factors are chosen by the same set, so they stay a pair. Every lane gets products 0 and 1
  // in these two steps, each in its own order; a third one always comes last.
  sum = fma(choose<turned, N, first>(a[1], a[0]), choose<turned, N, first>(b[1], b[0]), sum);
  sum = fma(choose<turned, N, first>(a[0], a[1]), choose<turned, N, first>(b[0], b[1]), sum);
  if constexpr (n == 3) sum = fma(a[2], b[2], sum);
  return sum;
}

template <int n, element_orders o, int first, bool fresh, class V>
ZELK_INLINE V add_real(V old, const element_parts<n, V> &a, const element_parts<n, V> &b) {
  constexpr bool added = !fresh && holds(o.added, first); // and so are the others
  // The chain starts from the old value only if that is to be fused. Otherwise it starts from -0,
  // which keeps the sign of a product that is -0; +0 would lose it.
  const V sum = add_chain<n, o.turned, V, first>(fresh || added ? nothing<V>() : old, a.re, b.re);
  return added ? old + sum : sum;
}

template <int n, element_orders o, int first, class N, class V = real_of<N>>
ZELK_INLINE N add_complex(N old, const element_parts<n, V> &a, const element_parts<n, V> &b) {
  // Place 8 exists only in blocks of size 3 and is computed alone. Here the products of two
  // imaginary parts are subtracted first, and the real ones are fused on in the order 2, 0, 1, or
  // 0, 1, 2 if in turn. The imaginary part is one chain from the old value on; the real part gets
  // its old value last.
  if constexpr (o.last_fused && first == 8) {
    V re = fma(-a.im[2], b.im[2], -fma(a.im[1], b.im[1], a.im[0] * b.im[0])), im = old.im;
    constexpr int order[] = {o.last_in_turn ? 0 : 2, o.last_in_turn ? 1 : 0, o.last_in_turn ? 2 : 1};
    for (int m : order) re = fma(a.re[m], b.re[m], re);
    for (int m = 0; m < 3; ++m) im = fma(a.re[m], b.im[m], fma(a.im[m], b.re[m], im));
    return {re + old.re, im};
  } else {
    const auto exchange = [](V x, V y) __attribute__((always_inline)) { return choose<o.exchanged, N, first>(x, y); };
    const V real = add_chain<n, o.turned, N, first>(nothing<V>(), a.re, b.re);
    const V other = add_chain<n, o.imaginary_turned, N, first>(nothing<V>(), a.im, b.im);
    // Normally a.im * b.re of product 0 is formed first and a.re * b.im fused onto it; exchanged
    // lanes do it the other way round.
    V im = fma(exchange(a.im[0], a.re[0]), exchange(b.re[0], b.im[0]),
               exchange(a.re[0], a.im[0]) * exchange(b.im[0], b.re[0]));
    im = fma(a.im[1], b.re[1], im);
    if constexpr (n == 3) im = fma(a.im[2], b.re[2], fma(a.re[1], b.im[1], im));
    // For both sizes, the last a.re * b.im is added without fma().
    im = im + a.re[n - 1] * b.im[n - 1];
    V re = (real - other) + old.re;
    // Only the lane of place 0 takes this form; the others in the register keep the line above.
    if constexpr (o.first_between && first == 0) re = choose<at(0), N, first>((real + old.re) - other, re);
    return {re, im + old.im};
  }
}

template <class N, int n, block_layouts l, element_orders o, int first, bool fresh, class T>
ZELK_INLINE N add_elements(const T *a, const T *b, const T *c) {
  // Place, row and column are worked out for each lane. By rows in size 3, place 5 is row 1,
  // column 2: A by rows gives elements 3 to 5, and B by rows gives 2, 5 and 8.
  const auto x = take_elements<N, n>(a, [](int i, int m) {
    const int place = place_of<N, first>(i), row = l.c_by_columns ? place % n : place / n;
    return l.a_by_columns ? m * n + row : row * n + m;
  });
  const auto y = take_elements<N, n>(b, [](int i, int m) {
    const int place = place_of<N, first>(i), column = l.c_by_columns ? place / n : place % n;
    return l.b_by_columns ? column * n + m : m * n + column;
  });
  if constexpr (is_complex<T>) {
    // A fresh block's memory is never read. add_complex() adds the old value in any case, so it
    // gets -0, which changes nothing; add_real() ignores its argument when fresh.
    const N old = fresh ? N{nothing<real_of<N>>(), nothing<real_of<N>>()} : load_lanes<N>(c + first);
    return add_complex<n, o, first>(old, x, y);
  } else {
    return add_real<n, o, first, fresh>(fresh ? N{} : load<N>(c + first), x, y);
  }
}

// Size, layout, order and freshness are template arguments, so the last two parameters go unread.
// They are there to fit block_function.
template <class T, int n, block_layouts l, element_orders o, bool fresh>
static void multiply_small(const T *a, const T *b, T *c, const block_shape &, bool) {
  // Size 2 fills one register of four. Size 3 has 8 elements in whole registers, and place 8 is
  // left over.
  constexpr int w = n == 2 ? 4 : full_lanes<lane_number<T>>, whole = n * n / w * w;
  using N = reg<lane_number<T>, w>;
  N sums[whole / w];
  unrolled<whole / w>([&]<int k>() __attribute__((always_inline)) {
    sums[k] = add_elements<N, n, l, o, k * w, fresh>(a, b, c);
  });
  // All sums exist before anything is stored, the last element's too: it is computed before its
  // own store, and the registers follow after it.
  if constexpr (whole < n * n) store_lanes(c + whole, add_elements<lane_number<T>, n, l, o, whole, fresh>(a, b, c));
  unrolled<whole / w>([&]<int k>() __attribute__((always_inline)) { store_lanes(c + k * w, sums[k]); });
}

// ---- the choice ----

template <class T, int n, block_use use, block_layouts l, bool values_alone, bool wide>
static constexpr block_functions<T> functions_of() {
  constexpr block_case which{use, l.a_by_columns, l.b_by_columns, l.c_by_columns, values_alone, wide};
  // The first two never read C and suit put_first() and put() of block_entries; the third adds to
  // C and suits add().
  return {multiply_small<T, n, l, orders_of<T, n>(which, l, making::first), true>,
          multiply_small<T, n, l, orders_of<T, n>(which, l, making::fresh), true>,
          multiply_small<T, n, l, orders_of<T, n>(which, l, making::there), false>};
}

template <class T, int n, block_use use, bool a, bool b, bool c>
static block_functions<T> choose_form(const block_case &which) {
  constexpr block_layouts l{a, b, c};
  // With values alone the index width changes no order, so one set of functions serves both
  // widths.
  if (which.values_alone) return functions_of<T, n, use, l, true, false>();
  return which.wide_index ? functions_of<T, n, use, l, false, true>() : functions_of<T, n, use, l, false, false>();
}

template <class T, int n> block_functions<T> find_small_functions(const block_case &which) {
  using enum block_use;
  // C's own flag isn't asked for. It follows from the use: in the first product of A·B·Aᵀ C lies
  // as B does, in the second as A does, and in A·B by columns only if both do. For A·Aᵀ, A's
  // layout stands for all three.
  switch (which.use) {
  case product:
    if (which.a_by_columns)
      return which.b_by_columns ? choose_form<T, n, product, 1, 1, 1>(which)
                                : choose_form<T, n, product, 1, 0, 0>(which);
    return which.b_by_columns ? choose_form<T, n, product, 0, 1, 0>(which) : choose_form<T, n, product, 0, 0, 0>(which);
  case transposed:
    return which.a_by_columns ? choose_form<T, n, transposed, 1, 1, 1>(which)
                              : choose_form<T, n, transposed, 0, 0, 0>(which);
  case middle:
    if (which.a_by_columns)
      return which.b_by_columns ? choose_form<T, n, middle, 1, 1, 1>(which) : choose_form<T, n, middle, 1, 0, 0>(which);
    return which.b_by_columns ? choose_form<T, n, middle, 0, 1, 1>(which) : choose_form<T, n, middle, 0, 0, 0>(which);
  default:
    if (which.a_by_columns)
      return which.b_by_columns ? choose_form<T, n, middle_at_last, 1, 1, 1>(which)
                                : choose_form<T, n, middle_at_last, 1, 0, 1>(which);
    return which.b_by_columns ? choose_form<T, n, middle_at_last, 0, 1, 0>(which)
                              : choose_form<T, n, middle_at_last, 0, 0, 0>(which);
  }
}

// find_block_functions() calls these from another source for sizes 2 and 3, so every element type
// it is made for needs both here.
#define SMALL(T)                                                                                                       \
  template block_functions<T> find_small_functions<T, 2>(const block_case &);                                          \
  template block_functions<T> find_small_functions<T, 3>(const block_case &);
SMALL(float)
SMALL(double)
SMALL(zelk_complex_float)
SMALL(zelk_complex_double)

} // namespace zelk
