// The members of the CSR family: in which order each of them adds up a row. All else follows from the letters.
#pragma once

#include "rounding/orders.h"
#include "rounding/steps.h"
#include "simd/width.h"
#include "spblas/member_table.h"

namespace zelk {

// Products.
inline constexpr table_entry<row_sum> product_orders[] = {
    {"ng__",
     {running, running, rounded_by_8, rounded_by_8},
     {rounded_by_4, rounded_one_by_one, rounded_by_8, rounded_one_by_one}},
    {"nt..", {by_64_16_4, by_64_16_4, by_64_16_8, by_64_16_8}, {by_32_8_4, by_32_8_4, by_64_16_8, by_64_16_8}},
    {"nd_n", {by_16_4, by_16_4, by_16_4, by_16_4}, {by_8, by_8, by_16_4, by_16_4}},
    // The sum over both triangles and the diagonal, from which the part that isn't used is taken away again.
    {"n...",
     {quarters_16_4, quarters_16_4, quarters_32_4, quarters_32_4},
     {quarters_16_4, running, quarters_32_4, running}},
};

// General matrices of doubles with 32-bit indices that have more than ten rows and more than ten entries a row. The
// shape of the whole matrix decides, so that all threads add up alike.
constexpr bool picks_order(member m, bool wide_index) {
  return m.kind == matrix_kind::general && m.type == 'd' && !wide_index;
}
constexpr row_sum long_row_order(member m) {
  return {{{4, 4}}, {.rounded = m.base ? 1 : 2, .goes = rest_place::apart}};
}

// Products with a transposed triangle add value * (alpha * x) in whole groups of so many entries, and (alpha * value) *
// x behind them.
inline constexpr table_entry<int> transposed_groups[] = {
    {"ttln", {8, 8, 4, 4}, {0, 4, 0, 4}},
    {"ttlu", {4, 0, 4, 0}, {0, 0, 0, 0}},
    {"ttun", {4, 8, 4, 4}, {4, 4, 4, 4}},
    {"ttuu", {0, 0, 0, 0}, {0, 0, 0, 0}},
};

// Products of complex matrices, plain and conjugated.
inline constexpr table_entry<row_sum> complex_product_orders[] = {
    {".g__",
     {rounded_by_4, rounded_by_4, rounded_by_8, rounded_by_8},
     {rounded_by_4, rounded_by_4, rounded_by_8, rounded_by_4}},
    {".tln", {by_16_4_2, by_16_4_2, by_32_8_4, by_32_8_4}, {by_16_4_2, by_4, sixteens_into_4, by_32_8_4}},
    {".tuu", {by_16_4_2, by_16_4_2, by_32_8_4, by_32_8_4}, {by_16_4_2, by_4, sixteens_into_4, by_32_8_4}},
    {".t..", {by_16_4_2, by_16_4_2, by_4, by_32_8_4}, {by_4, by_4, by_32_8_4, by_32_8_4}},
    // the sum over both triangles and the diagonal
    {"....",
     {quarters_16_4, quarters_16_4, quarters_32_4, quarters_32_4},
     {quarters_16_4, quarters_16_4, quarters_32_4, quarters_16_4}},
};

// Complex triangles do the same, and update y in groups whose products are rounded in a way of their own.
constexpr int complex_transposed_group(member m, bool wide_index) {
  return m.type == 'z' && (m.is_unit() || (!wide_index && m.base == 0 && !m.is_lower())) ? 4 : 8;
}

// Solves for one vector.
inline constexpr table_entry<row_sum> solve_orders[] = {
    {"ntln", {by_4, by_4, by_8, by_8}, {by_8, by_8, by_8, by_8}},
    {"ntlu", {by_16_4, by_16_4, by_16_4, by_16_4}, {by_8, by_8, by_16_4, by_16_4}},
    {"ntun", {by_32_8_4, by_4, by_32_8_4, by_8}, {by_32_8_4, by_8, by_32_8_4, by_8}},
    {"ntuu", {by_64_16_4, by_16_4, by_64_16_8, by_16_4}, {by_32_8_4, by_8, by_64_16_8, by_16_4}},
};

// Solves for many vectors. The lower ones add up this way only where they get no memory for a row of sums.
inline constexpr table_entry<row_sum> solve_many_orders[] = {
    {"ntln", {by_8, by_8, by_8, by_8}, {by_4, by_8, by_8, by_8}},
    {"ntlu", {by_16_4, by_16_4, by_16_4, by_16_4}, {by_8, by_8, by_16_4, by_16_4}},
    {"ntun", {by_32_8_4, quarters_32_8, by_64_16_8, quarters_32_8}, {by_32_8_4, running, by_32_8_4, running}},
    {"ntuu", {by_32_8_4, by_64_16_4, by_64_16_8, by_64_16_4}, {by_32_8_4, by_32_8_4, by_32_8_4, by_64_16_8}},
};

// The same for complex matrices, plain and conjugated.
inline constexpr table_entry<row_sum> complex_solve_orders[] = {
    {".tln", {by_2, by_2, one_by_one, one_by_one}, {by_2, by_4, one_by_one, one_by_one}},
    {".tlu", {by_4, by_4, by_4, by_4}, {by_4, by_4, by_8, by_8}},
    {".tun", {sixteens_into_4, by_2, one_by_one, one_by_one}, {eights_into_2, by_4, one_by_one, one_by_one}},
    {".tuu", {by_4, by_4, by_32_8_4, by_4}, {by_16_4_2, by_4, sixteens_into_4, by_8}},
};
inline constexpr table_entry<row_sum> complex_solve_many_orders[] = {
    {".tln", {by_4, by_4, by_8, one_by_one}, {by_4, by_4, by_4, one_by_one}},
    {".tlu", {by_4, by_4, by_8, by_4}, {by_4, by_4, by_8, by_8}},
    {".tun", {by_4, quarters_16_4, by_32_8_4, quarters_16_4}, {by_4, quarters_16_4, by_32_8_4, quarters_16_4}},
    {".tuu", {by_4, by_4, by_32_8_4, by_4}, {by_4, by_4, by_32_8_4, by_32_8_4}},
};

// How the products of a triangle, plain or conjugated, join its sums: where lanes take them, all fused.
template <member me> using lane_step = std::conditional_t<me.conjugates(), conjugating<plain_step>, plain_step>;

} // namespace zelk
