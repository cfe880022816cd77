/*
 * Lists the kernels by length: 63 forward ones from [0], a null at [63], and 63 backward ones from
 * [64].
 */
#include "dft/codelets/codelets.h"

namespace zelk {

#define FORWARD(n) dft_z_codelet_forward<n>,
#define BACKWARD(n) dft_z_codelet_backward<n>,

dfti_kernel *const dft_z_codelet_table[127] = {ZELK_CODELETS_TO_50(FORWARD) ZELK_CODELETS_FROM_51(FORWARD) nullptr,
                                               ZELK_CODELETS_TO_50(BACKWARD) ZELK_CODELETS_FROM_51(BACKWARD)};

} // namespace zelk
