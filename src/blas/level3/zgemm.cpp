// C := alpha op(A) op(B) + beta C for complex matrices. Two decisions come first: in which order an element takes its
// terms, which is frozen (zgemm_order.h), and which way to these sums is the fastest, which is free. multiply_as()
// tells products without packing, few rows and packed blocks apart, and way_of() the ways without packing.
// Each way has its loop, under its name, in a header:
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

// The ways without packing.
enum class way {
  // C takes columns of op(A): complex_updates has these
  by_columns,    // columns of C take columns of A
  in_registers,  // where a few rows of C stay
  by_eights,     // .. and take eight terms at once
  long_row,      // a single row, whose columns stand in the lanes
  from_copies,   // a few terms of a transposed A, which are gathered
  over_columns,  // .. or many, read where they lie
  // Elements of C are sums over columns of A: complex_dots has these
  rows_in_lanes,   // few terms, which are constants of a loop along the rows of C
  rows_in_turn,    // few terms and rows: some elements at a time
  sums_of_columns  // many terms
};

// All free limits in this file choose between ways to the same bits, signs of NaN apart, and were measured. On either
// side of one both ways take about the same time; `bench limits` shows it. But what is packed asks for memory, and
// where that is refused results are others.

way way_of_update(const gemm_arguments<cplx>& g) {
  using namespace complex_updates;
  constexpr free_limit columns_for_copies = 3;
  constexpr free_limit columns_for_long_row = 8, terms_for_long_row = 8;
  const bool few_terms = g.k <= most_in_turn;
  if (g.transa != op::none)
    return g.k == 1 || (few_terms && g.n >= columns_for_copies) ? way::from_copies : way::over_columns;
  if (!upper_levels || g.m > most_rows) return way::by_columns;
  if (lanes == 4 && g.m == 1 && g.transb != op::none && g.n >= columns_for_long_row && g.k >= terms_for_long_row)
    return way::long_row;
  return few_terms ? way::in_registers : way::by_eights;
}
way way_of(const gemm_arguments<cplx>& g) {
  constexpr free_limit rows_for_lanes = 13;
  if (is_update(g)) return way_of_update(g);
  if (!upper_levels || g.k > complex_dots::most_kept_terms) return way::sums_of_columns;
  if (g.m >= rows_for_lanes && g.k > 0 && g.k <= complex_dots::most_unrolled_terms) return way::rows_in_lanes;
  return g.n == 1 ? way::sums_of_columns : way::rows_in_turn;
}

// Are there too few rows to fill tiles, or to pay for a packed B?
template <part_order Parts>
RUV_INLINE bool suits_few_rows(const gemm_arguments<cplx>& g) {
  // These were chosen for speed, but are frozen: few rows keep their order where the memory for tiles is refused.
  constexpr frozen rows_for_tiles = 6, rows_for_plain_b = 4, rows_for_far_b = 8;
  constexpr free_limit rows_for_far_c = 9;
  index enough_rows = rows_for_tiles;
  if (Parts == part_order::two_sums && g.transb == op::none)
    enough_rows = rows_for_plain_b;
  else if (Parts == part_order::two_sums && comes_from_memory<cplx>(g.n * g.k))
    enough_rows = rows_for_far_b;
  if (g.m < enough_rows) return true;
  // A small A is as well off without blocks. But tiles fetch what they write, if C lies in memory.
  const bool far_c = g.m >= rows_for_far_c && of_large_matrix<cplx>(g.c.ld);
  return g.m * g.k <= most_without_memory<Parts> && !far_c;
}

// Packing A pays for what many columns read, or more than there are terms: tiles of few terms are soon done, but have
// their sums checked if A is not packed. From avx on it pays sooner for columns 4 KB apart, which drive each other out
// of the cache.
template <part_order Parts>
RUV_INLINE bool pays_to_pack_a(const gemm_arguments<cplx>& g) {
  constexpr free_limit columns_for_a = 24, columns_for_colliding_a = 3;
  constexpr index page = 4096 / sizeof(cplx);
  constexpr bool rows_in_lanes = Parts == part_order::two_sums;  // so the columns of op(A) have to be contiguous
  const bool readable = g.transa == op::none || (g.transa == op::trans && !rows_in_lanes);
  const bool only_changes_signs = g.alpha == cplx(1) || g.alpha == cplx(-1);
  if (!readable || !only_changes_signs) return true;
  const index columns = rows_in_lanes && g.a.ld % page == 0 ? columns_for_colliding_a : columns_for_a;
  return g.n > at_most(columns, g.k);
}
RUV_INLINE bool pays_to_pack_b(const gemm_arguments<cplx>& g) {
  constexpr free_limit rows_for_b = 32;
  return g.transb != op::none || g.m > rows_for_b;
}
template <part_order Parts>
RUV_INLINE packed_operands operands_to_pack(const gemm_arguments<cplx>& g) {
  if constexpr (Parts == part_order::mixed) return {};  // these tiles read packed panels only
  return {.a = pays_to_pack_a<Parts>(g), .b = pays_to_pack_b(g)};
}

// Updates begin with beta C, which from ssse3 on is there already. Where beta is 0 they write C without reading it: but
// not if there are no terms.
RUV_INLINE gemm_arguments<cplx> begun(gemm_arguments<cplx> g) {
  if (g.k == 0 || !(g.beta == cplx(0))) {
    scale(part::full, g.m, g.n, g.c, g.beta);
    g.beta = cplx(1);
  }
  return g;
}

// From ssse3 on, with sums as the rule says.
template <frozen_slicing Rule>
void multiply_as(gemm_arguments<cplx>& g) {
  // With beta 0 the first slice writes C without reading it.
  if (!(g.beta == cplx(0))) {
    scale(part::full, g.m, g.n, g.c, g.beta);
    g.beta = cplx(1);
  }
  const sum_order order = order_of_sums<Rule>(g);
  if (!order.in_slices) return multiply_unpacked(g);

  constexpr part_order parts = Rule.parts;
  constexpr bool has_few_rows = parts != part_order::mixed;
  const auto by_few_rows = [&] {
    if constexpr (has_few_rows) return multiply_few_rows<parts>(g, order.slices.size);
    return false;
  };
  const auto in_blocks = [&](const char* tag) {
    return multiply_from_ssse3<Rule>(g, operands_to_pack<parts>(g), order, tag);
  };
  bool done;
  if (has_few_rows && suits_few_rows<parts>(g))
    done = by_few_rows();
  else if (has_few_rows && g.m * g.k <= most_without_memory<parts>)
    done = in_blocks(nullptr) || by_few_rows();  // which needs no memory for so small an A: nothing to report
  else
    done = in_blocks("xgemm");
  if (!done) multiply_unpacked(g);
}

}  // namespace

// The levels up to sse3 have no code for ways that they never take.
void multiply_unpacked(const gemm_arguments<cplx>& g) {
  switch (way_of(g)) {
    case way::by_columns:
      return complex_updates::by_columns(begun(g));
    case way::in_registers:
      if constexpr (upper_levels) complex_updates::in_registers(begun(g));
      return;
    case way::by_eights:
      if constexpr (upper_levels) complex_updates::by_eights(begun(g));
      return;
    case way::long_row:
      if constexpr (lanes == 4) complex_updates::long_row(begun(g));
      return;
    case way::from_copies:
      return complex_updates::from_copies(begun(g));
    case way::over_columns:
      return complex_updates::over_columns(begun(g));
    case way::rows_in_lanes:
      if constexpr (upper_levels) complex_dots::rows_in_lanes(g);
      return;
    case way::rows_in_turn:
      if constexpr (upper_levels) complex_dots::rows_in_turn(g);
      return;
    case way::sums_of_columns:
      if (loses_lines_of_b(g)) return multiply_well_spaced(g, complex_dots::sums_of_columns);
      return complex_dots::sums_of_columns(g);
  }
}

void multiply(gemm_arguments<cplx>& g) {
  if constexpr (!upper_levels) {
    const sum_order order = order_of_sums<level_slicing>(g);
    if (!order.in_slices || !multiply_up_to_sse3(g, order.slices)) multiply_unpacked(g);
    return;
  }
  if constexpr (asks_for_sse41)
    if (!svc_sse41_allowed()) return multiply_as<without_sse41>(g);
  multiply_as<level_slicing>(g);
}

void zgemm(op transa, op transb, index m, index n, index k, cplx alpha, matrix<const cplx> a, matrix<const cplx> b,
           cplx beta, matrix<cplx> c) {
  if (m <= 0 || n <= 0) return;
  if (alpha == cplx(0)) return scale(part::full, m, n, c, beta);
  gemm_arguments<cplx> g{transa, transb, m, n, k, alpha, a, b, beta, c};
  multiply(g);
}

}  // namespace ruv::RUV_LEVEL
