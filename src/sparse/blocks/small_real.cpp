// Products of real matrices with blocks of size 2 and 3. The sums of a row stay in registers.
#include <algorithm>

#include "simd/unrolled.h"
#include "sparse/blocks/small_real.h"
#include "sparse/blocks/small_rows.h"

namespace zelk::ZELK_WIDTH {

// ---- a diagonal block that counts by elements ----

// One product, which single precision may form in double.
template <bool in_double, class T> ZELK_INLINE T add_product(T sum, T entry, T x) {
  // The product of two floats is exact in double, so here the sum rounds in double and then once
  // more to T.
  if constexpr (in_double) return T(fma<double>(entry, x, sum));
  return fma(entry, x, sum);
}

// Row r of a diagonal block with a unit diagonal.
template <small_case what, int r, class T, class Entry>
ZELK_INLINE T add_unit_row(T sum, const Entry &entry, const T *x) {
  // Products before the diagonal come first. `behind` is 0, 1 or 2, and 2 only in row 0 of size 3,
  // which is why the first of two is always entry(1) and the other, or a single one, entry(last).
  constexpr unit_tail tail = what.tail(r);
  constexpr int last = what.size - 1, behind = what.uses_later() ? last - r : 0;
  if constexpr (what.uses_earlier()) {
    for (int c = 0; c < r; ++c) sum = add_product<what.earlier_in_double()>(sum, entry(c), x[c]);
  }
  if constexpr (behind == 0 || tail == unit_tail::chained || tail == unit_tail::first_rounded) {
    sum = sum + x[r];
    if constexpr (behind == 2 && tail == unit_tail::first_rounded)
      sum = sum + entry(1) * x[1];
    else if constexpr (behind == 2)
      sum = add_product<what.later_in_double()>(sum, entry(1), x[1]);
    return behind == 0 ? sum : add_product<what.later_in_double()>(sum, entry(last), x[last]);
  } else {
    T rest = entry(last) * x[last];
    if constexpr (behind == 2)
      rest = tail == unit_tail::rounded_apart ? entry(1) * x[1] + rest : fma(entry(1), x[1], rest);
    else if constexpr (wide_index && !what.single && tail == unit_tail::rounded_apart)
      rest = T{} + rest; // never -0
    // Where x joins shows in the last digits. In double, with sum = 1e16 and x[r] = rest = 1,
    // `with_own` gives 1e16 + 2, but the other way loses each 1 to rounding and stays at 1e16.
    return tail == unit_tail::with_own ? sum + (x[r] + rest) : (sum + x[r]) + rest;
  }
}

// Row r of a Hermitian diagonal block in single precision. The products on one side of the diagonal are exact, the
// others are rounded, and so is the sum.
template <small_case what, int r, class Entry>
ZELK_INLINE float add_hermitian_row(float sum, const Entry &entry, const float *x) {
  constexpr int n = what.size;
  // This row has no element on the side that is formed in double, as it is the first or the last,
  // so all of it stays in single precision.
  if constexpr (r == (what.earlier_in_double() ? 0 : n - 1)) {
    return add_products<fused, 0, n>(sum, entry, x);
  } else if constexpr (what.earlier_in_double()) {
    // Both branches end as double, but the second multiplies as float and widens a product that is
    // already rounded. That holds for the diagonal, too.
    const auto product = [&](int c) -> double { return c < r ? double(entry(c)) * x[c] : entry(c) * x[c]; };
    return float((product(0) + product(1)) + (n == 3 ? product(n - 1) + sum : sum));
  } else {
    // The products up to the diagonal are fused in single precision, those behind it go onto their
    // sum in double, and the old sum joins last.
    float rounded = entry(0) * x[0];
    for (int c = 1; c <= r; ++c) rounded = fma(entry(c), x[c], rounded);
    double part = rounded;
    for (int c = r + 1; c < n; ++c) part = fma<double>(entry(c), x[c], part);
    return float(part + sum);
  }
}

// Adds the product of a diagonal block's triangle, or of the symmetric block that it stands for. Some rows of triangles
// have sums of their own for it.
template <small_case what, block_order order, int n, class T, class Sums>
ZELK_INLINE void add_diagonal(const T *block, const T *x, small_vector<n, T> &own, Sums &others) {
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    // Maps row r and column c to the stored triangle, whichever side of the diagonal they are on.
    // For n = 3, r = 2 and c = 0, the element is at 0·3 + 2 = 2 if the triangle is contiguous,
    // else at 2·3 + 0 = 6.
    const auto entry = [=](int c) {
      const int low = std::min(r, c), high = std::max(r, c);
      return load<T>(block + (what.contiguous() ? low * n + high : high * n + low));
    };
    constexpr int begin = what.uses_earlier() ? 0 : r, end = what.uses_later() ? n : r + 1;
    constexpr bool apart = what.sums_apart(r);
    // `own` and `others` may be the same object, as in spread_small_rows: row r reads and writes
    // no element but r.
    T sum = apart ? own[r] : others[r];
    if constexpr (what.me.unit) {
      sum = add_unit_row<what, r>(sum, entry, x);
    } else if constexpr (what.earlier_in_double() != what.later_in_double()) {
      sum = add_hermitian_row<what, r>(sum, entry, x);
    } else {
      using W = std::conditional_t<what.me.conj_spread, double, T>;
      // For size 2, the third place repeats x[1], so that nothing behind the vector is read.
      const W wide[3] = {x[0], x[1], x[n - 1]};
      sum = T(add_products<order.rows[r], begin, end>(
          W(sum), [=](int c) -> W { return entry(c); }, wide));
    }
    if constexpr (apart)
      own[r] = sum;
    else
      others[r] = sum;
  });
}

// Lets the compiler see in the job what it knows of the case.
template <small_case what, class T> ZELK_INLINE void tell(block_mv_job<T> &job) {
  // These constants must equal what the job holds already; multiply_small_real sees to it by
  // choosing the kernel by the job's own number. The kernels change a copy, not the caller's job.
  job.me = what.me, job.diagonal = what.diagonal, job.a.size = what.size;
}

// ---- rows that finish their own elements ----

// Sums that were formed side by side meet: the later half joins the earlier one, until one is left.
template <int count, class Sums> ZELK_INLINE void meet(Sums *sums) {
  // Of four sums, 2 joins 0 and 3 joins 1, then 1 joins 0: (0 + 2) + (1 + 3), left in sums[0]. The
  // count must be a power of two.
  if constexpr (count > 1) {
    unrolled<count / 2>([&]<int l>() __attribute__((always_inline)) { sums[l].add(sums[l + count / 2]); });
    meet<count / 2>(sums);
  }
}

template <int n, class T> ZELK_INLINE bool is_zero(const small_vector<n, T> &x) {
  // For size 2, the last test repeats the second. -0 counts as zero, a NaN doesn't.
  return x[0] == 0 && x[1] == 0 && x[n - 1] == 0;
}

template <small_case what, class T>
ZELK_INLINE void finish_row(const block_mv_job<T> &job, int64_t i, small_vector<what.size, T> sums,
                            const small_vector<what.size, T> &own, bool lacks_ones) {
  constexpr int n = what.size;
  using vector = small_vector<n, T>;
  if constexpr (!what.whole_blocks()) {
    const auto old = sums;
    // Where a row had no sum of its own, add_diagonal has put its product into `sums` already.
    sums = vector::of([&](int r) { return what.sums_apart(r) ? own[r] + old[r] : old[r]; });
  } else if constexpr (what.single && !wide_index && what.me.side != mv_side::whole) {
    if (is_zero(sums)) sums = {}; // no -0
  }
  // A row without a stored diagonal block still owes x for its ones.
  if (lacks_ones) sums.add(vector::from(job.x + i * n));
  unrolled<n>([&]<int r>() __attribute__((always_inline)) {
    put_sum<scaling_order::alpha_s_y>(job.alpha, sums[r], job.beta, job.y + i * n + r);
  });
}

template <class T, small_case what> static void gather_small_rows(block_mv_job<T> job) {
  tell<what>(job);
  constexpr int n = what.size, lanes = what.lanes();
  constexpr bool dots = !what.column_major;
  constexpr block_order order = what.own_order(), usual = what.general() ? order.rounded() : order;
  using vector = small_vector<n, T>;
  using packed = packed_vector<n, T>;
  using sums_type = std::conditional_t<what.whole_blocks() && can_pack<T>(n, usual, dots), packed, vector>;
  for (int64_t i = job.begin; i < job.end; ++i) {
    bool lacks_ones = what.me.unit;
    const auto add = [&]<block_order order, block_order diagonal_order>(auto &sums, vector &own, int64_t p)
        __attribute__((always_inline)) {
      visit_block(
          job, i, p,
          [&](int64_t column, int64_t p)
              __attribute__((always_inline)) { add_block<order, dots>(sums, job.a.block(p), job.x + column * n); },
          [&](int64_t p) __attribute__((always_inline)) {
            if constexpr (!what.whole_blocks())
              add_diagonal<what, diagonal_order>(job.a.block(p), vector::from(job.x + i * n).data(), own, sums);
            // add_unit_row has added x for a unit triangle, and finish_row must not add it again.
            lacks_ones = false;
          });
    };
    int64_t p = job.a.begin(i);
    const int64_t end = job.a.end(i);
    sums_type sums{};
    vector own{};
    if constexpr (lanes > 0) {
      if (end - p >= lanes) {
        packed side_by_side[lanes] = {};
        vector owns[lanes] = {};
        // Lane l takes every block whose place in the row is l modulo `lanes`. With 4 lanes and 11
        // blocks, two rounds take 8, and the last 3 join the met sums one by one below.
        for (; end - p >= lanes; p += lanes) {
          unrolled<lanes>([&]<int l>() __attribute__((always_inline)) {
            add.template operator()<what.lane_order(), in_order>(side_by_side[l], owns[l], p + l);
          });
        }
        meet<lanes>(side_by_side), meet<lanes>(owns);
        if constexpr (std::is_same_v<sums_type, packed>)
          sums = side_by_side[0];
        else
          sums = vector::of([&](int r) { return side_by_side[0][r]; });
        own = owns[0];
      }
    }
    // With 32-bit indices, the last of an odd number of blocks fuses its products.
    const int64_t paired = what.general() && n == 2 && !wide_index ? p + (end - p) / 2 * 2 : end;
    for (; p < paired; ++p) add.template operator()<usual, what.diagonal_order()>(sums, own, p);
    auto all = vector::of([&](int r) { return sums[r]; });
    if (p < end) add.template operator()<order, in_order>(all, own, p);
    finish_row<what>(job, i, all, own, lacks_ones);
  }
}

// ---- rows that add to the elements of their blocks' columns ----

// One triangle of a symmetric matrix adds to the row's own elements, too.
template <class T, small_case what> static void spread_small_rows(block_mv_job<T> job) {
  constexpr int n = what.size;
  constexpr bool has_own = what.mirrors() || !what.whole_blocks() || what.me.unit;
  // These leave a row alone whose sums are zero.
  constexpr bool sums_first = what.mirrors() && n == 2 && !what.me.unit && !what.me.conj_own && !what.me.conj_spread;
  using own_type = std::conditional_t<what.me.conj_own, double, T>;
  using spread_type = std::conditional_t<what.me.conj_spread, double, T>;
  constexpr block_order order = what.spread_order();
  constexpr bool packs = std::is_same_v<spread_type, T> && can_pack<T>(n, order, what.column_major);
  using vector = small_vector<n, T>;
  tell<what>(job);
  // A row writes to y at the columns of its blocks, so different rows can add to the same
  // elements.
  for (int64_t i = job.begin; i < job.end; ++i) {
    T *const own_y = job.y + i * n;
    const vector x = vector::from(job.x + i * n);
    const auto wide_x = small_vector<n, spread_type>::of([&](int r) { return x[r]; });
    vector own{}, others{};
    // From here to the put at the row's end, `own` stands for these elements of y. A write to them
    // in between would be lost.
    if constexpr (has_own && !sums_first) own = vector::from(own_y);
    walk_row(
        job, i,
        [&](int64_t column, int64_t p) __attribute__((always_inline)) {
          const T *const block = job.a.block(p);
          if constexpr (what.mirrors())
            add_block_in<what.own_order(), !what.column_major, own_type>(sums_first ? others : own, block,
                                                                         job.x + column * n);
          // The sums go back to y after every block, as a later row may load the same elements.
          T *const y = job.y + column * n;
          if constexpr (packs) {
            auto sums = packed_vector<n, T>::from(y);
            add_block<order, what.column_major>(sums, block, x.data());
            sums.put(y);
          } else {
            vector sums = vector::from(y);
            add_block_in<order, what.column_major, spread_type>(sums, block, wide_x.data());
            sums.put(y);
          }
        },
        [&](int64_t p) __attribute__((always_inline)) {
          add_diagonal<what, what.diagonal_order()>(job.a.block(p), x.data(), own, own);
        },
        [&] { own.add(x); });
    if constexpr (sums_first) {
      // The diagonal block's sum joins before that of the other blocks, and y is loaded anew for
      // each. Skipping zeros keeps a -0 in y, which adding +0 would turn into +0.
      for (const vector &sums : {own, others}) {
        if (is_zero(sums)) continue;
        vector y = vector::from(own_y);
        y.add(sums);
        y.put(own_y);
      }
    } else if constexpr (has_own) {
      own.put(own_y);
    }
  }
}

// ---- the choice ----

template <class T> using small_kernel = void (*)(block_mv_job<T>);

// Null for numbers that aren't the case of any matrix.
template <class T, int number> constexpr small_kernel<T> small_kernel_for() {
  // For doubles, numbered() clears the conjugations, so numbers with them get the same kernel as
  // those without.
  constexpr small_case what = small_case::numbered(number, sizeof(T) == 4);
  constexpr bool conjugates = what.me.conj_own || what.me.conj_spread;
  if constexpr (what.me.form == mv_form::diagonal || (what.mirrors() && what.whole_blocks()))
    return nullptr;
  else if constexpr (what.gathers())
    return conjugates ? nullptr : gather_small_rows<T, what>;
  else
    return !what.mirrors() && what.me.conj_own ? nullptr : spread_small_rows<T, what>;
}

template <class T> void multiply_small_real(const block_mv_job<T> &job) {
  static constexpr auto kernels =
      table_of<small_case::count>([]<int number>() { return small_kernel_for<T, number>(); });
  // number() must undo numbered(). With me.number() = 5, a diagonal block that counts by elements,
  // blocks by rows and size 3, it gives ((5·2 + 1)·2 + 0)·2 + 1 = 45, and 45 / 8 = 5 leads back.
  // The size must be 2 or 3, else the number belongs to another case, and the job must be one that
  // has a kernel, as null isn't checked for.
  kernels[small_case{job.me, job.diagonal, job.a.column_major, sizeof(T) == 4, int(job.a.size)}.number()](job);
}
template void multiply_small_real(const block_mv_job<float> &);
template void multiply_small_real(const block_mv_job<double> &);

} // namespace zelk::ZELK_WIDTH
