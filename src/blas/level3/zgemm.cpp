// C := alpha op(A) op(B) + beta C for complex matrices. zgemm_order.h decides in which order an element takes its
// terms: that is frozen. The way to these sums is chosen for speed: multiply_in_slices() chooses between packed blocks
// and few rows, and way_of() among the ways without tiles. Each way has a loop of its name in one of these:
//
//   zgemm_updates.h   C takes multiples of the columns of op(A)
//   zgemm_dots.h      A transposed: elements of C are sums over columns of A
//   zgemm_few_rows.h  a few rows whose sums go in slices
//   zgemm_packed.h    packed blocks, which meet in the tiles of zgemm_tile.h
#include "blas/level3/zgemm_dots.h"
#include "blas/level3/zgemm_packed.h"
#include "blas/level3/zgemm_updates.h"

namespace ruv::RUV_LEVEL {
namespace {

// The ways without tiles.
enum class way {
  // Updates, in complex_updates: C takes multiples of the columns of op(A)
  by_columns,    // one column of C after the other
  in_registers,  // up to four rows of C, which stay in registers while they take up to seven terms
  by_eights,     // the same with more terms, which come in groups of eight
  long_row,      // a single row of C, whose columns stand in the lanes
  from_copies,   // A transposed, with few terms: these are gathered first
  over_columns,  // A transposed, read where it lies
  // Dot products, in complex_dots: elements of C are sums over the columns of A
  rows_in_lanes,   // many rows with up to three terms
  rows_kept,       // few terms: factors of up to four rows stay in registers
  sums_of_columns  // any number of terms
};

// The free limits in this file were measured: near each of them both ways take about the same time, as `bench limits`
// shows. Both give the same bits, signs of NaN apart, unless memory for packed blocks is refused.

way way_of_update(const gemm_arguments<cplx>& g) {
  constexpr free_limit columns_for_copies = 3;
  constexpr free_limit columns_for_long_row = 8, terms_for_long_row = 8;
  const bool few_terms = g.k <= complex_updates::most_in_turn;
  if (g.transa != op::none)
    return g.k == 1 || (few_terms && g.n >= columns_for_copies) ? way::from_copies : way::over_columns;
  if (!upper_levels || g.m > complex_updates::most_rows) return way::by_columns;
  if (lanes == 4 && g.m == 1 && g.transb != op::none && g.n >= columns_for_long_row && g.k >= terms_for_long_row)
    return way::long_row;
  return few_terms ? way::in_registers : way::by_eights;
}
way way_of(const gemm_arguments<cplx>& g) {
  constexpr free_limit rows_for_lanes = 13;
  if (is_update(g)) return way_of_update(g);
  if (!upper_levels || g.k > complex_dots::most_kept_terms) return way::sums_of_columns;
  if (g.m >= rows_for_lanes && g.k > 0 && g.k <= complex_dots::most_unrolled_terms) return way::rows_in_lanes;
  return g.n == 1 ? way::sums_of_columns : way::rows_kept;
}

// Are there too few rows to fill tiles, or to make up for the time that packing B takes?
template <part_order Parts>
RUV_INLINE bool suits_few_rows(const gemm_arguments<cplx>& g) {
  // Chosen for speed, but frozen: few rows ask for less memory than tiles. So where memory is refused these numbers
  // decide which products keep their order.
  constexpr frozen rows_for_tiles = 6, rows_for_plain_b = 4, rows_for_far_b = 8;
  constexpr free_limit rows_for_far_c = 9;
  index enough_rows = rows_for_tiles;
  if (Parts == part_order::parts_apart) {
    if (g.transb == op::none)
      enough_rows = rows_for_plain_b;
    else if (comes_from_memory<cplx>(g.n * g.k))
      enough_rows = rows_for_far_b;
  }
  if (g.m < enough_rows) return true;
  // A small A gains nothing from tiles, unless C comes from memory: tiles fetch it before they write.
  const bool far_c = g.m >= rows_for_far_c && of_large_matrix<cplx>(g.c.ld);
  return g.m * g.k <= most_without_memory<Parts> && !far_c;
}

RUV_INLINE void apply_beta(gemm_arguments<cplx>& g) {
  scale(part::full, g.m, g.n, g.c, g.beta);
  g.beta = cplx(1);
}
// Updates know two values of beta: 1, and 0, with which they write C without reading it. Any other is applied here, and
// so is 0 if there are no terms, as no loop would write C.
RUV_INLINE gemm_arguments<cplx> with_beta_applied(gemm_arguments<cplx> g) {
  if (g.k == 0 || !(g.beta == cplx(0))) apply_beta(g);
  return g;
}

// The product in slices, from ssse3 on. False if memory is refused.
template <frozen_complex_slicing Rule>
RUV_INLINE bool multiply_in_slices(const gemm_arguments<cplx>& g, const complex_sum_order& order) {
  constexpr part_order parts = Rule.parts;
  if constexpr (parts != part_order::mixed) {
    if (suits_few_rows<parts>(g)) return multiply_few_rows<parts>(g, order.slices.size);
    // So small an A fits on the stack: a refusal is not reported.
    if (g.m * g.k <= most_without_memory<parts>)
      return multiply_from_ssse3<Rule>(g, order, nullptr) || multiply_few_rows<parts>(g, order.slices.size);
  }
  return multiply_from_ssse3<Rule>(g, order, "xgemm");
}
template <frozen_complex_slicing Rule>
void multiply_as(gemm_arguments<cplx>& g) {
  if (!(g.beta == cplx(0))) apply_beta(g);  // with 0 the first slice writes C without reading it
  const complex_sum_order order = order_of_sums<Rule>(g);
  if (!order.in_slices || !multiply_in_slices<Rule>(g, order)) multiply_without_tiles(g);
}

}  // namespace

// The levels up to sse3 have no code for ways that they never take.
void multiply_without_tiles(const gemm_arguments<cplx>& g) {
  switch (way_of(g)) {
    case way::by_columns:
      return complex_updates::by_columns(with_beta_applied(g));
    case way::in_registers:
      if constexpr (upper_levels) complex_updates::in_registers(with_beta_applied(g));
      return;
    case way::by_eights:
      if constexpr (upper_levels) complex_updates::by_eights(with_beta_applied(g));
      return;
    case way::long_row:
      if constexpr (lanes == 4) complex_updates::long_row(with_beta_applied(g));
      return;
    case way::from_copies:
      return complex_updates::from_copies(with_beta_applied(g));
    case way::over_columns:
      return complex_updates::over_columns(with_beta_applied(g));
    case way::rows_in_lanes:
      if constexpr (upper_levels) complex_dots::rows_in_lanes(g);
      return;
    case way::rows_kept:
      if constexpr (upper_levels) complex_dots::rows_kept(g);
      return;
    case way::sums_of_columns:
      if (loses_cache_lines_of_b(g)) return multiply_well_spaced(g, complex_dots::sums_of_columns);
      return complex_dots::sums_of_columns(g);
  }
}

void multiply(gemm_arguments<cplx>& g) {
  if constexpr (!upper_levels) {
    const complex_sum_order order = order_of_sums<complex_slicing>(g);
    if (!order.in_slices || !multiply_up_to_sse3(g, order.slices)) multiply_without_tiles(g);
    return;
  }
  if constexpr (asks_for_sse41)
    if (!svc_sse41_allowed()) return multiply_as<complex_without_sse41>(g);
  multiply_as<complex_slicing>(g);
}

void zgemm(op transa, op transb, index m, index n, index k, cplx alpha, matrix<const cplx> a, matrix<const cplx> b,
           cplx beta, matrix<cplx> c) {
  if (m <= 0 || n <= 0) return;
  if (alpha == cplx(0)) return scale(part::full, m, n, c, beta);
  gemm_arguments<cplx> g{transa, transb, m, n, k, alpha, a, b, beta, c};
  multiply(g);
}

}  // namespace ruv::RUV_LEVEL
