// Products of real matrices with blocks of size 2 and 3: everything in registers, in the orders of small_orders.h.
#include <algorithm>
#include <array>

#include "simd/unrolled.h"
#include "sparse/blocks/small_orders.h"

namespace zelk::ZELK_WIDTH {

// ---- one element ----

// The products with columns `begin` to end - 1 join a sum. entry(c) is what column c holds.
template <row_order how, int begin, int end, class W, class Entry>
ZELK_INLINE W add_products(W sum, const Entry &entry, const W *x) {
  constexpr int first = how.first > begin && how.first < end ? how.first : begin;
  constexpr bool last_alone = how.how == joining::last_first || how.how == joining::last_rounded;
  constexpr bool meet = last_alone || how.how == joining::apart;
  W part;
  if constexpr (meet)
    part = entry(first) * x[first];
  else if constexpr (how.how == joining::rounded)
    part = sum + entry(first) * x[first];
  else
    part = fma(entry(first), x[first], sum);
  unrolled<end - begin - last_alone>([&]<int i>() __attribute__((always_inline)) {
    constexpr int c = begin + i;
    if constexpr (c == first)
      return;
    else if constexpr (how.how == joining::rounded)
      part = part + entry(c) * x[c];
    else
      part = fma(entry(c), x[c], part);
  });
  if constexpr (how.how == joining::last_first) return (sum + entry(end - 1) * x[end - 1]) + part;
  if constexpr (how.how == joining::last_rounded) part = part + entry(end - 1) * x[end - 1];
  return meet ? sum + part : part;
}

// One product, which single precision may form in double.
template <bool in_double, class T> ZELK_INLINE T add_product(T sum, T entry, T x) {
  if constexpr (in_double) return T(fma<double>(entry, x, sum));
  return fma(entry, x, sum);
}

// Row r of a diagonal block with a unit diagonal.
template <small_case me, int r, class T, class Entry>
ZELK_INLINE T add_unit_row(T sum, const Entry &entry, const T *x) {
  constexpr unit_tail tail = me.tail(r);
  constexpr int last = me.size - 1, behind = me.uses_later() ? last - r : 0;
  if constexpr (me.uses_earlier()) {
    for (int c = 0; c < r; ++c) sum = add_product<me.earlier_in_double()>(sum, entry(c), x[c]);
  }
  if constexpr (behind == 0 || tail == unit_tail::chained || tail == unit_tail::first_rounded) {
    sum = sum + x[r];
    if constexpr (behind == 2 && tail == unit_tail::first_rounded)
      sum = sum + entry(1) * x[1];
    else if constexpr (behind == 2)
      sum = add_product<me.later_in_double()>(sum, entry(1), x[1]);
    return behind == 0 ? sum : add_product<me.later_in_double()>(sum, entry(last), x[last]);
  } else {
    T rest = entry(last) * x[last];
    if constexpr (behind == 2)
      rest = tail == unit_tail::rounded_apart ? entry(1) * x[1] + rest : fma(entry(1), x[1], rest);
    else if constexpr (wide_index && !me.single && tail == unit_tail::rounded_apart)
      rest = T{} + rest; // never -0
    return tail == unit_tail::with_own ? sum + (x[r] + rest) : (sum + x[r]) + rest;
  }
}

// Row r of a Hermitian diagonal block in single precision. The products on one side of the diagonal are exact, the
// others are rounded, and so is the sum.
template <small_case me, int r, class Entry>
ZELK_INLINE float add_hermitian_row(float sum, const Entry &entry, const float *x) {
  constexpr int n = me.size;
  if constexpr (r == (me.earlier_in_double() ? 0 : n - 1)) {
    return add_products<fused, 0, n>(sum, entry, x);
  } else if constexpr (me.earlier_in_double()) {
    const auto product = [&](int c) -> double { return c < r ? double(entry(c)) * x[c] : entry(c) * x[c]; };
    return float((product(0) + product(1)) + (n == 3 ? product(n - 1) + sum : sum));
  } else {
    float rounded = entry(0) * x[0];
    for (int c = 1; c <= r; ++c) rounded = fma(entry(c), x[c], rounded);
    double part = rounded;
    for (int c = r + 1; c < n; ++c) part = fma<double>(entry(c), x[c], part);
    return float(part + sum);
  }
}

// ---- one block ----

// Adds a whole block's product, computed in W. With `dots` an element's products lie in a line of the block.
template <class W, int n, block_order order, bool dots, class T>
ZELK_INLINE void add_block(const T *block, const T *x, T *sums) {
  const W wide[3] = {x[0], x[1], x[n - 1]};
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    const auto entry = [=](int c) -> W { return load<T>(block + (dots ? r * n + c : c * n + r)); };
    sums[r] = T(add_products<order.rows[r], 0, n>(W(sums[r]), entry, wide));
  });
}

// Rows of a gathered triangle whose diagonal block has a sum of its own.
constexpr bool sums_apart(const small_case &me, int row) {
  return me.diagonal == diagonal_block::triangle || row == (me.lower() ? 0 : me.size - 1);
}

// Adds the product of a diagonal block's triangle, or of the symmetric block that it stands for.
template <small_case me, block_order order, class T>
ZELK_INLINE void add_diagonal(const T *block, const T *x, T *own, T *others) {
  constexpr int n = me.size;
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    const auto entry = [=](int c) {
      const int low = std::min(r, c), high = std::max(r, c);
      return load<T>(block + (me.contiguous() ? low * n + high : high * n + low));
    };
    constexpr int begin = me.uses_earlier() ? 0 : r, end = me.uses_later() ? n : r + 1;
    T &sum = sums_apart(me, r) ? own[r] : others[r];
    if constexpr (me.me.unit) {
      sum = add_unit_row<me, r>(sum, entry, x);
    } else if constexpr (me.earlier_in_double() != me.later_in_double()) {
      sum = add_hermitian_row<me, r>(sum, entry, x);
    } else {
      using W = std::conditional_t<me.me.conj_spread, double, T>;
      const W wide[3] = {x[0], x[1], x[n - 1]};
      sum = T(add_products<order.rows[r], begin, end>(
          W(sum), [=](int c) -> W { return entry(c); }, wide));
    }
  });
}

template <int n, class T> struct small_vector {
  T at[n];

  static ZELK_INLINE small_vector from(const T *x) {
    small_vector v;
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { v.at[r] = load<T>(x + r); });
    return v;
  }
  ZELK_INLINE void put(T *y) const {
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { store(y + r, at[r]); });
  }
  ZELK_INLINE void add(const small_vector &other) {
    unrolled<n>([&]<int r>() __attribute__((always_inline)) { at[r] = at[r] + other.at[r]; });
  }
  ZELK_INLINE bool is_zero() const {
    return std::ranges::all_of(at, [](T x) { return x == 0; });
  }
};

// ---- rows ----

template <small_case me> ZELK_INLINE bool uses(int64_t row, int64_t column) {
  if (me.diagonal == diagonal_block::identity && column == row) return false;
  return me.me.side == mv_side::whole || (me.lower() ? column <= row : column >= row);
}

// The sums of a block row: of its diagonal block, where that is a triangle, and of the others.
template <int n, class T> struct row_sums {
  small_vector<n, T> own, others;
  bool met_diagonal;

  ZELK_INLINE void add(const row_sums &other) {
    own.add(other.own), others.add(other.others);
    met_diagonal |= other.met_diagonal;
  }
};

// Finishes the elements of its own rows.
template <class T, small_case me> static void gather_small_rows(const block_mv_job<T> &job) {
  constexpr int n = me.size, lanes = me.lanes();
  constexpr block_order order = me.own_order(), usual = me.general() ? order.rounded() : order;
  constexpr block_order lane_order = me.general() ? me.lane_order().rounded() : me.lane_order();
  for (int64_t i = job.begin; i < job.end; ++i) {
    const auto add = [&]<block_order order, block_order diagonal_order>(row_sums<n, T> & sums, int64_t p)
        __attribute__((always_inline)) {
      const int64_t column = job.a.column(p);
      if (!uses<me>(i, column)) return;
      const auto x = small_vector<n, T>::from(job.x + column * n);
      const T *const block = job.a.values + p * (n * n);
      if (!me.whole_blocks() && column == i) {
        add_diagonal<me, diagonal_order>(block, x.at, sums.own.at, sums.others.at);
        sums.met_diagonal = true;
      } else {
        add_block<T, n, order, !me.column_major>(block, x.at, sums.others.at);
      }
    };
    int64_t p = job.a.begin(i);
    const int64_t end = job.a.end(i);
    row_sums<n, T> sums{};
    if constexpr (lanes > 0) {
      row_sums<n, T> side_by_side[lanes] = {};
      for (; end - p >= lanes; p += lanes) {
        unrolled<lanes>([&]<int l>() __attribute__((always_inline)) {
          add.template operator()<lane_order, in_order>(side_by_side[l], p + l);
        });
      }
      for (int half = lanes / 2; half > 0; half /= 2) {
        for (int l = 0; l < half; ++l) side_by_side[l].add(side_by_side[l + half]);
      }
      sums = side_by_side[0];
    }
    // With 32-bit indices, the last of an odd number of blocks fuses its products.
    const int64_t paired = me.general() && n == 2 && !wide_index ? p + (end - p) / 2 * 2 : end;
    for (; p < paired; ++p) add.template operator()<usual, me.diagonal_order()>(sums, p);
    for (; p < end; ++p) add.template operator()<order, in_order>(sums, p);

    if constexpr (!me.whole_blocks()) {
      unrolled<n>([&]<int r>() __attribute__((always_inline)) {
        if (sums_apart(me, r)) sums.others.at[r] = sums.own.at[r] + sums.others.at[r];
      });
    } else if constexpr (me.single && !wide_index && me.me.side != mv_side::whole) {
      if (sums.others.is_zero()) sums.others = {}; // no -0
    }
    if (me.me.unit && !sums.met_diagonal) sums.others.add(small_vector<n, T>::from(job.x + i * n));
    unrolled<n>([&]<int r>() __attribute__((always_inline)) {
      put_sum<true>(job.alpha, sums.others.at[r], job.beta, job.y + i * n + r);
    });
  }
}

// Adds to the elements of the blocks' columns and, with one triangle of a symmetric matrix, of their own rows.
template <class T, small_case me> static void spread_small_rows(const block_mv_job<T> &job) {
  constexpr int n = me.size;
  constexpr bool has_own = me.mirrors() || !me.whole_blocks() || me.me.unit;
  // These leave a row alone whose sums are zero.
  constexpr bool sums_first = me.mirrors() && n == 2 && !me.me.unit && !me.me.conj_own && !me.me.conj_spread;
  using own_type = std::conditional_t<me.me.conj_own, double, T>;
  using spread_type = std::conditional_t<me.me.conj_spread, double, T>;
  for (int64_t i = job.begin; i < job.end; ++i) {
    const auto own_x = small_vector<n, T>::from(job.x + i * n);
    T *const own_y = job.y + i * n;
    small_vector<n, T> own{}, others{};
    if constexpr (has_own && !sums_first) own = small_vector<n, T>::from(own_y);
    bool met_diagonal = false;
    for (int64_t p = job.a.begin(i), end = job.a.end(i); p < end; ++p) {
      const int64_t column = job.a.column(p);
      if (!uses<me>(i, column)) continue;
      const T *const block = job.a.values + p * (n * n);
      if (!me.whole_blocks() && column == i) {
        add_diagonal<me, me.diagonal_order()>(block, own_x.at, own.at, own.at);
        met_diagonal = true;
        continue;
      }
      if constexpr (me.mirrors()) {
        const auto x = small_vector<n, T>::from(job.x + column * n);
        add_block<own_type, n, me.own_order(), !me.column_major>(block, x.at, sums_first ? others.at : own.at);
      }
      auto sums = small_vector<n, T>::from(job.y + column * n);
      add_block<spread_type, n, me.spread_order(), me.column_major>(block, own_x.at, sums.at);
      sums.put(job.y + column * n);
    }
    if constexpr (me.me.unit) {
      if (!met_diagonal) own.add(own_x);
    }
    if constexpr (sums_first) {
      for (const auto &sums : {own, others}) {
        if (sums.is_zero()) continue;
        auto y = small_vector<n, T>::from(own_y);
        y.add(sums);
        y.put(own_y);
      }
    } else if constexpr (has_own) {
      own.put(own_y);
    }
  }
}

// ---- the choice ----

template <class T> using small_kernel = void (*)(const block_mv_job<T> &);

// Null for numbers that aren't the case of any matrix.
template <class T, int size, bool column_major, bool by_triangles, int number>
constexpr small_kernel<T> small_kernel_for() {
  constexpr small_case me = [] {
    mv_case me = mv_case::numbered(number);
    if (std::is_same_v<T, double>) me.conj_own = me.conj_spread = false; // nothing is computed differently
    const int32_t type = by_triangles ? sparse_triangular : sparse_block_triangular;
    return small_case{me, find_diagonal_block(me, type), column_major, sizeof(T) == 4, size};
  }();
  if constexpr (me.me.form == mv_form::diagonal || (me.mirrors() && (me.whole_blocks() || !by_triangles)))
    return nullptr;
  else if constexpr (me.gathers())
    return me.me.conj_own || me.me.conj_spread ? nullptr : gather_small_rows<T, me>;
  else
    return !me.mirrors() && me.me.conj_own ? nullptr : spread_small_rows<T, me>;
}

template <class T, int size, bool column_major, bool by_triangles>
static void run_small_kernel(const block_mv_job<T> &job) {
  static constexpr auto kernels = []<int... number>(std::integer_sequence<int, number...>) {
    return std::array{small_kernel_for<T, size, column_major, by_triangles, number>()...};
  }
  (std::make_integer_sequence<int, mv_case::count>{});
  kernels[job.me.number()](job);
}

template <class T> sparse_status multiply_small_real(const block_mv_job<T> &job) {
  const bool gathers = job.me.form == mv_form::gather;
  void *const memory = gathers ? allocate(job.a.size * sizeof(T)) : nullptr; // callers count on the refusal
  if (gathers && !memory) return sparse_alloc_failed;
  const bool by_triangles =
      job.diagonal == diagonal_block::triangle || job.diagonal == diagonal_block::triangle_with_ones;
  const auto choose = [&]<int size, bool column_major>() {
    by_triangles ? run_small_kernel<T, size, column_major, true>(job)
                 : run_small_kernel<T, size, column_major, false>(job);
  };
  if (job.a.size == 2)
    job.a.column_major ? choose.template operator()<2, true>() : choose.template operator()<2, false>();
  else
    job.a.column_major ? choose.template operator()<3, true>() : choose.template operator()<3, false>();
  if (memory) zelk_serv_free(memory);
  return sparse_success;
}
template sparse_status multiply_small_real(const block_mv_job<float> &);
template sparse_status multiply_small_real(const block_mv_job<double> &);

} // namespace zelk::ZELK_WIDTH
