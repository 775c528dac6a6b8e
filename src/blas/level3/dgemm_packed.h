// C := alpha op(A) op(B) + beta C in packed blocks, one slice of the depth after the other. The last rows and columns,
// which may be too few for a tile, are computed apart.
#pragma once

#include "blas/level3/dgemm_last_rows.h"

namespace ruv::RUV_LEVEL {

// The product without tiles, see dgemm.cpp. Here it computes the last row at sse3.
void multiply_without_tiles(const gemm_arguments<double>& g);

// How many rows and columns of C go through tiles. Up to sse3 the last ones may be products of their own.
RUV_INLINE index tiled_rows(index m) { return level_is(processor_type::sse3) ? m / 2 * 2 : m; }
RUV_INLINE index tiled_columns(index n) {
  if constexpr (upper_levels) return n;
  return level_is(processor_type::sse3) ? n / 4 * 4 : n / 2 * 2;
}

// Can tiles read A and B without packing? Not if they reach behind the last row or step: only panels have room there.
RUV_INLINE bool tiles_can_read_in_place(const gemm_arguments<double>& g, const sum_order& order) {
  if constexpr (upper_levels) return order.steps != step_order::even_odd;
  return !has_crossed_rows || (g.m % lanes == 0 && g.k % 4 != 3);
}

inline bool multiply_up_to_sse3(gemm_arguments<double> g, packed_operands worth_packing, const sum_order& order) {
  const index m = tiled_rows(g.m), n = tiled_columns(g.n);
  real_blocks operands{g, worth_packing};
  operands.lower_half = g.lower_half;  // only dsyrk asks for it, and from ssse3 on that has sums of its own
  // `packed` is `operands` once its blocks are filled.
  const auto multiply_block = [&](const auto& packed, range rows, range columns, range slice, bool first) {
    const bool crossed = crosses_steps(order, slice, first, g.beta);
    packed.fill_tiles(rows, columns, slice, first ? g.beta : 1, crossed ? step_order::crossed : step_order::in_turn);
  };
  if (!for_packed_blocks(operands, m, n, order.slices, "xdgemm", multiply_block)) return false;

  if (!order.last_column_sliced)
    for (index j = n; j < g.n; ++j) multiply_column(subproduct(g, {0, g.m}, {j, 1}, {0, g.k}));
  for (index s = 0; s < order.slices.count(); ++s, g.beta = 1) {
    const range slice = order.slices[s];
    if (order.last_column_sliced && n < g.n)
      for (const range rows : blocks(g.m, rows_of_sliced_column)) multiply_column(subproduct(g, rows, {n, 1}, slice));
    if (m < g.m) multiply_without_tiles(subproduct(g, {m, 1}, {0, n}, slice));
  }
  return true;
}

inline bool multiply_from_ssse3(const gemm_arguments<double>& g, packed_operands worth_packing,
                                const sum_order& order) {
  const bool transposed = worth_packing.transposed_product;
  const index filled = g.m / lanes * lanes;
  real_blocks operands{g, worth_packing};
  const auto multiply_block = [&](const auto& packed, range rows, range columns, range slice, bool first) {
    const double beta = first ? g.beta : 1;
    packed.fill_tiles(rows, columns, slice, beta, order.steps);
    if (transposed) std::swap(rows, columns);  // from here on those of C, not of C^T
    if (rows.end() == filled && filled < g.m)
      multiply_last_rows(packed, {filled, g.m - filled}, columns, slice, beta, order);
  };
  return for_packed_blocks(operands, transposed ? g.n : filled, transposed ? filled : g.n, order.slices, "xgemm",
                           multiply_block);
}

// Returns false if there is no memory for the blocks, and has then reported that.
RUV_INLINE bool multiply_in_tiles(const gemm_arguments<double>& g, packed_operands worth_packing,
                                  const sum_order& order) {
  if constexpr (upper_levels) return multiply_from_ssse3(g, worth_packing, order);
  return multiply_up_to_sse3(g, worth_packing, order);
}

}  // namespace ruv::RUV_LEVEL
