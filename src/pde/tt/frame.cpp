// What all types share: parameters, checks, the descriptor, and the scaling of results.
#include <cmath>

#include "pde/tt/line.h"
#include "simd/reg.h"
#include "zelk_avx2/pde.h"

namespace zelk::pde {

// Prepares and runs trigonometric transforms of six types on the caller's int_params, params and
// DFT descriptor. init writes defaults; commit checks them, fills the tables and makes the
// descriptor; forward and backward calls hand the line to the code of its type and scale what
// comes back; free releases the descriptor. int_params[6] keeps the status of the last call, and
// anything but 0 there, a warning included, makes the next commit or transform refuse until it is
// set back to 0, as init does.
template <class T> static T standard_tolerance(int64_t n) { return T(n) * (sizeof(T) == 8 ? T(1e-12) : T(1e-5)); }

// The type is stored unchecked, since commit tests it. int_params[7] asks commit for tables and a
// descriptor, int_params[9] is the number of threads, and 0 in int_params[10] asks for checked
// ends and scaled results. params[0] is the tolerance for those ends: n = 100 in double gives
// 1e-10.
template <class T> static void init(int64_t n, int64_t type, int64_t *int_params, T *params) {
  int_params[0] = n;
  int_params[1] = int_params[2] = 1;
  int_params[5] = type;
  int_params[6] = 0;
  int_params[7] = int_params[8] = int_params[9] = 1;
  int_params[10] = 0;
  params[0] = standard_tolerance<T>(n);
}

// The unnamed last parameter only selects the precision: make_descriptor passes T(0), and
// overloading does the rest.
static int32_t create(dfti_node **handle, int64_t n, double) {
  return zelk_dft_dfti_create_descriptor_d_1d(handle, DFT_DOUBLE, DFT_REAL, 1, n);
}
static int32_t create(dfti_node **handle, int64_t n, float) {
  return zelk_dft_dfti_create_descriptor_s_1d(handle, DFT_SINGLE, DFT_REAL, 1, n);
}

template <class T> static int32_t make_descriptor(dfti_node **handle, int64_t n, int64_t threads) {
  auto set = [&](int64_t parameter, int64_t value) {
    return zelk_dft_dfti_set_value_intval(handle, &parameter, &value);
  };
  int32_t status = create(handle, n, T(0));
  // The types read spectra in the packed order that line.h describes. For even n, quarter.cpp
  // takes X(0) and X(n/2) from the first two places, so another layout would give wrong results
  // without any error.
  if (!status) status = set(21, DFT_PERM);
  if (!status) status = set(10, DFT_PACKED);
  if (!status && threads >= 2) status = set(26, threads);
  return status ? status : zelk_dft_dfti_commit_descriptor_external(handle);
}

// Refusals return a negative status. Otherwise the result is 0, plus 1 for an end that should be
// zero and is not, plus 10 if a parameter had to be corrected, so 11 means both.
template <class T> static int64_t commit(const T *f, dfti_node **handle, int64_t *int_params, T *params) {
  const int64_t n = int_params[0], type = int_params[5];
  auto refuse = [&](int64_t code, int64_t status) {
    report_transform(code, int_params, params);
    return status;
  };
  if (int_params[6]) return refuse(0, tt_bad_call);
  if (n < 2) return refuse(1, tt_bad_parameter);
  if (uint64_t(type) > 5) return refuse(3, tt_bad_parameter);
  bool corrected = false, doubtful = false;
  // These types take some ends of the line to be zero: type 0 both f[0] and f[n], type 2 only
  // f[n], type 3 only f[0]. An end that is not zero gives a warning, and the commit goes on.
  if (type == 0 || type == 2 || type == 3) {
    if (params[0] < 0) {
      report_transform(300, int_params, params);
      params[0] = standard_tolerance<T>(n);
      corrected = true;
    }
    auto check = [&](int64_t at, int64_t code) {
      if (int_params[10]) return; // and f may be missing
      const T end = f[at];
      if (!(std::abs(end) > params[0])) return;
      doubtful = true;
      char text[20];
      // The longest finite value, 1.797693e+308, takes 13 characters and the terminator, so 20 are
      // enough.
      zelk_serv_sprintf_s(text, sizeof text, "%e", double(std::abs(end)));
      report_transform(code, int_params, params, text);
    };
    if (type != 2) check(0, type == 0 ? 302 : 309);
    if (type != 3) check(n, type == 0 ? 303 : 307);
  }
  // With 0 in int_params[7], the tables and the descriptor stay as they are, so they must come
  // from an earlier commit with the same n and type.
  if (int_params[7]) make_tables(n, type, params);
  // Has to precede make_descriptor, which is given this number. 0 is left alone, and like 1 it
  // sets nothing in the descriptor.
  if (int_params[9] < 0) {
    report_transform(308, int_params, params);
    int_params[9] = 1;
    corrected = true;
  }
  if (int_params[7]) {
    const int32_t failure = make_descriptor<T>(handle, n, int_params[9]);
    if (failure) return line<T>{nullptr, n, params, handle, int_params, true}.fail(failure);
  }
  return int64_t(doubtful) + (corrected ? 10 : 0);
}

template <class T> static int64_t run_type(int64_t type, const line<T> &t) {
  switch (type) {
  case 0:
    return sine(t);
  case 1:
    return cosine(t);
  case 2:
    return staggered<T, false>(t);
  case 3:
    return staggered<T, true>(t);
  case 4:
    return quarter_wave<T, false>(t);
  default:
    return quarter_wave<T, true>(t);
  }
}

// last is included. Whole registers go first and the rest one by one: nine doubles from 0 to 8
// take registers at 0 and 4, then element 8 alone.
template <class T> static void scale(T *f, int64_t first, int64_t last, T factor) {
  using V = reg<T>;
  int64_t i = first;
  for (; i + lanes<V> <= last + 1; i += lanes<V>) store(f + i, factor * load<V>(f + i));
  for (; i <= last; ++i) f[i] *= factor;
}

template <class T, bool forward>
static int64_t transform(T *f, dfti_node **handle, const int64_t *int_params, const T *params) {
  const int64_t n = int_params[0], type = int_params[5];
  const bool raw = int_params[10];
  auto refuse = [&](int64_t code, int64_t status) {
    report_transform(code, int_params, params);
    return status;
  };
  if (int_params[6]) return refuse(5, tt_bad_call);
  if (uint64_t(type) > 5) return refuse(3, tt_bad_parameter);
  if (n == 0) return forward ? refuse(6, tt_bad_call) : 0; // changed since the commit
  // Type 3 has its zero at f[0], so its n values start at f[1]. A raw line comes without that zero
  // and starts at f itself.
  const line<T> t = {type == 3 && !raw ? f + 1 : f, n, params, handle, int_params, forward};
  if (!*handle || (*handle)->length != n) return t.fail(DFT_INVALID);
  if (const int64_t status = run_type(type, t)) return status;
  const bool inner = type == 0 && !forward;
  // Types 4 and 5 have n values, the others end at f[n], and a backward sine transform leaves both
  // of its ends alone. Two unscaled passes of type 4 or 5 multiply a line by 2n, which 1 / n
  // forward and 0.5 backward undo: for n = 8 that is 0.125 times 0.5, or 1 / 16.
  if (!raw) scale(f, inner, inner || type >= 4 ? n - 1 : n, forward ? T(1) / T(n) : T(0.5));
  return 0;
}

} // namespace zelk::pde

using namespace zelk::pde;

#define DEFINE(t, T)                                                                                                   \
  void zelk_pdett_avx2_##t##_init_trig_transform ZELK_TT_INIT_ARGS(T) {                                                \
    init(*n, *type, int_params, params);                                                                               \
    *status = 0;                                                                                                       \
  }                                                                                                                    \
  void zelk_pdett_avx2_##t##_commit_trig_transform ZELK_TT_ARGS(T) {                                                   \
    *status = int_params[6] = commit(f, handle, int_params, params);                                                   \
  }                                                                                                                    \
  void zelk_pdett_avx2_##t##_forward_trig_transform ZELK_TT_ARGS(T) {                                                  \
    *status = int_params[6] = transform<T, true>(f, handle, int_params, params);                                       \
  }                                                                                                                    \
  void zelk_pdett_avx2_##t##_backward_trig_transform ZELK_TT_ARGS(T) {                                                 \
    *status = int_params[6] = transform<T, false>(f, handle, int_params, params);                                      \
  }                                                                                                                    \
  void zelk_pdett_avx2__##t##_init_trig_transform ZELK_TT_INIT_ARGS(T) {                                               \
    zelk_pdett_avx2_##t##_init_trig_transform(n, type, int_params, params, status);                                    \
  }                                                                                                                    \
  void zelk_pdett_avx2__##t##_commit_trig_transform ZELK_TT_ARGS(T) {                                                  \
    zelk_pdett_avx2_##t##_commit_trig_transform(f, handle, int_params, params, status);                                \
  }                                                                                                                    \
  void zelk_pdett_avx2__##t##_forward_trig_transform ZELK_TT_ARGS(T) {                                                 \
    zelk_pdett_avx2_##t##_forward_trig_transform(f, handle, int_params, params, status);                               \
  }                                                                                                                    \
  void zelk_pdett_avx2__##t##_backward_trig_transform ZELK_TT_ARGS(T) {                                                \
    zelk_pdett_avx2_##t##_backward_trig_transform(f, handle, int_params, params, status);                              \
  }
DEFINE(d, double)
DEFINE(s, float)

void zelk_pdett_avx2_free_trig_transform(dfti_node **handle, int64_t *int_params, int64_t *status) {
  // Keeps the status nonzero while the descriptor is being freed; the outcome replaces it below.
  int_params[6] = -99999;
  const int32_t failure = zelk_dft_dfti_free_descriptor_external(handle);
  // A free is given no params, but line needs a pointer to pass on with the message. double serves
  // both precisions here, as fail does not touch the line's data.
  const double no_tolerance = 0;
  *status = failure ? line<double>{nullptr, 0, &no_tolerance, handle, int_params, true}.fail(failure) : 0;
  int_params[6] = *status;
}
void zelk_pdett_avx2__free_trig_transform(dfti_node **handle, int64_t *int_params, int64_t *status) {
  zelk_pdett_avx2_free_trig_transform(handle, int_params, status);
}
