#include "core/pde/tridiagonal.h"

#include <cmath>
#include <limits>
#include <utility>

#include "simd/reg.h"

namespace zelk::pde {

// Elimination from the first unknown to the last, and back. The last one of a ring is left until then: each row also
// keeps its link to it. The right-hand side is read once, and its place written once.
template <class T, bool ring>
static void eliminate(const tridiagonal &t, T *f, int64_t step, const double *modes, double *strips) {
  using V = reg<double>;
  constexpr int together = tridiagonal::together, n = together / lanes<V>;
  const int64_t last = ring ? t.size - 1 : t.size; // rows before it are eliminated
  double *const ratios = strips, *const values = ratios + t.size * together, *const rings = values + t.size * together;
  V mode[n], link_value[n] = {}, factor[n] = {}, excess[n] = {}, to_last[n], last_pivot[n], last_value[n];
  double finite[together]; // infinity times a factor of 0 would be NaN
  for (int i = 0; i < together; ++i) finite[i] = std::min(modes[i], 1e200);
  for (int i = 0; i < n; ++i) mode[i] = load<V>(finite + i * lanes<V>);
  if constexpr (ring) {
    const equation &row = t.rows[last];
    for (int i = 0; i < n; ++i) {
      to_last[i] = broadcast<V>(t.around);
      last_pivot[i] = fma(mode[i], broadcast<V>(row.weight), broadcast<V>(row.excess));
      last_value[i] = row.scale * load_as<V>(f + last * step + i * lanes<V>);
    }
  }
  V reciprocals[n] = {}; // of the pivots
  bool settled = false;  // rows are alike, and so are their pivots from here on: there is nothing left to divide
  for (int64_t j = 0; j < last; ++j) {
    const equation &row = t.rows[j];
    const double next = ring && j == last - 1 ? 0 : row.link;
    if (!settled || j == t.size - 1) {
      __m256i moved = {};
      for (int i = 0; i < n; ++i) {
        const V more = fma(factor[i], excess[i], fma(mode[i], broadcast<V>(row.weight), broadcast<V>(row.excess)));
        moved |= __m256i(more != excess[i]);
        excess[i] = more;
        V pivot = next + excess[i];
        if constexpr (ring) pivot += j == last - 1 ? to_last[i] + row.link : to_last[i];
        const V reciprocal = 1 / pivot;
        moved |= __m256i(reciprocal != reciprocals[i]);
        reciprocals[i] = reciprocal;
      }
      settled = t.alike && j > 1 && _mm256_testz_si256(moved, moved);
    }
    for (int i = 0; i < n; ++i) {
      // factor is link / pivot of this row, link_value that times its right-hand side
      const V reciprocal = reciprocals[i];
      const V value = fma(broadcast<V>(row.scale), load_as<V>(f + j * step + i * lanes<V>), link_value[i]);
      if constexpr (ring) {
        const V own = j == last - 1 ? to_last[i] + row.link : to_last[i], part = own * reciprocal;
        last_pivot[i] = fma(part, excess[i], last_pivot[i]);
        last_value[i] = fma(part, value, last_value[i]);
        store(rings + j * together + i * lanes<V>, part);
        to_last[i] = next * part;
      }
      const V solved = value * reciprocal;
      factor[i] = next * reciprocal;
      link_value[i] = next * solved;
      store(values + j * together + i * lanes<V>, solved);
      store(ratios + j * together + i * lanes<V>, factor[i]);
    }
  }
  V x[n] = {}, x_last[n];
  auto put = [&](int64_t j, int i) {
    if constexpr (sizeof(T) == 4)
      store(f + j * step + i * lanes<V>, convert<reg<float, 4>>(x[i]));
    else
      store(f + j * step + i * lanes<V>, x[i]);
  };
  if constexpr (ring) {
    for (int i = 0; i < n; ++i) {
      x[i] = x_last[i] = last_value[i] / last_pivot[i];
      put(last, i);
    }
  }
  for (int64_t j = last - 1; j >= 0; --j) {
    for (int i = 0; i < n; ++i) {
      x[i] = fma(load<V>(ratios + j * together + i * lanes<V>), x[i], load<V>(values + j * together + i * lanes<V>));
      if constexpr (ring) x[i] = fma(load<V>(rings + j * together + i * lanes<V>), x_last[i], x[i]);
      put(j, i);
    }
  }
}

template <class T>
bool tridiagonal::solve(T *f, int64_t step, int64_t count, const double *modes, double *strips) const {
  constexpr double none = std::numeric_limits<double>::infinity();
  bool solved = true, all = count == together;
  double own[together];
  for (int64_t i = 0; i < together; ++i) {
    const bool here = i < count && modes[i] > steady;
    own[i] = here ? modes[i] : none;
    all &= here;
    solved &= i >= count || !open || modes[i] != 0;
    if (i < count && !here) solved &= solve_alone(f + i, step, modes[i], false);
  }
  const auto run = around ? eliminate<T, true> : eliminate<T, false>;
  if (all) {
    run(*this, f, step, own, strips);
    return solved;
  }
  // Those that were solved on their own keep their places; so does what lies behind the last mode.
  T *const copy = reinterpret_cast<T *>(strips + 3 * size * together);
  for (int64_t j = 0; j < size; ++j) {
    for (int64_t i = 0; i < together; ++i) copy[j * together + i] = i < count ? f[j * step + i] : T(0);
  }
  run(*this, copy, together, own, strips);
  for (int64_t j = 0; j < size; ++j) {
    for (int64_t i = 0; i < count; ++i) {
      if (own[i] < none || modes[i] == none) f[j * step + i] = copy[j * together + i];
    }
  }
  return solved;
}

// Gaussian elimination with exchanges, for a band of two diagonals on each side. In a ring the unknowns are taken from
// its two ends in turn, which leaves neighbours no more than two places apart.
template <class T> bool tridiagonal::solve_alone(T *f, int64_t step, double mode, bool singular) const {
  constexpr int reach = 2, width = 3 * reach + 1; // exchanges widen the upper part
  struct line {
    double a[width], value; // a[c - own place + reach]
  };
  const work<line> lines = obtain<line>(size);
  if (!lines) return false;
  std::fill_n(lines.get(), size, line{});
  auto at = [&](int64_t j) { return !around ? j : 2 * j < size ? 2 * j : 2 * (size - 1 - j) + 1; };
  auto add = [&](int64_t i, int64_t j, double x) { lines[at(i)].a[at(j) - at(i) + reach] += x; };
  double total = 0, weights = 0;
  for (int64_t j = 0; j < size; ++j) {
    total += lines[at(j)].value = rows[j].scale * double(f[j * step]);
    weights += rows[j].weight;
  }
  for (int64_t j = 0; j < size; ++j) {
    add(j, j, rows[j].diagonal + mode * rows[j].weight);
    if (singular) lines[at(j)].value -= rows[j].weight * (total / weights);
    if (j + 1 == size && !around) break;
    const int64_t next = j + 1 < size ? j + 1 : 0;
    const double link = j + 1 < size ? rows[j].link : around;
    add(j, next, -link);
    add(next, j, -link);
  }
  if (singular) lines[at(size - 1)] = {{0, 0, 1}, 0};

  for (int64_t k = 0; k < size; ++k) {
    const int64_t end = std::min(k + reach + 1, size);
    auto column = [&](int64_t i) -> double * { return lines[i].a + (k - i + reach); }; // from column k on
    int64_t best = k;
    for (int64_t i = k + 1; i < end; ++i) {
      if (std::abs(*column(i)) > std::abs(*column(best))) best = i;
    }
    if (*column(best) == 0) return false;
    if (best != k) {
      std::swap_ranges(column(k), column(k) + 2 * reach + 1, column(best));
      std::swap(lines[k].value, lines[best].value);
    }
    for (int64_t i = k + 1; i < end; ++i) {
      const double factor = *column(i) / *column(k);
      for (int c = 1; c <= 2 * reach; ++c) column(i)[c] -= factor * column(k)[c];
      lines[i].value -= factor * lines[k].value;
    }
  }
  for (int64_t k = size - 1; k >= 0; --k) {
    double &value = lines[k].value;
    for (int c = 1; c <= 2 * reach && k + c < size; ++c) value -= lines[k].a[reach + c] * lines[k + c].value;
    value /= lines[k].a[reach];
  }
  for (int64_t j = 0; j < size; ++j) f[j * step] = T(lines[at(j)].value);
  return true;
}

template bool tridiagonal::solve(float *, int64_t, int64_t, const double *, double *) const;
template bool tridiagonal::solve(double *, int64_t, int64_t, const double *, double *) const;
template bool tridiagonal::solve_alone(float *, int64_t, double, bool) const;
template bool tridiagonal::solve_alone(double *, int64_t, double, bool) const;

} // namespace zelk::pde
