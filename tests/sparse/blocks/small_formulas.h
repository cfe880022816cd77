// How products of real blocks of size 2 and 3 are rounded, as formulas to read and to run.
//
// The first line counts whose pattern matches a case's name: index width (4 or 8 bytes), element (s or d), operation
// (N, T, C), matrix (General, Symmetric, Hermitian, Triangular, Block-triangular), fill (Lower, Upper, Full), diagonal
// (Non-unit, Unit), layout (Rows, Columns) and block size.
//
// A formula gives an element from its old value y and the products of the block with x. b holds the block, a the
// symmetric block that its stored triangle stands for. f(a,b,c) is a·b + c rounded once, D(...) is computed in double
// and rounded to single, and s(...) inside is single again.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <regex>
#include <string>
#include <utility>
#include <vector>

namespace zelk::test {

struct formula_line {
  std::regex names;
  std::vector<const char *> elements;
  formula_line(const char *names, std::vector<const char *> elements) : names(names), elements(std::move(elements)) {}
};

// The diagonal block of a matrix that counts by elements.
inline const formula_line diagonal_formulas[] = {
    // one triangle, in double: all of it, or the products on one side of the diagonal
    {".sCS.N.2", {"D(f(a01,x1,f(a00,x0,y0)))", "D(f(a11,x1,f(a01,x0,y1)))"}},
    {".sCS.N.3",
     {"D(f(a02,x2,f(a01,x1,f(a00,x0,y0))))", "D(f(a12,x2,f(a11,x1,f(a01,x0,y1))))",
      "D(f(a22,x2,f(a12,x1,f(a02,x0,y2))))"}},
    {".sCS.U.2", {"D(f(a01,x1,s(y0+x0)))", "D(f(a01,x0,y1))+x1"}},
    {".sCS.U.3",
     {"D(f(a02,x2,D(f(a01,x1,s(y0+x0)))))", "D(f(a12,x2,s(D(f(a01,x0,y1))+x1)))", "D(f(a12,x1,D(f(a02,x0,y2))))+x2"}},
    {".s(THL|[NC]HU)N.2", {"f(x1,a01,f(x0,a00,y0))", "D(f(a01,x0,s(x1*a11))+y1)"}},
    {".s(THL|[NC]HU)N.3",
     {"f(x2,a02,f(a01,x1,f(x0,a00,y0)))", "D(f(a01,x0,s(x1*a11))+(s(a12*x2)+y1))",
      "D(f(a12,x1,x0*a02)+(s(a22*x2)+y2))"}},
    {".s(THL|[NC]HU)U.2", {"f(a01,x1,y0+x0)", "x1+D(f(a01,x0,y1))"}},
    {".s(THL|[NC]HU)U.3",
     {"(y0+x0)+(x1*a01+x2*a02)", "(D(f(x0,a01,y1))+x1)+a12*x2", "D(f(x1,a12,D(f(x0,a02,y2))))+x2"}},
    {".s.H.N.2", {"D(f(a01,x1,s(x0*a00))+y0)", "f(x1,a11,f(a01,x0,y1))"}},
    {".s.H.N.3",
     {"D(f(a02,x2,f(a01,x1,s(x0*a00)))+y0)", "D(f(a12,x2,s(f(x1,a11,a01*x0)))+y1)",
      "f(x2,a22,f(a12,x1,f(a02,x0,y2)))"}},
    {".s.H.U.2", {"D(f(a01,x1,s(y0+x0)))", "f(a01,x0,y1)+x1"}},
    {".s.H.U.3",
     {"D(f(a02,x2,D(f(a01,x1,s(x0+y0)))))", "D(f(a12,x2,s(f(x0,a01,y1)+x1)))", "f(a12,x1,f(a02,x0,y2))+x2"}},
    // one triangle
    {"...[SH](LNC|UNR)2", {"f(x0,a00,f(x1,a01,y0))", "f(x1,a11,f(x0,a01,y1))"}},
    {"...[SH].N.2", {"f(x1,a01,f(x0,a00,y0))", "f(x1,a11,f(x0,a01,y1))"}},
    {"...[SH](LNC|UNR)3",
     {"f(x2,a02,f(x0,a00,f(x1,a01,y0)))", "f(x2,a12,f(x1,a11,f(x0,a01,y1)))", "f(x2,a22,f(x1,a12,f(x0,a02,y2)))"}},
    {"...[SH].N.3",
     {"f(x2,a02,f(x1,a01,f(x0,a00,y0)))", "f(x2,a12,f(x1,a11,f(x0,a01,y1)))", "f(x2,a22,f(x1,a12,f(x0,a02,y2)))"}},
    {"...[SH].U.2", {"f(x1,a01,y0+x0)", "f(x0,a01,y1)+x1"}},
    {".s.S.U.3", {"(y0+x0)+f(x1,a01,x2*a02)", "(f(a01,x0,y1)+x1)+x2*a12", "f(a12,x1,f(a02,x0,y2))+x2"}},
    {"...[SH](LUR|UUC)3", {"y0+(x0+f(x1,a01,x2*a02))", "f(x0,a01,y1)+(x1+x2*a12)", "f(a12,x1,f(a02,x0,y2))+x2"}},
    {"...[SH].U.3", {"(y0+x0)+(x1*a01+x2*a02)", "(f(x0,a01,y1)+x1)+x2*a12", "f(a12,x1,f(a02,x0,y2))+x2"}},
    // triangular, in double
    {".sCTLN.2", {"D(f(x1,b10,f(x0,b00,y0)))", "D(x1*b11+y1)"}},
    {".sCTLN.3", {"D(f(x2,b20,f(x1,b10,x0*b00))+y0)", "D(f(x1,b11,x2*b21)+y1)", "D(x2*b22+y2)"}},
    {".sCTUN.2", {"D(f(x0,b00,y0))", "D(f(x1,b11,x0*b01)+y1)"}},
    {".sCTUN.3", {"D(x0*b00+y0)", "D(f(x1,b11,x0*b01)+y1)", "D(f(x2,b22,f(x1,b12,x0*b02))+y2)"}},
    {".sCTLU.2", {"D(f(x1,b10,s(y0+x0)))", "y1+x1"}},
    {".sCTLUR3", {"D(f(x2,b20,D(f(x1,b10,s(y0+x0)))))", "D(f(x2,b21,s(y1+x1)))", "y2+x2"}},
    {".sCTLUC3", {"(y0+x0)+(x1*b10+x2*b20)", "D(f(x2,b21,s(y1+x1)))", "y2+x2"}},
    {".sCTUU..", {"y0+x0", "D(f(x0,b01,y1))+x1", "D(f(x1,b12,D(f(x0,b02,y2))))+x2"}},
    // triangular, transposed
    {"..[TC]TLN.2", {"y0+f(x1,b10,x0*b00)", "y1+x1*b11"}},
    {"..[TC]TLN.3", {"y0+f(x2,b20,f(x1,b10,x0*b00))", "y1+f(x1,b11,x2*b21)", "f(x2,b22,y2)"}},
    {"..[TC]TLU.2", {"f(x1,b10,y0+x0)", "x1+y1"}},
    {"8.[TC]TLUR3", {"f(x2,b20,(y0+x0)+x1*b10)", "f(x2,b21,y1+x1)", "x2+y2"}},
    {"..[TC]TLU.3", {"f(x2,b20,f(x1,b10,y0+x0))", "f(x2,b21,y1+x1)", "x2+y2"}},
    {"..[TC]TUN.2", {"f(x0,b00,y0)", "f(x1,b11,x0*b01)+y1"}},
    {"..[TC]TUNR3", {"y0+x0*b00", "y1+f(x1,b11,x0*b01)", "f(x2,b22,f(x1,b12,x0*b02))+y2"}},
    {"..[TC]TUNC3", {"y0+x0*b00", "y1+f(x1,b11,x0*b01)", "(f(x0,b02,x1*b12)+x2*b22)+y2"}},
    {"..[TC]TUU..", {"x0+y0", "f(x0,b01,y1)+x1", "f(x1,b12,f(x0,b02,y2))+x2"}},
    // triangular, as it is
    {"..NTLN.2", {"y0+b00*x0", "f(b11,x1,f(b10,x0,y1))"}},
    {"..NTUN.2", {"y0+f(b01,x1,b00*x0)", "f(b11,x1,y1)"}},
    {".dNTLNR3", {"y0+b00*x0", "y1+f(b11,x1,b10*x0)", "(y2+b22*x2)+f(b20,x0,b21*x1)"}},
    {"..NTLN.3", {"y0+b00*x0", "y1+f(b11,x1,b10*x0)", "f(b22,x2,f(b21,x1,f(b20,x0,y2)))"}},
    {"..NTUNR3", {"y0+f(b02,x2,f(b01,x1,b00*x0))", "f(b12,x2,f(b11,x1,y1))", "f(b22,x2,y2)"}},
    {"..NTUNC3", {"y0+f(b02,x2,f(b01,x1,b00*x0))", "y1+f(b12,x2,b11*x1)", "y2+b22*x2"}},
    {"..NTLU..", {"y0+x0", "f(b10,x0,y1)+x1", "f(b21,x1,f(b20,x0,y2))+x2"}},
    {"..NTUU.2", {"f(b01,x1,y0+x0)", "y1+x1"}},
    {"8.NTUUC3", {"f(b02,x2,(y0+x0)+b01*x1)", "f(b12,x2,y1+x1)", "y2+x2"}},
    {"..NTUU.3", {"f(b02,x2,f(b01,x1,y0+x0))", "f(b12,x2,y1+x1)", "y2+x2"}},
};

// Other blocks, into the elements of their own rows.
inline const formula_line own_formulas[] = {
    {".sTH...2", {"D(f(x1,b01,f(x0,b00,y0)))", "D(f(x1,b11,f(x0,b10,y1)))"}},
    {".sCS...2", {"D(f(b00,x0,f(b01,x1,y0)))", "D(f(b11,x1,f(b10,x0,y1)))"}},
    {".s(TH|CS)...3",
     {"D(f(b02,x2,f(b01,x1,f(b00,x0,y0))))", "D(f(b12,x2,f(b11,x1,f(b10,x0,y1))))",
      "D(f(b22,x2,f(b21,x1,f(b20,x0,y2))))"}},
    {"8(d.[SH]|s[NT]S)[LU]UC2", {"y0+f(b00,x0,b01*x1)", "y1+f(b11,x1,b10*x0)"}},
    {"..NT.N.2", {"y0+f(b01,x1,b00*x0)", "f(b11,x1,f(b10,x0,y1))"}},
    {".dNTLNR3", {"y0+f(b02,x2,f(b01,x1,b00*x0))", "y1+f(b12,x2,f(b11,x1,b10*x0))", "(y2+b22*x2)+f(b20,x0,b21*x1)"}},
    {"..NTLN.3",
     {"y0+f(b02,x2,f(b01,x1,b00*x0))", "y1+f(b12,x2,f(b11,x1,b10*x0))", "f(b22,x2,f(b21,x1,f(b20,x0,y2)))"}},
    {"..NTUNR3",
     {"y0+f(b02,x2,f(b01,x1,b00*x0))", "f(b12,x2,f(b11,x1,f(b10,x0,y1)))", "f(b22,x2,f(b20,x0,f(b21,x1,y2)))"}},
    {"..NTUNC3",
     {"y0+f(b02,x2,f(b01,x1,b00*x0))", "f(b12,x2,f(b11,x1,f(b10,x0,y1)))", "f(b22,x2,f(b21,x1,f(b20,x0,y2)))"}},
    {"8..([SH]FU|B..)R3",
     {"f(b02,x2,f(b01,x1,f(b00,x0,y0)))", "f(b12,x2,f(b11,x1,f(b10,x0,y1)))", "f(b22,x2,f(b20,x0,f(b21,x1,y2)))"}},
    {"...[GSHB]..R2", {"f(b00,x0,f(b01,x1,y0))", "f(b11,x1,f(b10,x0,y1))"}},
    {"...[GSHB]..R3",
     {"f(b02,x2,f(b00,x0,f(b01,x1,y0)))", "f(b12,x2,f(b11,x1,f(b10,x0,y1)))", "f(b22,x2,f(b21,x1,f(b20,x0,y2)))"}},
    {".......2", {"f(b01,x1,f(b00,x0,y0))", "f(b11,x1,f(b10,x0,y1))"}},
    {".......3",
     {"f(b02,x2,f(b01,x1,f(b00,x0,y0)))", "f(b12,x2,f(b11,x1,f(b10,x0,y1)))", "f(b22,x2,f(b21,x1,f(b20,x0,y2)))"}},
};

// The same for general matrices, but for the last of an odd number of blocks of size 2 with 32-bit indices.
inline const formula_line general_formulas[] = {
    {"......R2", {"(y0+b01*x1)+b00*x0", "(y1+b10*x0)+b11*x1"}},
    {"......C2", {"(y0+b00*x0)+b01*x1", "(y1+b10*x0)+b11*x1"}},
    {"......R3", {"((y0+b01*x1)+b00*x0)+b02*x2", "((y1+b10*x0)+b11*x1)+b12*x2", "((y2+b20*x0)+b21*x1)+b22*x2"}},
    {"......C3", {"((y0+b00*x0)+b01*x1)+b02*x2", "((y1+b10*x0)+b11*x1)+b12*x2", "((y2+b20*x0)+b21*x1)+b22*x2"}},
};

// Blocks of size 2 that are summed side by side, and diagonal blocks among them.
inline const formula_line lane_formulas[] = {
    {"...T....", {"f(b01,x1,f(b00,x0,y0))", "f(b11,x1,f(b10,x0,y1))"}},
    {"8..(B..|[SH]FU)..", {"y0+f(b01,x1,b00*x0)", "y1+f(b11,x1,b10*x0)"}},
    {"........", {"(y0+b00*x0)+b01*x1", "(y1+b10*x0)+b11*x1"}},
};
inline const formula_line diagonal_lane_formulas[] = {
    {"...TL...", {"f(b00,x0,y0)", "f(b11,x1,f(b10,x0,y1))"}},
    {"...TU...", {"f(b01,x1,f(b00,x0,y0))", "f(b11,x1,y1)"}},
};

// Other blocks, into the elements of their columns.
inline const formula_line spread_formulas[] = {
    // in double
    {".sC(G..|SFN)R2", {"D(f(b00,x0,b10*x1)+y0)", "D(f(b11,x1,b01*x0)+y1)"}},
    {".sC(G..|SFN)C2", {"D(f(x0,b00,f(x1,b10,y0)))", "D(f(x1,b11,f(x0,b01,y1)))"}},
    {".sCT.N.2", {"D(f(x1,b10,f(x0,b00,y0)))", "D(f(x1,b11,x0*b01)+y1)"}},
    {".s(C.|[NC]H)...2", {"D(f(x1,b10,f(x0,b00,y0)))", "D(f(x1,b11,f(x0,b01,y1)))"}},
    {".sCTLNC3",
     {"D(f(x2,b20,f(x1,b10,f(x0,b00,y0))))", "D(f(x2,b21,f(x1,b11,f(x0,b01,y1))))", "D((f(x0,b02,x1*b12)+x2*b22)+y2)"}},
    {".sCT.N.3",
     {"D(f(x2,b20,f(x1,b10,f(x0,b00,y0))))", "D(f(x2,b21,f(x1,b11,f(x0,b01,y1))))",
      "D(f(x2,b22,f(x1,b12,x0*b02))+y2)"}},
    {".sCT.U.3",
     {"D(f(x2,b20,f(x1,b10,f(x0,b00,y0))))", "D(f(x2,b21,f(x1,b11,f(x0,b01,y1))))",
      "D(f(x2,b22,f(x1,b12,f(x0,b02,y2))))"}},
    {".s(C.|[NC]H)...3",
     {"D(f(x2,b20,f(x0,b00,f(x1,b10,y0))))", "D(f(x2,b21,f(x1,b11,f(x0,b01,y1))))",
      "D(f(x2,b22,f(x1,b12,f(x0,b02,y2))))"}},
    // triangular
    {"...TUN.2", {"f(x1,b10,f(x0,b00,y0))", "f(x1,b11,x0*b01)+y1"}},
    {"...TUNR3",
     {"f(x2,b20,f(x1,b10,f(x0,b00,y0)))", "f(x2,b21,f(x1,b11,f(x0,b01,y1)))", "f(x2,b22,f(x1,b12,x0*b02))+y2"}},
    {"...TUNC3",
     {"f(x2,b20,f(x0,b00,f(x1,b10,y0)))", "f(x2,b21,f(x1,b11,f(x0,b01,y1)))", "f(x2,b22,f(x1,b12,x0*b02))+y2"}},
    {"...TLNC3",
     {"f(x2,b20,f(x0,b00,f(x1,b10,y0)))", "f(x2,b21,f(x1,b11,f(x0,b01,y1)))", "f(x2,b22,f(x1,b12,f(x0,b02,y2)))"}},
    // others
    {"8(d.[SH]|s.S)[LU]NR2", {"y0+f(b00,x0,b10*x1)", "y1+f(b11,x1,b01*x0)"}},
    {"(...([GB]..|[SH]FN|TLN)|8(..[SH]FU|(d.[SH]|s.S)[LU].))C2", {"f(x0,b00,f(x1,b10,y0))", "f(x1,b11,f(x0,b01,y1))"}},
    {".......2", {"f(x1,b10,f(x0,b00,y0))", "f(x1,b11,f(x0,b01,y1))"}},
    {".......3",
     {"f(x2,b20,f(x1,b10,f(x0,b00,y0)))", "f(x2,b21,f(x1,b11,f(x0,b01,y1)))", "f(x2,b22,f(x1,b12,f(x0,b02,y2)))"}},
};

// ---- running them ----

// Reads entries of a block, of x and of y by the digits behind their names.
template <class T> struct formula_values {
  const T *block, *x, *y;
  int size;
  bool column_major, lower;

  double read(const char *&at) const {
    const char name = *at++;
    int r = *at++ - '0';
    if (name == 'x') return x[r];
    if (name == 'y') return y[r];
    int c = *at++ - '0';
    if (name == 'a' && (r < c) == lower) std::swap(r, c);
    return block[column_major ? c * size + r : r * size + c];
  }
};

template <class T> struct formula_reader {
  const char *at;
  formula_values<T> values;
  bool single = sizeof(T) == 4;

  double rounded(double value) const { return single ? float(value) : value; }

  double sum() {
    double value = product();
    while (*at == '+') ++at, value = rounded(value + product());
    return value;
  }
  double product() {
    double value = factor();
    while (*at == '*') ++at, value = rounded(value * factor());
    return value;
  }
  double factor() {
    const bool outer = single, fuses = *at == 'f', widens = *at == 'D';
    if (*at != '(' && at[1] != '(') return values.read(at);
    if (widens || *at == 's') single = !widens;
    at += *at == '(' ? 1 : 2;
    double value = sum();
    if (fuses) {
      const double other = (++at, sum()), third = (++at, sum());
      value = single ? std::fma(float(value), float(other), float(third)) : std::fma(value, other, third);
    }
    ++at; // the closing parenthesis
    single = outer;
    return widens ? float(value) : value;
  }
};

// The formulas of a case, looked up once.
struct formulas {
  const formula_line *found = nullptr;

  template <size_t lines> formulas(const formula_line (&table)[lines], const std::string &name) {
    for (const formula_line &line : table) {
      if (!found && std::regex_match(name, line.names)) found = &line;
    }
  }
  template <class T> void apply(const formula_values<T> &values, T *result) const {
    ASSERT_TRUE(found) << "a case without formulas";
    T fresh[3];
    for (int r = 0; r < values.size; ++r) fresh[r] = T(formula_reader<T>{found->elements[r], values}.sum());
    std::copy_n(fresh, values.size, result);
  }
};

} // namespace zelk::test
