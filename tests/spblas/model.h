// Row sums of products.
#pragma once

#include "tests/support/sums.h"
