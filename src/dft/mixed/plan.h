// The plan of a node: what the backend keeps from its commit on.
#pragma once

#include "dft/mixed/mixed.h"

namespace zelk::dft {

// Makes the plan of a node whose length the backend takes, and settles its threads. On failure nothing is left.
template <class T> int32_t make_mixed_plan(dfti_node *node);
// Asks the node's arena for what the plan and a computation take, and makes nothing.
template <class T> void measure_mixed_plan(dfti_node *node);
template <class T> void free_mixed_plan(dfti_node *node, mixed_plan<T> *plan);

} // namespace zelk::dft
