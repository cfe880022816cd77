/* What all headers of the library share: element types and the mark of an exported function. */
#ifndef ZELK_AVX2_TYPES_H
#define ZELK_AVX2_TYPES_H

#include <stddef.h>
#include <stdint.h>

/* Complex elements: two numbers, the real part first, as in C's complex types and std::complex: cast their pointers. */
typedef struct {
  float re, im;
} zelk_complex_float;

typedef struct {
  double re, im;
} zelk_complex_double;

#define ZELK_EXPORT __attribute__((visibility("default")))

#ifdef __cplusplus
#define ZELK_BEGIN extern "C" {
#define ZELK_END }
#else
#define ZELK_BEGIN
#define ZELK_END
#endif

#endif
