// Roots s of 1/rho + Σ z(j)² / ((d(j) - s)·(d(j) + s)) = 0. Each is sought as a distance from the nearest pole, by
// steps that solve a simpler equation: that of the two or three nearest poles, the others gathered in a constant.
#include <algorithm>
#include <cmath>
#include <limits>

#include "simd/element_register.h"
#include "zelk_avx2/lapack_svd.h"

namespace zelk {

namespace {

constexpr int64_t approximations = 400;

// The equation at a value that moves. Sums run towards the pole `origin`, from which the value is tau away.
template <class R> struct equation {
  int64_t n;
  const unaligned<R> *d, *z;
  unaligned<R> *delta, *work; // d(j) - s, d(j) + s
  unaligned<R> *sigma;
  R inverse; // 1/rho
  int64_t origin = 0;
  R tau = 0;
  R last_step = 0;
  R psi = 0, dpsi = 0, phi = 0, dphi = 0; // terms below the origin and above it; their slopes
  R w = 0, slope = 0;                     // the whole
  R without_origin = 0;
  R error = 0; // what w may have lost to rounding, in units of the precision

  R gap(int64_t j) const { return work[j] * delta[j]; }
  R square(int64_t j) const { return z[j] * z[j]; }
  R term(int64_t j) const { return square(j) / gap(j); }
  bool is_solved() const { return std::fabs(w) <= error * (std::numeric_limits<R>::epsilon() / 2); }
  // Between two neighbouring numbers, neither of which looks solved, steps go to and fro.
  bool is_between_neighbours() const {
    return std::fabs(last_step) <= 4 * std::numeric_limits<R>::epsilon() * std::fabs(tau);
  }

  void place(int64_t pole, R distance) {
    const R from = d[pole];
    each_register<R>(0, n, [=, this]<class V>(V, int64_t i) {
      const V x = load<V>(d + i);
      store(work + i, (x + broadcast<V>(from)) + broadcast<V>(distance));
      store(delta + i, (x - broadcast<V>(from)) - broadcast<V>(distance));
    });
  }
  void start(R distance) {
    tau = distance;
    *sigma = d[origin] + tau;
    place(origin, tau);
  }
  // By a change of s².
  R step_for(R eta) const {
    const R s = *sigma, square = s * s + eta;
    return square > 0 ? eta / (s + std::sqrt(square)) : eta / s;
  }
  void move(R eta) {
    last_step = eta;
    tau = tau + eta;
    *sigma = *sigma + eta;
    each_register<R>(0, n, [=, this]<class V>(V, int64_t i) {
      store(work + i, broadcast<V>(eta) + load<V>(work + i));
      store(delta + i, load<V>(delta + i) - broadcast<V>(eta));
    });
  }

  void add(int64_t j, R &sum, R &slopes) {
    const R q = z[j] / gap(j);
    sum = sum + z[j] * q;
    slopes = slopes + q * q;
    error = error + sum;
  }
  void add_below() {
    psi = dpsi = error = 0;
    for (int64_t j = 0; j < origin; ++j) add(j, psi, dpsi);
    error = std::fabs(error);
  }
  void evaluate() {
    add_below();
    phi = dphi = 0;
    for (int64_t j = n - 1; j > origin; --j) add(j, phi, dphi);
    without_origin = (inverse + phi) + psi;
    const R q = z[origin] / gap(origin), own = z[origin] * q;
    slope = (dpsi + dphi) + q * q;
    w = without_origin + own;
    error = ((error + 8 * (phi - psi)) + 2 * inverse) + 3 * std::fabs(own);
  }
  // With the last pole as the origin, its own term is the upper sum.
  void evaluate_behind() {
    add_below();
    const R q = z[origin] / gap(origin);
    phi = q * z[origin];
    dphi = q * q;
    error = inverse + ((8 * (-phi - psi) + error) - phi);
    w = (inverse + phi) + psi;
  }
};

// A root of c·x² - a·x + b, the one that vanishes with b.
template <class R> R small_root(R a, R b, R c) {
  const R root = std::sqrt(std::fabs(a * a - 4 * b * c));
  return a <= 0 ? (a - root) / (2 * c) : 2 * b / (a + root);
}

// Finds the x next to 0 where w + Σ z(j) / (d(j) - x) - Σ z(j) / d(j) = 0, between the poles around 0. Written with w,
// the value at 0, it keeps its digits beside large terms. Times the distances from those two poles the equation is
// smooth, and Newton's steps suit it; a bracket holds them.
template <class R> bool step_between_three(bool left, const R *d, const R *z, R w, R &x) {
  const int at = left ? 1 : 0, far = left ? 0 : 2;
  const R p = d[at], q = d[at + 1], zp = z[at] / p, zq = z[at + 1] / q, zf = z[far] / d[far];
  R low = w < 0 ? 0 : p, high = w < 0 ? q : 0;
  x = 0;
  for (int step = 0; step < 60; ++step) {
    const R below = p - x, above = q - x, both = below * above, sides = below + above;
    const R pull = 1 / (d[far] - x), third = zf * pull;
    const R change = zp * above + zq * below + third * both; // of the value, for each x
    const R value = w * both + x * change;
    const R slope = change - w * sides - x * (zp + zq + third * (sides - both * pull));
    if (value > 0)
      low = x;
    else
      high = x;
    R next = x - value / slope;
    if (!(next > low && next < high)) next = low + (high - low) / 2;
    const R moved = std::fabs(next - x);
    x = next;
    if (moved <= 4 * std::numeric_limits<R>::epsilon() * std::fabs(x)) break;
  }
  return std::isfinite(x);
}

} // namespace

template <class R> static void solve_two_poles(bool first, equation<R> &e, R rho) {
  const R below = e.d[0], above = e.d[1], apart = (above - below) * (above + below);
  const R z1 = rho * e.square(0), z2 = rho * e.square(1), b = apart - (z1 + z2);
  const R root = std::sqrt(b * b + 4 * z2 * apart);
  // How far s² lies behind the lower pole's square; if that is more than half the way, how far from the upper one's.
  R change = 2 * z1 * apart / ((apart + (z1 + z2)) + root);
  e.origin = first && change <= apart / 2 ? 0 : 1;
  if (!first)
    change = b < 0 ? (root - b) / 2 : 2 * z2 * apart / (root + b);
  else if (e.origin == 1)
    change = b < 0 ? -2 * z2 * apart / (root - b) : -(root + b) / 2;
  const R from = e.d[e.origin];
  e.start(change == 0 ? 0 : change / (from + std::sqrt(from * from + change)));
}

// The root behind the last pole.
template <class R> static int64_t solve_behind(equation<R> &e, R rho) {
  const int64_t last = e.n - 1, before = last - 1;
  const R end = e.d[last], next = e.d[before];
  e.origin = last;
  const R half = rho / 2;
  e.place(last, half / (end + std::sqrt(end * end + half)));
  R psi = 0;
  for (int64_t j = 0; j < before; ++j) psi = psi + e.term(j);
  const R c = e.inverse + psi, w = (c + e.term(before)) + e.term(last);
  bool is_far = false;
  if (!(w > 0)) {
    const R s = std::sqrt(end * end + rho);
    const R terms = e.square(before) / ((next + s) * ((end - next) + rho / (end + s))) + e.square(last) / rho;
    is_far = c <= terms;
  }
  if (is_far) {
    e.start(rho);
  } else {
    const R apart = (end - next) * (end + next);
    const R a = (e.square(before) - c * apart) + e.square(last), b = e.square(last) * apart;
    const R root = std::sqrt(a * a + c * (4 * b));
    const R change = a < 0 ? 2 * b / (root - a) : (a + root) / (2 * c);
    e.start(change / (end + std::sqrt(end * end + change)));
  }
  e.evaluate_behind();

  for (int64_t step = 2; step <= approximations; ++step) {
    if (e.is_solved()) return 0;
    const bool first = step == 2;
    const R gap1 = e.gap(before), gap = e.gap(last), slopes = e.dphi + e.dpsi;
    const R a = (gap + gap1) * e.w - slopes * (gap * gap1), b = gap * gap1 * e.w;
    R rest = (e.w - gap1 * e.dpsi) - gap * e.dphi, eta;
    if (first) rest = std::fabs(rest);
    if (first && rest == 0) {
      eta = rho - *e.sigma * *e.sigma;
    } else {
      const R root = std::sqrt(std::fabs(a * a - 4 * b * rest));
      eta = a >= 0 ? (a + root) / (2 * rest) : 2 * b / (a - root);
    }
    if (e.w * eta > 0) eta = -(e.w / slopes);
    if (first && eta - gap > rho) eta = gap + rho;
    if (!first && eta - gap <= 0) eta = eta / 2;
    e.move(e.step_for(eta));
    e.evaluate_behind();
  }
  return !e.is_between_neighbours();
}

namespace {
// Where the search between two poles begins.
template <class R> struct first_guess {
  bool left;                 // the lower pole is nearer
  bool is_geometric = false; // the root is near a tiny pole: halving the way there would take too long
  R low = 0, high = 0;       // tau lies between them
};
} // namespace

template <class R> static first_guess<R> start_between(int64_t i, equation<R> &e) {
  const int64_t p = i + 1;
  const R below = e.d[i], above = e.d[p], zi = e.square(i), zp = e.square(p);
  const R apart = (above - below) * (below + above), half = apart / 2;
  const R middle = std::sqrt((below * below + above * above) / 2);
  e.place(i, half / (below + middle));
  R psi = 0, phi = 0;
  for (int64_t j = 0; j < i; ++j) psi = psi + e.term(j);
  for (int64_t j = e.n - 1; j > p; --j) phi = phi + e.term(j);
  const R c = (e.inverse + psi) + phi, at_middle = (c + e.term(i)) + e.term(p);

  first_guess<R> guess = {at_middle > 0};
  e.origin = guess.left ? i : p;
  if (guess.left) {
    guess.high = half / (below + middle);
    const R a = (apart * c + zi) + zp, b = apart * zi, root = std::sqrt(std::fabs(a * a - 4 * b * c));
    const R change = a > 0 ? 2 * b / (a + root) : (a - root) / (2 * c);
    R tau = change / (below + std::sqrt(below * below + change));
    const R tiny = std::sqrt(std::numeric_limits<R>::epsilon() / 2);
    guess.is_geometric = below <= tiny * above && std::fabs(R(e.z[i])) <= tiny && below > 0;
    if (guess.is_geometric) tau = std::min(10 * below, guess.high);
    e.start(tau);
  } else {
    guess.low = -(half / (above + middle));
    const R a = (apart * c - zi) - zp, b = apart * zp, root = std::sqrt(std::fabs(a * a + 4 * b * c));
    const R change = a < 0 ? 2 * b / (a - root) : -((a + root) / (2 * c));
    e.start(change / (above + std::sqrt(std::fabs(above * above + change))));
  }
  e.evaluate();
  return guess;
}

// The root between poles i and i + 1.
template <class R> static int64_t solve_between(int64_t i, equation<R> &e) {
  first_guess<R> guess = start_between(i, e);
  const bool left = guess.left;
  R &low = guess.low, &high = guess.high;
  const int64_t p = i + 1, o = e.origin;
  const R below = e.d[i], above = e.d[p], apart = (above - below) * (below + above);
  bool by_three = o != 0 && o != e.n - 1 && (left ? e.without_origin < 0 : e.without_origin > 0);
  bool switched = false; // the other way to gather the far poles, if the first makes too little progress

  const auto step_by_two = [&] {
    const R a = e.gap(p), b = e.gap(i);
    R rest;
    if (switched) {
      const R q = e.z[o] / e.gap(o);
      (left ? e.dpsi : e.dphi) += q * q;
      rest = (e.w - e.dpsi * b) - e.dphi * a;
    } else {
      const R q = left ? e.z[i] / b : e.z[p] / a;
      rest = left ? (e.w - e.slope * a) + apart * (q * q) : (e.w - e.slope * b) - apart * (q * q);
    }
    R linear = e.w * (a + b) - e.slope * (a * b);
    const R constant = e.w * (a * b);
    if (rest != 0) return small_root(linear, constant, rest);
    if (linear == 0) {
      const R slopes = e.dpsi + e.dphi;
      linear = switched ? e.dpsi * (b * b) + e.dphi * (a * a)
               : left   ? e.square(i) + a * a * slopes
                        : e.square(p) + b * b * slopes;
    }
    return constant / linear;
  };
  const auto step_by_three = [&](R &eta) {
    const R gaps[3] = {e.gap(o - 1), e.gap(o), e.gap(o + 1)}, m = gaps[0], n = gaps[2];
    R weights[3] = {e.square(o - 1), e.square(o), e.square(o + 1)};
    if (switched) {
      weights[0] = e.dpsi * (m * m);
      weights[2] = e.dphi * (n * n);
    } else {
      // The near pole on the other side of the origin keeps its own weight.
      const R q = left ? e.z[o - 1] / m : e.z[o + 1] / n, own = q * q, distant = left ? n : m;
      const R same = left ? e.dpsi : e.dphi, other = left ? e.dphi : e.dpsi;
      weights[left ? 2 : 0] = distant * distant * (own > same ? other : other + (same - own));
    }
    return step_between_three(left, gaps, weights, e.w, eta);
  };

  for (int64_t step = 2; step <= approximations; ++step) {
    if (e.is_solved()) return 0;
    if (e.w <= 0)
      low = std::max(low, e.tau);
    else
      high = std::min(high, e.tau);
    R eta = 0;
    by_three = by_three && step_by_three(eta);
    if (!by_three) eta = step_by_two();
    if (e.w * eta >= 0) eta = -(e.w / e.slope);
    eta = e.step_for(eta);
    const R there = e.tau + eta;
    // Beside a tiny pole the slope can leave the range, and no step comes of it.
    if (!(there <= high && there >= low) || std::isinf(e.slope)) {
      eta = ((e.w < 0 ? high : low) - e.tau) / 2;
      if (guess.is_geometric) {
        if (e.w < 0 && e.tau > 0) eta = std::sqrt(high * e.tau) - e.tau;
        if (e.w >= 0 && low > 0) eta = std::sqrt(low * e.tau) - e.tau;
      }
    }
    const R before = e.w;
    e.move(eta);
    e.evaluate();
    const R enough = std::fabs(before) / 10;
    if (step == 2)
      switched = (left ? -e.w : e.w) > enough;
    else if (e.w * before > 0 && std::fabs(e.w) > enough)
      switched = !switched;
  }
  return !e.is_between_neighbours();
}

template <class R> static void solve ZELK_LASD4_ARGS(R) {
  const R scale = load<R>(rho);
  equation<R> e = {*n, anywhere(d), anywhere(z), anywhere(delta), anywhere(work), anywhere(sigma), 1 / scale};
  *info = 0;
  if (*n == 1) {
    *e.sigma = std::sqrt(e.d[0] * e.d[0] + e.z[0] * scale * e.z[0]);
    e.delta[0] = e.work[0] = R(1);
  } else if (*n == 2) {
    solve_two_poles(*i == 1, e, scale);
  } else {
    *info = *i == *n ? solve_behind(e, scale) : solve_between(*i - 1, e);
  }
}

} // namespace zelk

void zelk_lapack_ps_avx2_slasd4 ZELK_LASD4_ARGS(float) { zelk::solve(n, i, d, z, delta, rho, sigma, work, info); }
void zelk_lapack_ps_avx2_dlasd4 ZELK_LASD4_ARGS(double) { zelk::solve(n, i, d, z, delta, rho, sigma, work, info); }
