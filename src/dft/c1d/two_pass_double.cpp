// Two passes in double precision.
#include "dft/c1d/two_pass.h"

template const zelk::dft::fixed_length<double> zelk::dft::fixed_lengths<double>::in_two_passes[6];
