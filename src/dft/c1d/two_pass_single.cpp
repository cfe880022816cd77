// Two passes in single precision.
#include "dft/c1d/two_pass.h"

template const zelk::dft::fixed_length<float> zelk::dft::fixed_lengths<float>::in_two_passes[6];
