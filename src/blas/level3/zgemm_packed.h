// Complex products of packed blocks, which meet in tiles, slice by slice of the depth.
#pragma once

#include "blas/level3/zgemm_few_rows.h"

namespace ruv::RUV_LEVEL {

// Computes what fills no tile, and everything where memory is refused.
void multiply_unpacked(const gemm_arguments<cplx>& g);

namespace {

// The last row of an odd number, through a depth that may be padded.
template <part_order Parts, class Blocks>
void multiply_last_row(const Blocks& packed, range rows, range columns, range slice, index depth, cplx beta) {
  const index padded = panel_depth(slice.count), i = rows.count - 1, width_a = Blocks::of_a.at(i, rows.count);
  const strided<const cplx> x(packed.packed_a + i / width_a * width_a * padded + i % width_a, depth, width_a);
  const auto multiply_panel = [&]<int Columns>(std::integral_constant<int, Columns>, index j) {
    multiply_row<Parts, Columns>(depth, x, packed.columns_of_b(columns, j, slice).transposed(), beta == cplx(0),
                                 packed.c.block(rows.first + i, columns.first + j), columns.count - j);
    return j + Columns;
  };
  constexpr panels of_b = Blocks::of_b;
  index j = 0;
  while (j < columns.count / of_b.wide * of_b.wide) j = multiply_panel(std::integral_constant<int, of_b.wide>(), j);
  while (j < columns.count) j = multiply_panel(std::integral_constant<int, of_b.narrow>(), j);
}

struct packed_operands {
  bool a = true, b = true;  // what is not packed is read where it lies; if it is A, alpha is 1 or -1
};

// C := alpha op(A) op(B) + beta C, where beta is 0 or 1. False if the work space for the blocks is refused; that has
// been reported under the tag.
template <frozen_slicing Rule>
bool multiply_from_ssse3(const gemm_arguments<cplx>& g, packed_operands worth_packing, const sum_order& order,
                         const char* tag) {
  constexpr part_order parts = Rule.parts;
  constexpr bool may_be_padded = parts == part_order::mixed;
  static_assert(!may_be_padded || depth_granule % Rule.granule == 0, "panels have the zeros that the last row reads");
  complex_blocks<parts> whole{g.alpha,      {g.a, g.transa}, {g.b, g.transb}, g.c,
                              g.lower_half, worth_packing.a, worth_packing.b};
  const auto multiply_block = [&](const auto& packed, range rows, range columns, range slice, bool first) {
    const index odd = rows.count % 2, count = slice.count;
    const cplx beta = first ? g.beta : cplx(1);
    packed.fill_tiles({rows.first, rows.count - odd}, columns, slice, beta);
    if (odd == 0) return;
    if (!packed.packs_a) packed.pack_panel_of_a(rows, rows.count - 1, slice);
    const index depth = may_be_padded && order.padded ? round_up(count, Rule.granule) : count;
    multiply_last_row<parts>(packed, rows, columns, slice, depth, beta);
  };
  return for_packed_blocks(whole, g.m, g.n, order.slices, tag, multiply_block);
}

// The same with any beta. The last row and the last column of an odd number are products of their own.
[[maybe_unused]] bool multiply_up_to_sse3(gemm_arguments<cplx>& g, const slicing& slices) {
  const index m = g.m / 2 * 2, n = g.n / 2 * 2;
  complex_blocks<up_to_sse3.parts> whole{g.alpha, {g.a, g.transa}, {g.b, g.transb}, g.c, g.lower_half};
  const auto multiply_block = [&](const auto& packed, range rows, range columns, range slice, bool first) {
    packed.fill_tiles(rows, columns, slice, first ? g.beta : cplx(1));
  };
  if (!for_packed_blocks(whole, m, n, slices, "xzgemm", multiply_block)) return false;

  if (n < g.n) {
    const gemm_arguments<cplx> column = subproduct(g, {0, g.m}, {n, 1}, {0, g.k});
    g.transb == op::conj_trans ? multiply_unpacked(column) : multiply_column(column);
  }
  if (m < g.m)
    for (index s = 0; s < slices.count(); ++s) {
      multiply_unpacked(subproduct(g, {m, 1}, {0, n}, slices[s]));
      g.beta = cplx(1);
    }
  return true;
}

}  // namespace
}  // namespace ruv::RUV_LEVEL
