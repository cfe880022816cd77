// What all operations on a task read and write of its state.
#pragma once

#include "zelk_avx2/conv.h"

namespace zelk {

inline constexpr int most_dimensions = 7;

inline int32_t conv_task_get_status(const conv_task *task) { return task->status; }
// Returns the previous one.
inline int32_t conv_task_set_status(conv_task *task, int32_t status) {
  const int32_t previous = task->status;
  task->status = status;
  return previous;
}
inline int32_t conv_task_commit(conv_task *task) {
  if (task->status == CONV_OK) task->committed = 1;
  return task->status;
}

} // namespace zelk
