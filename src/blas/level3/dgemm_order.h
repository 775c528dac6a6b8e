// In which order an element of a real product takes its terms. That depends on the shape alone, whatever is really
// packed, and is part of the results: all numbers here are frozen.
#pragma once

#include "blas/gemm_blocks.h"
#include "blas/sse41.h"

namespace ruv::RUV_LEVEL {

// How a sum that runs through a tile takes the steps of a slice.
enum class step_order {
  in_turn,
  crossed,  // 0 2 1 3, 4 6 5 7 and so on: up to sse2, in the first two of every four rows
  in_pairs  // in two sums, of the even and of the odd steps: at ssse3, where SSE4.1 is ruled out
};
inline constexpr bool has_crossed_rows = level_up_to(processor_type::sse2);

struct sum_order {
  // Do sums run through tiles, a slice of the depth after the other? Otherwise each takes its terms as products without
  // packing have them.
  bool in_slices;
  slicing slices;
  // Up to sse2: does the last column of an odd number go through the same slices? It has the whole depth otherwise.
  bool last_column_sliced = false;
  // From ssse3 on, for the last rows, which fill no vector: is the depth padded with zeros to a multiple of so many
  // steps? Otherwise sums end with the slice, and begin where a column of B lies on a boundary.
  bool padded = false;
  index granule = 1;
  step_order steps = step_order::in_turn;
};

inline constexpr index kilobyte = 1024 / sizeof(double);  // in elements

// From ssse3 on: the smallest shape whose sums run through tiles, and how the depth goes.
struct frozen_packing {
  index m, n, k;   // where the depth is padded it takes one more of each
  index unpadded;  // up to so many kilobytes of B in a slice the depth is not padded
  index granule;
  step_order steps = step_order::in_turn;
};
inline constexpr frozen_packing level_packing =
    per_level<frozen_packing>({}, {}, {}, {2, 4, 4, 4096, 4}, {2, 4, 4, 6144, 4}, {4, 4, 4, 0, 4}, {4, 4, 4, 0, 4});
inline constexpr frozen_packing without_sse41{2, 8, 2, 4096, 2, step_order::in_pairs};

RUV_INLINE const frozen_packing& packing_in_force() {
  if constexpr (asks_for_sse41)
    if (!svc_sse41_allowed()) return without_sse41;
  return level_packing;
}

inline constexpr frozen deepest_slice = 256, deepest_slice_of_sse3 = 128, deepest_slice_of_sse2 = 104;
static_assert(deepest_slice % depth_granule == 0 && deepest_slice_of_sse2 % depth_granule == 0,
              "all slices but one are whole groups of steps, which may be padded or crossed");
// Of B in a slice, at most. Frozen as well, but any number from 4994 to 5009 gives the same results.
inline constexpr index counted_columns = 5000;

// Does the last column of an odd number go through the slices? sse3 has no such column.
inline bool slices_last_column(index m, index n, index k, bool transposed_b) {
  if (!has_crossed_rows) return false;
  if (!transposed_b) return n <= 100 ? m <= 600 : n < 600 ? m <= k + 100 : n > 600 && m < k - 100 && m <= 600;
  return (m <= k && m < 300 && n >= 80) || (n <= 100 && m < 250 && k > 100);
}

// Then it takes so many rows at a time.
inline constexpr frozen rows_of_sliced_column = 260;

RUV_INLINE sum_order order_of_sums(const gemm_arguments<double>& g) {
  const index m = g.m, n = g.n, k = g.k;
  if constexpr (!upper_levels) {
    constexpr frozen rows = 4, columns = 8, terms = 8;
    const bool in_slices = m >= rows && n >= columns && k >= terms;
    const index deepest = level_is(processor_type::sse3) ? deepest_slice_of_sse3 : deepest_slice_of_sse2;
    return {in_slices, {k, deepest, true}, in_slices && slices_last_column(m, n, k, g.transb != op::none)};
  }
  const frozen_packing& p = packing_in_force();
  const index slice = slice_depth(k, deepest_slice, p.granule);
  const bool padded = slice * at_most(n, counted_columns) > p.unpadded * kilobyte;
  const index more = padded ? 1 : 0;
  const bool in_slices = m >= p.m + more && n >= p.n + more && k >= p.k + more;
  return {in_slices, {k, slice}, false, padded, p.granule, p.steps};
}

}  // namespace ruv::RUV_LEVEL
