// Products whose sums run through packed blocks, slice by slice of the depth, or as if they did. Which shapes these are
// is frozen, as are all numbers here: they decide about orders of sums.
#pragma once

#include "blas/level3/dgemm_last_rows.h"

namespace ruv::RUV_LEVEL {

// For what fills no tile, and where memory is refused.
void multiply_unpacked(const gemm_arguments<double>& g);

// From ssse3 on: the smallest shape, and how the depth goes.
struct packing {
  index m, n, k;          // where B counts as packed it takes one more of each
  index in_place;         // up to so many bytes a slice of B does not count as packed
  index granule;          // of the depth
  bool in_pairs = false;  // sums take the depth two steps at a time
};
inline constexpr index MiB = 1 << 20;
inline constexpr packing level_packing =
    per_level<packing>({}, {}, {}, {2, 4, 4, 4 * MiB, 4}, {2, 4, 4, 6 * MiB, 4}, {4, 4, 4, 0, 4}, {4, 4, 4, 0, 4});
inline constexpr packing without_sse41{2, 8, 2, 4 * MiB, 2, true};

RUV_INLINE const packing& packing_in_force() {
  if constexpr (asks_for_sse41)
    if (!svc_sse41_allowed()) return without_sse41;
  return level_packing;
}
RUV_INLINE index slice_depth(const gemm_arguments<double>& g, const packing& p) {
  return slice_depth(g.k, deepest, p.granule);
}
// Does B count as read in place, whatever is really packed?
RUV_INLINE bool counts_as_in_place(const gemm_arguments<double>& g, const packing& p) {
  return 8 * at_most(g.k, slice_depth(g, p)) * at_most(g.n, 5000) <= p.in_place;
}
// The same up to sse2, for shapes. The other levels up to sse3 have no such order.
inline bool counts_as_in_place(const gemm_arguments<double>& g) {
  const index m = g.m, n = g.n, k = g.k;
  if (!has_crossed_rows) return false;
  if (g.transb == op::none) return n <= 100 ? m <= 600 : n < 600 ? m <= k + 100 : n > 600 && m < k - 100 && m <= 600;
  return (m <= k && m < 300 && n >= 80) || (n <= 100 && m < 250 && k > 100);
}

RUV_INLINE bool has_packed_sums(const gemm_arguments<double>& g, const packing& p) {
  if constexpr (!upper_levels) return g.m >= 4 && g.n >= 8 && g.k >= 8;
  const index more = counts_as_in_place(g, p) ? 0 : 1;
  return g.m >= p.m + more && g.n >= p.n + more && g.k >= p.k + more;
}

// How many rows and columns fill tiles up to sse3. The others there are products of their own.
RUV_INLINE index tiled_rows(index m) { return level_is(processor_type::sse3) ? m / 2 * 2 : m; }
RUV_INLINE index tiled_columns(index n) {
  if constexpr (upper_levels) return n;
  return level_is(processor_type::sse3) ? n / 4 * 4 : n / 2 * 2;
}

// Nothing may be read behind the last row or step where A and B lie.
RUV_INLINE bool may_read_in_place(const gemm_arguments<double>& g, const packing& p) {
  if constexpr (upper_levels) return !p.in_pairs;
  return !has_crossed_rows || (g.m % lanes == 0 && g.k % 4 != 3);
}

inline bool multiply_up_to_sse3(gemm_arguments<double> g, packed_operands worth_packing) {
  constexpr bool sse3 = level_is(processor_type::sse3);
  const bool in_place = counts_as_in_place(g);
  const slicing slices{g.k, sse3 ? 128 : 104, true};
  const index m = tiled_rows(g.m), n = tiled_columns(g.n);
  real_blocks blocks_of{g, worth_packing};
  blocks_of.lower_half = g.lower_half;
  const auto multiply = [&](const auto& packed, range rows, range columns, range slice, bool first) {
    // The slices behind the first are whole groups of four steps, and crossed. When the first one is, too, is frozen.
    const bool crossed = !first || ((slice.count + 1) % 4 <= 1 && (in_place || g.beta == 1));
    packed.multiply(rows, columns, slice, first ? g.beta : 1, crossed);
  };
  if (!multiply_packed(blocks_of, m, n, slices, "xdgemm", multiply)) return false;

  if (!in_place)
    for (index j = n; j < g.n; ++j) multiply_column(subproduct(g, {0, g.m}, {j, 1}, {0, g.k}));
  for (index s = 0; s < slices.count(); ++s, g.beta = 1) {
    if (in_place && n < g.n)
      for (const range rows : blocks(g.m, 260)) multiply_column(subproduct(g, rows, {n, 1}, slices[s]));
    if (m < g.m) multiply_unpacked(subproduct(g, {m, 1}, {0, n}, slices[s]));
  }
  return true;
}

inline bool multiply_from_ssse3(const gemm_arguments<double>& g, packed_operands worth_packing, const packing& p) {
  const bool in_place = counts_as_in_place(g, p), exchanged = worth_packing.exchanged;
  const index filled = g.m / lanes * lanes;
  real_blocks whole{g, worth_packing};
  whole.in_pairs = p.in_pairs;
  const auto multiply = [&](const auto& packed, range rows, range columns, range slice, bool first) {
    const double beta = first ? g.beta : 1;
    packed.multiply(rows, columns, slice, beta);
    if (exchanged) std::swap(rows, columns);
    if (rows.end() == filled && filled < g.m)
      multiply_last_rows(packed, {filled, g.m - filled}, columns, slice, beta, p.granule, in_place);
  };
  return multiply_packed(whole, exchanged ? g.n : filled, exchanged ? filled : g.n, {g.k, slice_depth(g, p)}, "xgemm",
                         multiply);
}

// C := alpha op(A) op(B) + beta C. False if there is no memory for it.
RUV_INLINE bool multiply_packed(const gemm_arguments<double>& g, const packing& p, packed_operands worth_packing) {
  if constexpr (upper_levels) return multiply_from_ssse3(g, worth_packing, p);
  return multiply_up_to_sse3(g, worth_packing);
}

}  // namespace ruv::RUV_LEVEL
