// How products of single complex blocks of size 2 and 3 are rounded, element by element, as formulas to read.
//
// Element (1, 0) of a block is r10 + i10·i, those of x are u0 + v0·i ..., and those of y p0 + q0·i ... f(a, b, c) is
// a·b + c rounded once. What is conjugated is computed in double; s(...) and sf(...) are single precision there.
#pragma once

#include <array>
#include <bit>
#include <cmath>

#include "simd/element.h"

namespace zelk::test {

// The block row by row, real part before imaginary, then x, then y: 18 + 6 + 6 = 30 numbers.
// Whoever fills them by position depends on this order.
template <class R> struct block_numbers {
  R r00, i00, r01, i01, r02, i02, r10, i10, r11, i11, r12, i12, r20, i20, r21, i21, r22, i22;
  R u0, v0, u1, v1, u2, v2, p0, q0, p1, q1, p2, q2;
};

// The new elements of y. A block of size 2 leaves the third alone.
struct fresh_elements {
  std::array<zelk_complex_float, 3> y;
  // Takes double so that formulas in double are rounded to single here, as their last step.
  // Results that are single already pass unchanged, since widening is exact.
  fresh_elements(double re0, double im0, double re1, double im1, double re2 = 0, double im2 = 0)
      : y{{{float(re0), float(im0)}, {float(re1), float(im1)}, {float(re2), float(im2)}}} {}
};

// All three arguments must have one type, or R can't be deduced. That is why single results are
// cast back to double before they go in below.
template <class R> R f(R a, R b, R c) { return std::fma(a, b, c); }
inline float s(double x) { return float(x); }
// The arguments are narrowed before the fused step. A product such as -(i10 * v0) is thus rounded
// to single first, and the sum with a·b is rounded once more.
inline float sf(double a, double b, double c) { return std::fma(float(a), float(b), float(c)); }

// y + B·x for whole blocks.
struct plain_formulas : block_numbers<float> {
  // The two rows are not alike. The imaginary part of row 0 fuses u1·i01 and rounds v1·r01 by
  // itself; row 1 fuses v1·r11 and rounds u1·i11 by itself. A build that contracts a·b + c on its
  // own would change these results.
  fresh_elements two() const {
    return {(f(u1, r01, u0 * r00) + p0) - f(v1, i01, v0 * i00), (f(u1, i01, v0 * r00 + u0 * i00) + v1 * r01) + q0,
            (f(r11, u1, r10 * u0) + p1) - f(i11, v1, i10 * v0), (f(r11, v1, u0 * i10 + r10 * v0) + u1 * i11) + q1};
  }
  // Rows 0 and 1 add the old y to finished products. Row 2 starts from p2 and q2 inside the
  // innermost fused step, so its old y takes part in each rounding that follows.
  fresh_elements three() const {
    return {(f(r02, u2, f(r01, u1, r00 * u0)) + p0) - f(i02, v2, f(i01, v1, i00 * v0)),
            q0 + (f(i02, u2, f(r01, v1, f(r00, v0, i00 * u0) + i01 * u1)) + r02 * v2),
            (f(r12, u2, f(r11, u1, r10 * u0)) + p1) - f(i12, v2, f(i11, v1, i10 * v0)),
            q1 + (f(r12, v2, f(i11, u1, f(i10, u0, r10 * v0) + r11 * v1)) + i12 * u2),
            f(r22, u2, f(r21, u1, f(r20, u0, p2))) - f(i22, v2, f(i21, v1, i20 * v0)),
            f(i22, u2, f(r22, v2, f(i21, u1, f(r21, v1, f(i20, u0, f(r20, v0, q2))))))};
  }
  // Where a row's sums go on through its blocks.
  fresh_elements two_on_and_on() const {
    // The real parts are those of two(). The imaginary parts become one chain of four fused steps
    // that starts from the old y.
    return {(f(r01, u1, r00 * u0) + p0) - f(i01, v1, i00 * v0), f(r01, v1, f(r00, v0, f(i00, u0, f(i01, u1, q0)))),
            (f(r11, u1, r10 * u0) + p1) - f(i11, v1, i10 * v0), f(r11, v1, f(r10, v0, f(i10, u0, f(i11, u1, q1))))};
  }
  fresh_elements three_on_and_on() const {
    // Real parts and the whole third row come from three(). Of the two imaginary parts that
    // differ, row 0 adds q0 at the end, while row 1 starts from q1.
    const auto y = three().y;
    return {y[0].re, f(r02, v2, f(r01, v1, f(r00, v0, f(i00, u0, f(i01, u1, i02 * u2))))) + q0,
            y[1].re, f(r12, v2, f(r11, v1, f(r10, v0, f(i10, u0, f(i11, u1, f(i12, u2, q1)))))),
            y[2].re, y[2].im};
  }
  // A lower triangle with ones: element after element, column by column.
  fresh_elements lower_with_ones() const {
    // t and w are the third row after column 0, which column 1 then goes on from. The diagonal and
    // the upper triangle are never read; each row adds its own x plainly, after the columns before
    // it.
    const float t = f(-i20, v0, f(u0, r20, p2)), w = f(i20, u0, f(r20, v0, q2));
    return {p0 + u0,
            q0 + v0,
            f(-i10, v0, f(u0, r10, p1)) + u1,
            f(i10, u0, f(r10, v0, q1)) + v1,
            f(-i21, v1, f(u1, r21, t)) + u2,
            f(i21, u1, f(r21, v1, w)) + v2};
  }
};

// y + conj(B)·x.
struct conjugated_formulas : block_numbers<double> {
  // conj(r + i·i)·(u + v·i) is (r·u + i·v) + (r·v - i·u)·i, so real parts only add and imaginary
  // parts subtract. For 2 + 3i and 5 + 7i that is 31 - 1i.
  fresh_elements two() const {
    return {f(v1, i01, f(u1, r01, f(v0, i00, f(u0, r00, p0)))), f(v1, r01, f(v0, r00, q0)) - f(u1, i01, i00 * u0),
            (f(u1, r11, f(v0, i10, r10 * u0)) + v1 * i11) + p1, (f(v0, r10, v1 * r11) - f(u1, i11, i10 * u0)) + q1};
  }
  // Unlike two(), both rows follow one pattern: the real part starts from p with the imaginary
  // products, last column first, and then takes the real ones.
  fresh_elements two_by_rows() const {
    return {f(u1, r01, f(u0, r00, f(v0, i00, f(v1, i01, p0)))), (f(v1, r01, v0 * r00) + q0) - f(u1, i01, u0 * i00),
            f(u1, r11, f(u0, r10, f(v0, i10, f(v1, i11, p1)))), (f(v1, r11, v0 * r10) + q1) - f(u1, i11, u0 * i10)};
  }
  // Only the real parts differ from two_by_rows(): the products with r and those with i are summed
  // apart, and p is added to their total.
  fresh_elements two_by_columns() const {
    const auto y = two_by_rows().y;
    return {p0 + ((u0 * r00 + u1 * r01) + (v0 * i00 + v1 * i01)), y[0].im,
            p1 + ((u0 * r10 + u1 * r11) + (v0 * i10 + v1 * i11)), y[1].im};
  }
  // If the fields hold single-precision values, their products are exact in double: 24 + 24 bits
  // fit into 53. Fusing then changes nothing, and the order of the additions alone decides the
  // bits. Row 0 starts from p0, while rows 1 and 2 add theirs at the end.
  fresh_elements three() const {
    return {p0 + r00 * u0 + i00 * v0 + r01 * u1 + i01 * v1 + r02 * u2 + i02 * v2,
            (((r00 * v0 + r01 * v1) + r02 * v2) + q0) - ((i00 * u0 + i01 * u1) + i02 * u2),
            r10 * u0 + i10 * v0 + r11 * u1 + i11 * v1 + r12 * u2 + i12 * v2 + p1,
            (((r10 * v0 + r11 * v1) + r12 * v2) + q1) - ((i10 * u0 + i11 * u1) + i12 * u2),
            r20 * u0 + i20 * v0 + r21 * u1 + i21 * v1 + r22 * u2 + i22 * v2 + p2,
            (((q2 + r20 * v0) + r21 * v1) + r22 * v2) - ((i20 * u0 + i21 * u1) + i22 * u2)};
  }
};

// y + H·x for diagonal blocks of which one triangle counts. What is mirrored is conjugated.
struct hermitian_formulas : block_numbers<double> {
  // An element more: conj(r + i·i)·(u + v·i), or the element itself.
  static float re(double p, double r, double i, double u, double v) { return s(p + (u * r + v * i)); }
  static float im(double q, double r, double i, double u, double v) { return s(q + (v * r - u * i)); }
  // The same element without conjugation, and mostly in single: i·v is rounded, then the fused
  // sum, then the sum with p. For 2 + 3i and 5 + 7i it adds -11, and plain_im adds 29.
  static float plain_re(double p, double r, double i, double u, double v) { return s(p + sf(u, r, -(i * v))); }
  static float plain_im(double q, double r, double i, double u, double v) { return s(q + sf(u, i, r * v)); }

  // Element (1, 0) serves twice: conjugated with x1 for row 0, in double, and as it is with x0 for
  // row 1, in single. Of the diagonal only the real parts are read.
  fresh_elements lower_two() const {
    return {(f(u1, r10, double(s(u0 * r00))) + v1 * i10) + p0, (v1 * r10 + f(-i10, u1, double(s(v0 * r00)))) + q0,
            sf(u1, r11, sf(r10, u0, -(i10 * v0))) + p1, sf(v1, r11, sf(i10, u0, r10 * v0)) + q1};
  }
  // Both rows add their own x to the old y and round before the off-diagonal element comes.
  fresh_elements lower_two_with_ones() const {
    return {re(s(p0 + u0), r10, i10, u1, v1), im(s(q0 + v0), r10, i10, u1, v1), plain_re(s(p1 + u1), r10, i10, u0, v0),
            plain_im(s(q1 + v1), r10, i10, u0, v0)};
  }
  fresh_elements upper_two() const {
    return {sf(-i01, v1, sf(u1, r01, sf(r00, u0, p0))), sf(v1, r01, sf(u1, i01, sf(r00, v0, q0))),
            f(u0, r01, v0 * i01) + (s(r11 * u1) + p1), f(v0, r01, -(u0 * i01)) + (s(r11 * v1) + q1)};
  }
  // Here the place of the ones depends on the row: row 0 takes its own x first, row 1 after the
  // mirrored element.
  fresh_elements upper_two_with_ones() const {
    return {sf(u1, r01, s(p0 + u0)) - s(v1 * i01), sf(v1, r01, u1 * i01) + s(q0 + v0), re(p1, r01, i01, u0, v0) + u1,
            im(q1, r01, i01, u0, v0) + v1};
  }
  fresh_elements lower_three() const {
    // p and q are row 1 up to its diagonal, t and w are row 2 before its diagonal, all without the
    // old y, which comes last.
    const float p = sf(u1, r11, sf(r10, u0, -(i10 * v0))), q = sf(v1, r11, sf(i10, u0, r10 * v0));
    const float t = s(sf(r21, u1, r20 * u0) - double(sf(i21, v1, v0 * i20)));
    const float w = s(sf(r21, v1, sf(u0, i20, v0 * r20)) + double(s(i21 * u1)));
    return {f(v2, i20, f(u2, r20, f(v1, i10, f(u1, r10, double(s(u0 * r00)))))) + p0,
            f(v2, r20, f(v1, r10, double(s(v0 * r00)))) + (q0 - f(u2, i20, u1 * i10)),
            (f(u2, r21, double(p)) + v2 * i21) + p1,
            (f(v2, r21, double(q)) - u2 * i21) + q1,
            sf(u2, r22, t) + p2,
            sf(v2, r22, w) + q2};
  }
  // Each row goes through the columns in order: plain elements left of the diagonal, then its own
  // x, then mirrored elements from below. Every step is rounded to single before the next.
  fresh_elements lower_three_with_ones() const {
    return {re(re(s(p0 + u0), r10, i10, u1, v1), r20, i20, u2, v2),
            im(im(s(q0 + v0), r10, i10, u1, v1), r20, i20, u2, v2),
            re(s(plain_re(p1, r10, i10, u0, v0) + u1), r21, i21, u2, v2),
            im(s(plain_im(q1, r10, i10, u0, v0) + v1), r21, i21, u2, v2),
            plain_re(plain_re(p2, r20, i20, u0, v0), r21, i21, u1, v1) + u2,
            plain_im(plain_im(q2, r20, i20, u0, v0), r21, i21, u1, v1) + v2};
  }
  fresh_elements upper_three() const {
    // t and w are element (1, 2) times x2, for row 1. They are added to the old y before they meet
    // the rest of the row.
    const double t = sf(r12, u2, -(i12 * v2)), w = sf(u2, i12, r12 * v2);
    return {sf(u2, r02, sf(u1, r01, sf(r00, u0, p0))) - double(sf(v2, i02, v1 * i01)),
            sf(v2, r02, sf(u2, i02, sf(r01, v1, sf(u1, i01, sf(r00, v0, q0))))),
            ((r01 * u0 + v0 * i01) + s(u1 * r11)) + (t + p1),
            ((r01 * v0 - u0 * i01) + s(v1 * r11)) + (q1 + w),
            ((r12 * u1 + (u0 * r02 + v0 * i02)) + v1 * i12) + (p2 + s(r22 * u2)),
            ((r12 * v1 + r02 * v0) - f(u1, i12, u0 * i02)) + (q2 + s(r22 * v2))};
  }
  fresh_elements upper_three_with_ones() const {
    // One product, real and imaginary part, with each operation rounded to single and nothing
    // fused. Row 0 adds two such products to each other before they reach p0 + u0.
    const auto t = [](double r, double i, double u, double v) { return s(s(u * r) - s(v * i)); };
    const auto w = [](double r, double i, double u, double v) { return s(s(i * u) + s(r * v)); };
    const float q = s(s(f(v0, i01, f(u0, r01, p1))) + u1), z = s(im(q1, r01, i01, u0, v0) + v1);
    return {s(p0 + u0) + double(s(t(r01, i01, u1, v1) + t(r02, i02, u2, v2))),
            s(q0 + v0) + double(s(w(r01, i01, u1, v1) + w(r02, i02, u2, v2))),
            s(q + s(r12 * u2)) - s(i12 * v2),
            s(z + s(i12 * u2)) + s(r12 * v2),
            re(s(f(v0, i02, f(u0, r02, p2))), r12, i12, u1, v1) + u2,
            im(im(q2, r02, i02, u0, v0), r12, i12, u1, v1) + v2};
  }
};

// y + Tᴴ·x for triangles with ones, and y + conj(S)·x for symmetric matrices.
struct triangle_formulas : hermitian_formulas {
  // This hides the function of the base, and nothing here is virtual, so the static type of the
  // object picks the formula. The transposed lower triangle is an upper one: row 1 gets nothing
  // but its own x.
  fresh_elements lower_two() const {
    return {re(s(p0 + u0), r10, i10, u1, v1), im(s(q0 + v0), r10, i10, u1, v1), p1 + u1, q1 + v1};
  }
  // Row 0 sums its two products from zero and then adds them to p0 + u0. symmetric_three() adds
  // them one after the other, which may round differently.
  fresh_elements lower_three() const {
    return {s(p0 + u0) + double(s(re(0, r10, i10, u1, v1) + re(0, r20, i20, u2, v2))),
            s(q0 + v0) + double(s(im(0, r10, i10, u1, v1) + im(0, r20, i20, u2, v2))),
            re(s(p1 + u1), r21, i21, u2, v2),
            im(s(q1 + v1), r21, i21, u2, v2),
            p2 + u2,
            q2 + v2};
  }
  // In conj(S) the element is conjugated on both sides of the diagonal, unlike in a Hermitian
  // matrix. Row 0 is therefore that of lower_two(), and row 1 adds conj(a10)·x0 before its own x.
  fresh_elements symmetric_two() const {
    const auto y = lower_two().y;
    return {y[0].re, y[0].im, re(p1, r10, i10, u0, v0) + u1, im(q1, r10, i10, u0, v0) + v1};
  }
  // Real parts with f(f()) add u·r to the old y and then v·i, while re() adds the two products to
  // each other first. The forms are not interchangeable.
  fresh_elements symmetric_three() const {
    return {re(re(s(p0 + u0), r10, i10, u1, v1), r20, i20, u2, v2),
            im(im(s(q0 + v0), r10, i10, u1, v1), r20, i20, u2, v2),
            re(s(s(f(v0, i10, f(u0, r10, p1))) + u1), r21, i21, u2, v2),
            im(s(im(q1, r10, i10, u0, v0) + v1), r21, i21, u2, v2),
            re(s(f(v0, i20, f(u0, r20, p2))), r21, i21, u1, v1) + u2,
            im(im(q2, r20, i20, u0, v0), r21, i21, u1, v1) + v2};
  }
  fresh_elements upper_two() const {
    return {p0 + u0, q0 + v0, re(p1, r01, i01, u0, v0) + u1, im(q1, r01, i01, u0, v0) + v1};
  }
  // The transposed upper triangle is a lower one, so row 0 has only its own x, and the other rows
  // add theirs last.
  fresh_elements upper_three() const {
    return {p0 + u0,
            q0 + v0,
            s(f(v0, i01, f(u0, r01, p1))) + u1,
            im(q1, r01, i01, u0, v0) + v1,
            re(s(f(v0, i02, f(u0, r02, p2))), r12, i12, u1, v1) + u2,
            im(im(q2, r02, i02, u0, v0), r12, i12, u1, v1) + v2};
  }
};

} // namespace zelk::test
