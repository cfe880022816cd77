// Lengths that are products.
#include "dft/butterflies/products.h"

#include "dft/butterflies/nine.h"
#include "dft/butterflies/pass.h"

namespace zelk {

// Makes the untwiddled pass functions, both directions in double and float, for fourteen lengths
// whose two factors share no divisor.
ZELK_PRODUCT(4, 5)
ZELK_PRODUCT(3, 7)
ZELK_PRODUCT(3, 8)
ZELK_PRODUCT(4, 7)
ZELK_PRODUCT(5, 6)
ZELK_PRODUCT(5, 7)
ZELK_PRODUCT(4, 9)
ZELK_PRODUCT(5, 8)
ZELK_PRODUCT(6, 7)
ZELK_PRODUCT(5, 9)
ZELK_PRODUCT(3, 16)
ZELK_PRODUCT(7, 8)
ZELK_PRODUCT(5, 12)
ZELK_PRODUCT(7, 9)

} // namespace zelk
