// Transforms of an axis: initialised and committed on the parameters that the problem keeps for them.
#include <algorithm>

#include "pde/problem.h"

namespace zelk::pde {

template <class T> struct transforms;
template <> struct transforms<double> {
  static constexpr auto init = zelk_pdett_avx2_d_init_trig_transform;
  static constexpr auto commit = zelk_pdett_avx2_d_commit_trig_transform;
};
template <> struct transforms<float> {
  static constexpr auto init = zelk_pdett_avx2_s_init_trig_transform;
  static constexpr auto commit = zelk_pdett_avx2_s_commit_trig_transform;
};

template <class T> static bool set_up(const problem<T> &p, const transformed_axis &a) {
  T *const ends = p.at(a.spectrum); // stands for a line; the spectrum comes later
  auto make = [&](int64_t type, int64_t n, int block, int area, dfti_node **handle, int64_t no_init,
                  int64_t no_commit) {
    int64_t *const own = p.ints + block, status = 0;
    transforms<T>::init(&n, &type, own, p.at(area), &status);
    if (status) return p.refuse(no_init, status_transform);
    own[1] = p.ints[1];
    own[2] = p.ints[2];
    own[8] = p.ints[23];
    own[9] = p.ints[24];
    ends[0] = ends[n] = 0;
    transforms<T>::commit(ends, handle, own, p.at(area), &status);
    return !status || p.refuse(no_commit, status_transform);
  };
  if (!a.is_periodic())
    return make(a.lower != a.upper ? 2 : a.lower, a.n, a.block, a.area, a.handle, a.init_failed, a.commit_failed);
  const int64_t half = a.n / 2;
  if (!make(0, half, a.block, a.area, a.handle, a.first_init_failed, a.first_commit_failed)) return false;
  if (a.second_handle == a.handle) {
    int64_t status;
    zelk_pdett_avx2_free_trig_transform(a.handle, p.ints + a.block, &status);
    if (status) return p.refuse(a.first_commit_failed, status_transform);
  }
  return make(1, half, a.second_block, a.second_area, a.second_handle, a.second_init_failed, a.second_commit_failed);
}

template <class T>
bool set_up(const problem<T> &p, dfti_node **const (&cells)[2], std::span<const transformed_axis> axes) {
  // A cell's transform is released if an earlier commit made it for these very parameters: a copy of them doesn't own
  // it, and a cell that nobody filled may hold anything.
  auto mark = [&](dfti_node *const *cell) { return std::bit_cast<int64_t>(*cell) ^ std::bit_cast<int64_t>(p.ints); };
  int64_t *const kept = p.ints + kept_transforms;
  for (int i = 0; i < 2; ++i) {
    if (!cells[i]) continue;
    int64_t status;
    if (kept[i] && kept[i] == mark(cells[i])) zelk_pdett_avx2_free_trig_transform(cells[i], p.ints + 40, &status);
    *cells[i] = nullptr;
  }
  const bool done = std::all_of(axes.begin(), axes.end(), [&](const transformed_axis &a) { return set_up(p, a); });
  for (int i = 0; i < 2; ++i) kept[i] = cells[i] && *cells[i] ? mark(cells[i]) : 0;
  return done;
}

template bool set_up(const problem<float> &, dfti_node **const (&)[2], std::span<const transformed_axis>);
template bool set_up(const problem<double> &, dfti_node **const (&)[2], std::span<const transformed_axis>);

} // namespace zelk::pde
