// The real product below ssse3.
#pragma once

#include "blas/level3/dgemm_small.h"
#include "blas/level3/dgemm_tile.h"

namespace ruv::RUV_LEVEL {

// What fills no tile, the last columns and at sse3 the last row, is a product of its own.
struct tiling {
  index depth = 1, columns = 1, rows = 1;
};
inline constexpr tiling level_tiling = per_level<tiling>({104, 2, 1}, {104, 2, 1}, {128, 4, 2}, {}, {}, {}, {});

// B is always packed, but the shapes for which it need not be have sums of another order.
inline bool reads_b_in_place(op transb, index m, index n, index k) {
  if (!has_crossed_rows) return false;
  if (transb == op::none) return n <= 100 ? m <= 600 : n < 600 ? m <= k + 100 : n > 600 && m < k - 100 && m <= 600;
  return (m <= k && m < 300 && n >= 80) || (n <= 100 && m < 250 && k > 100);
}

template <tiling T>
void multiply_by_tiles(gemm_arguments<double>& g) {
  if (g.m < 4 || g.n < 8 || g.k < 8) return multiply_unpacked(g);
  const bool in_place = reads_b_in_place(g.transb, g.m, g.n, g.k);
  const slicing slices{g.k, T.depth, true};
  const index m = g.m - g.m % T.rows, n = g.n - g.n % T.columns;
  packed_blocks<> blocks_of_all{g.alpha, {g.a, g.transa}, {g.b, g.transb}, g.c};
  blocks_of_all.lower_half = g.lower_half;
  // Where A and B lie, nothing may be read behind the last row or step.
  if (m % lanes == 0 && (!has_crossed_rows || g.k % 4 != 3)) choose_packing(blocks_of_all, m, n, g.k);
  const auto multiply = [&](const auto& packed, range rows, range columns, range slice, bool first) {
    const bool crossed = !first || ((slice.count + 1) % 4 <= 1 && (in_place || g.beta == 1));
    packed.multiply(rows, columns, slice, first ? g.beta : 1, crossed);
  };
  if (!multiply_packed(blocks_of_all, m, n, slices, "xdgemm", multiply)) return multiply_unpacked(g);

  if (!in_place)
    for (index j = n; j < g.n; ++j) multiply_column(subproduct(g, {0, g.m}, {j, 1}, {0, g.k}));
  for (index s = 0; s < slices.count(); ++s, g.beta = 1) {
    if (in_place && n < g.n)
      for (const range rows : blocks(g.m, 260)) multiply_column(subproduct(g, rows, {n, 1}, slices[s]));
    if (m < g.m) multiply_unpacked(subproduct(g, {m, 1}, {0, n}, slices[s]));
  }
}

}  // namespace ruv::RUV_LEVEL
