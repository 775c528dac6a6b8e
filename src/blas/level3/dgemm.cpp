// C := alpha op(A) op(B) + beta C
#include "blas/level3/dgemm_direct.h"
#include "blas/level3/dgemm_small.h"
#include "blas/sse41.h"
#include "core/fetch.h"
#include "core/kernels.h"
#include "core/well_spaced.h"

// No unnamed namespace here: GCC would draw the packing into the loops around it, and small products would lose a tenth
// of their speed.
namespace ruv::RUV_LEVEL {

// What is really packed changes no sum. It pays for what is read often, and where the steps of a small matrix share a
// few lines of the first cache.
inline void choose_packing(real_blocks<1>& blocks, index m, index n, index k) {
  const bool small = at_least(m, n) <= 128 && k <= 128;
  const auto lies_well = [=](index step) { return small && (step % 128 != 0 || k <= 16); };
  const op_matrix<const double>&a = blocks.a, &b = blocks.b;
  const index few_rows = b.row_step == 1 ? 96 : b.row_step % 512 == 0 ? 16 : 32;
  const index few_columns = a.column_step % 512 == 0 ? tile_columns : 32;  // which meet A in one pass
  blocks.packs_a =
      a.row_step != 1 || (blocks.alpha != 1 && blocks.alpha != -1) || (n > few_columns && !lies_well(a.column_step));
  // The last rows pass over a transposed B once more. Unpacked it has to stay in a cache meanwhile, beside C.
  const bool for_last_rows = b.row_step != 1 && m % lanes != 0 &&
                             (collide(2 * k, b.row_step * sizeof(double)) || comes_from_memory<double>(n * k));
  // Nor do the tiles use whole lines of it at once; but they ask for less, so that it may be larger.
  const bool for_tiles = b.row_step != 1 && comes_from_memory<double>(n * k / 2);
  blocks.packs_b = !sixteen_registers || for_last_rows || for_tiles || (m > few_rows && !lies_well(b.row_step));
}

// Up to sse2 the shapes for which B need not be packed have sums of another order: they are frozen.
inline bool reads_b_in_place(op transb, index m, index n, index k) {
  if (!has_crossed_rows) return false;
  if (transb == op::none) return n <= 100 ? m <= 600 : n < 600 ? m <= k + 100 : n > 600 && m < k - 100 && m <= 600;
  return (m <= k && m < 300 && n >= 80) || (n <= 100 && m < 250 && k > 100);
}

// What fills no tile, the last columns and at sse3 the last row, is a product of its own.
inline void multiply_up_to_sse3(gemm_arguments<double>& g) {
  if (g.m < 4 || g.n < 8 || g.k < 8) return multiply_unpacked(g);
  constexpr bool sse3 = level_is(processor_type::sse3);
  const bool in_place = reads_b_in_place(g.transb, g.m, g.n, g.k);
  const slicing slices{g.k, sse3 ? 128 : 104, true};
  const index m = sse3 ? g.m / 2 * 2 : g.m, n = sse3 ? g.n / 4 * 4 : g.n / 2 * 2;
  real_blocks<> whole{g.alpha, {g.a, g.transa}, {g.b, g.transb}, g.c};
  whole.lower_half = g.lower_half;
  // Where A and B lie, nothing may be read behind the last row or step.
  if (m % lanes == 0 && (!has_crossed_rows || g.k % 4 != 3)) choose_packing(whole, m, n, g.k);
  const auto multiply = [&](const auto& packed, range rows, range columns, range slice, bool first)
      __attribute__((always_inline)) {
    // The slices behind the first are whole groups of four steps, and crossed. When the first one is, too, is frozen.
    const bool crossed = !first || ((slice.count + 1) % 4 <= 1 && (in_place || g.beta == 1));
    packed.multiply(rows, columns, slice, first ? g.beta : 1, crossed);
  };
  if (!multiply_packed(whole, m, n, slices, "xdgemm", multiply)) return multiply_unpacked(g);

  if (!in_place)
    for (index j = n; j < g.n; ++j) multiply_column(subproduct(g, {0, g.m}, {j, 1}, {0, g.k}));
  for (index s = 0; s < slices.count(); ++s, g.beta = 1) {
    if (in_place && n < g.n)
      for (const range rows : blocks(g.m, 260))  // frozen
        multiply_column(subproduct(g, rows, {n, 1}, slices[s]));
    if (m < g.m) multiply_unpacked(subproduct(g, {m, 1}, {0, n}, slices[s]));
  }
}

// From ssse3 on a level decides which shapes are worth packing, and how rows that fill no vector are summed.
struct packing {
  index m, n, k;          // the smallest shape; where B counts as packed it takes one more of each
  index in_place;         // up to so many bytes a slice of B does not count as packed
  index granule;          // of the depth
  bool in_pairs = false;  // sums take the depth two steps at a time
};
inline constexpr index MiB = 1 << 20;
inline constexpr packing level_packing =
    per_level<packing>({}, {}, {}, {2, 4, 4, 4 * MiB, 4}, {2, 4, 4, 6 * MiB, 4}, {4, 4, 4, 0, 4}, {4, 4, 4, 0, 4});
inline constexpr packing without_sse41{2, 8, 2, 4 * MiB, 2, true};

// Few columns beside a large transposed A: packing it would take half as long as their sums, and they can be packed
// instead. With another alpha each element of A is multiplied and rounded first, which takes a place for them.
RUV_INLINE bool packs_columns_only(const gemm_arguments<double>& g) {
  return sixteen_registers && g.transa != op::none && g.n <= 16 && g.m >= 100 && g.k >= 100 &&
         (g.alpha == 1 || g.alpha == -1);
}

template <packing P>
void multiply_from_ssse3(gemm_arguments<double>& g) {
  const index kb = slice_depth(g.k, deepest, P.granule);
  const bool in_place = 8 * at_most(g.k, kb) * at_most(g.n, 5000) <= P.in_place;
  const index more = in_place ? 0 : 1;
  if (g.m >= P.m + more && g.n >= P.n + more && g.k >= P.k + more) {
    if constexpr (!P.in_pairs)
      if (const small_product<P.in_place != 0> small{g}; small.fits()) return small.multiply();
    real_blocks<P.in_pairs ? 2 : 1> whole{g.alpha, {g.a, g.transa}, {g.b, g.transb}, g.c};
    if constexpr (!P.in_pairs) choose_packing(whole, g.m, g.n, g.k);
    const index filled = g.m / lanes * lanes;
    const auto multiply = [&](const auto& packed, range rows, range columns, range slice, bool first)
        __attribute__((always_inline)) {
      const double beta = first ? g.beta : 1;
      packed.multiply(rows, columns, slice, beta);
      if (rows.end() == filled && filled < g.m)
        multiply_last_rows<P.granule, P.in_pairs>(whole, {filled, g.m - filled}, columns, slice, beta, in_place);
    };
    if constexpr (!P.in_pairs)
      if (packs_columns_only(g)) {
        whole.packs_b = false;
        exchanged_blocks exchanged{{g.alpha, whole.b.transposed(), whole.a.transposed(), g.c, true, false}};
        const auto multiply_exchanged = [&](const auto& packed, range columns, range rows, range slice, bool first) {
          multiply(packed, rows, columns, slice, first);
        };
        if (!multiply_packed(exchanged, g.n, filled, {g.k, kb}, "xgemm", multiply_exchanged)) multiply_unpacked(g);
        return;
      }
    if (multiply_packed(whole, filled, g.n, {g.k, kb}, "xgemm", multiply)) return;
  }
  multiply_unpacked(g);
}

void multiply(gemm_arguments<double>& g) {
  if constexpr (!upper_levels) {
    multiply_up_to_sse3(g);
  } else {
    if constexpr (asks_for_sse41)
      if (!svc_sse41_allowed()) return multiply_from_ssse3<without_sse41>(g);
    multiply_from_ssse3<level_packing>(g);
  }
}

void dgemm(op transa, op transb, index m, index n, index k, double alpha, matrix<const double> a,
           matrix<const double> b, double beta, matrix<double> c) {
  if (m <= 0 || n <= 0) return;
  if (alpha == 0) return scale(part::full, m, n, c, beta);
  gemm_arguments<double> g{transa, transb, m, n, k, alpha, a, b, beta, c};
  multiply(g);
}

}  // namespace ruv::RUV_LEVEL
