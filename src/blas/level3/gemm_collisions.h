// What products do in arrays whose columns are a large power of two apart. All elements of a row then compete for a few
// lines of the first-level cache. Loops read a row of a plain A or of a transposed B again and again, and fetch it each
// time.
//
//   A plain        is copied for few rows and, by dgemm, for sums in slices: see operands_to_copy(). zgemm packs it for
//                  most tiles: see pays_to_pack_a()
//   B transposed   is packed for most tiles, and otherwise copied: see also packing_of() and pays_to_pack_b()
//   C              a few columns are computed at a time: see columns_at_a_time() and for_packed_blocks()
#pragma once

#include "blas/level3/gemm_arguments.h"
#include "core/well_spaced.h"

namespace ruv::RUV_LEVEL {

template <class T>
RUV_INLINE bool rows_of_b_collide(const gemm_arguments<T>& g) {
  return g.transb != op::none && share_one_set(g.k, g.b);
}

struct copied_operands {
  bool a, b;
  RUV_INLINE explicit operator bool() const { return a || b; }
};
template <class T>
RUV_INLINE copied_operands operands_to_copy(const gemm_arguments<T>& g, bool in_slices) {
  const bool few_rows = g.m <= 11, plain_a = g.transa == op::none;
  // If there are few columns, up to four rows read A and B only once or twice, and so do many rows.
  constexpr index few_columns = is_complex<T> ? 2 * per_vector<T> : 4;
  if (plain_a && g.n <= few_columns && (g.m <= 4 || !few_rows)) return {};
  // From avx on, one or two rows, or a complex one, take so many columns at a time that they read each cache line of a
  // transposed B only once.
  const bool reads_b_once = lanes == 4 && plain_a && g.m <= (is_complex<T> ? 1 : 2);
  return {.a = plain_a && (few_rows || in_slices) && share_one_set(g.k, g.a),
          .b = (few_rows || !in_slices) && !reads_b_once && rows_of_b_collide(g)};
}

// Calls multiply(share) with copies of these operands. A share has as many columns of C as a small copy of B.
template <class T, class Multiply>
[[gnu::noinline]] void multiply_copies(const gemm_arguments<T>& g, copied_operands copied, const Multiply& multiply) {
  constexpr free_limit small = 400'000 / sizeof(T);  // elements; threads keep buffers of this size
  const well_spaced<const T> a(part::full, g.m, g.k, g.a, copied.a ? largest_copy : 0);
  const index some = copied.b ? fitting(small, g.k) : g.n;
  for (const range columns : blocks(g.n, some, true, share_granule)) {
    gemm_arguments<T> share = share_of(g, {0, g.m}, columns, {0, g.k});
    const well_spaced<const T> b(part::full, share.n, g.k, share.b, copied.b ? largest_copy : 0);
    share.lower_half = g.lower_half && share.n == g.n;
    share.a = a.block;
    share.b = b.block;
    multiply(share);
  }
}

// Returns how many columns of C to compute at a time: a few if colliding ones would be evicted before they are written.
// The less work a column takes, the farther the processor reads ahead. Calls for a few columns need no fence, unlike
// each_batch().
template <class T>
RUV_INLINE index columns_at_a_time(const gemm_arguments<T>& g) {
  constexpr free_limit little_work = 36;  // in vectors
  const index few = batch_size(g.n, g.c.ld * sizeof(T), tolerated_in_one);
  return few == g.n || ceil_div(g.m, per_vector<T>) * (g.k + 2) > little_work ? g.n : round_up(few, 8);
}

}  // namespace ruv::RUV_LEVEL
