// The names of the regular kernels, read by the compiler: a kernel's differences follow from its letters.
// include/zelk_avx2/spblas.h explains them.
#pragma once

#include "dense/layout.h"

namespace zelk {

enum class operation : char { plain = 'n', transposed = 't', conjugate_transposed = 'c', conjugated = 's' };
enum class matrix_kind : char {
  general = 'g',
  symmetric = 's',
  hermitian = 'h',
  skew = 'a',
  triangular = 't',
  diagonal = 'd'
};
enum class triangle : char { none = '_', lower = 'l', upper = 'u' };
enum class diagonal : char { none = '_', stored = 'n', unit = 'u' };

struct member {
  char type;
  int base;
  zelk::operation operation;
  matrix_kind kind;
  zelk::triangle triangle;
  zelk::diagonal diagonal;
  zelk::layout layout;

  constexpr bool is_single() const { return type == 's' || type == 'c'; }
  constexpr bool is_complex() const { return type == 'c' || type == 'z'; }
  // By its letter: a symmetric or diagonal matrix is only conjugated.
  constexpr bool is_transposed() const {
    return operation == operation::transposed || operation == operation::conjugate_transposed;
  }
  constexpr bool is_conjugated() const {
    return operation == operation::conjugated || operation == operation::conjugate_transposed;
  }
  // What the letter comes to: a matrix that equals its transpose, but for conjugation or signs, is only conjugated.
  constexpr bool transposes() const {
    return is_transposed() && (kind == matrix_kind::general || kind == matrix_kind::triangular);
  }
  constexpr bool conjugates() const {
    return is_conjugated() || (operation == operation::transposed && kind == matrix_kind::hermitian);
  }
  // One triangle stands for both.
  constexpr bool is_mirrored() const {
    return kind == matrix_kind::symmetric || kind == matrix_kind::hermitian || kind == matrix_kind::skew;
  }
  constexpr bool is_lower() const { return triangle == triangle::lower; }
  constexpr bool is_unit() const { return diagonal == diagonal::unit; }
};

// The member that a name such as "dcsr0ntlnc" stands for.
consteval member member_named(const char *name) {
  return {name[0],           name[4] - '0',     operation(name[5]), matrix_kind(name[6]),
          triangle(name[7]), diagonal(name[8]), layout(name[9])};
}

} // namespace zelk
