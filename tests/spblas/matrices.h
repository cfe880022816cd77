// Sparse test matrices of the classic families.
#pragma once

#include "tests/support/sparse_rows.h"
