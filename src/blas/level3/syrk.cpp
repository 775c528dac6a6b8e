// C := alpha op(A) op(A)^T + beta C on one triangle, real and complex. What lies beside the blocks on the diagonal is
// left to gemm, in place and with all terms at once. How elements of diagonal blocks take their terms is frozen:
//
//   zsyrk, and dsyrk up to sse3   a gemm for the block is finished first; then C takes it
//   dsyrk from ssse3 on           a sum for each slice of the depth, see frozen_nesting
//   zsyrk without memory          see syrk_direct() and syrk_direct_transposed(), which make all of C
//
// Few terms are added to all of C in one pass: see few_terms.h.
#include "blas/few_terms.h"
#include "blas/gemm_blocks.h"
#include "blas/level3/syrk_block.h"
#include "blas/rank_update.h"
#include "blas/scale.h"
#include "blas/squares.h"
#include "core/well_spaced.h"

namespace ruv::RUV_LEVEL {
namespace {

// C takes the lower half of a product: mirrored if C is the upper one.
template <class T>
void add_lower_half(matrix<const T> product, uplo half, index n, matrix<T> c, bool from_zero) {
  sweep_squares<T>(half, n, [=]<class V>(V, index i, index j) {
    const auto x = half == uplo::upper ? square<V>(product, j, i).mirrored() : square<V>(product, i, j);
    add_squares(c, i, j, from_zero, x);
  });
}

template <class T>
void syrk_by_squares(const rank_update<T>& update, T alpha, matrix<const T> a, matrix<T> c,
                     const diagonal_square<T>& w) {
  if (has_few_terms<1>(update)) return add_few_terms<1>(update, w.size, alpha, a, a, c);
  const auto inside = [&](range b, matrix<T> block) {
    const op first = update.plain ? op::none : op::trans, second = other(first);
    const matrix<const T> x = update.rows(a, b);
    multiply(gemm_arguments<T>(first, second, b.count, b.count, update.k, alpha, x, x, T(0), w.square, true));
    add_lower_half<T>(w.square, update.half, b.count, block, update.from_zero);
  };
  update.walk(w.size, c, inside, [&](range rows, range columns, matrix<T> block) {
    update.multiply_rows(a, rows, a, columns, alpha, T(1), block);
  });
}

// Diagonal blocks are nested. One of `block` rows takes `slice` terms at a time, and for each slice it is cut into the
// blocks of the next entry. So with a plain A of 512 rows or more an element gets
//   beside the blocks of 512 rows             one gemm with all terms,
//   in these, but beside the blocks of 128    one gemm for every 128 terms,
//   in these, but beside the blocks of 32     one gemm for every 64 terms,
//   in these, but beside the blocks of 16     one gemm for every 32 terms, and
//   in the blocks of 16                       a sum of syrk_block for every 16 terms.
struct frozen_nesting {
  index block, slice;
};
constexpr frozen_nesting plain_nesting[] = {{512, 128}, {128, 64}, {32, 32}, {16, 16}};
constexpr frozen_nesting transposed_nesting[] = {{512, 256}, {128, 128}, {32, 128}, {16, 32}};
constexpr int innermost = 3;
// A small C is a single block, and takes all terms in one slice: with up to 8 rows always, with up to 15 if there are
// no more than 128 terms.
constexpr frozen single_block = 8;
constexpr frozen short_single_block = 15;
constexpr frozen terms_of_single_block = 128;
// Blocks are cut again only in a C of more rows than this, and with a plain A only for more terms than this.
constexpr frozen uncut_rows = 16;
constexpr frozen uncut_terms = 16;

// Which blocks of the table a C of n rows is cut into first: the largest that it fills. A C that fills none goes as a
// single block of the largest kind.
template <bool Plain>
int first_nesting(index n) {
  const auto fills = [n](int i) { return Plain ? n >= plain_nesting[i].block : n > transposed_nesting[i].block; };
  for (int entry = 0; entry <= innermost; ++entry)
    if (fills(entry)) return entry;
  return 0;
}

// Cuts C into the blocks of this entry of the table.
template <bool Plain>
void syrk_nested(int entry, uplo half, index n, index k, double alpha, matrix<const double> a, matrix<double> c,
                 bool from_zero) {
  const auto [block, slice] = (Plain ? plain_nesting : transposed_nesting)[entry];
  const bool cut_again = entry != innermost && n > uncut_rows && !(Plain && k <= uncut_terms);
  const rank_update<double> update{half, Plain, op::trans, n, k, from_zero};
  const bool lower = half == uplo::lower;
  for (const range b : blocks(n, block)) {
    const matrix<double> to = c.block(b.first, b.first);
    for (const range l : blocks(k, slice)) {
      const well_spaced slice_of_a(part::full, b.count, l.count,
                                   Plain ? a.block(b.first, l.first) : a.block(l.first, b.first),
                                   Plain && cut_again ? largest_copy : 0);
      const bool slice_from_zero = from_zero && l.first == 0;
      if (cut_again)
        syrk_nested<Plain>(entry + 1, half, b.count, l.count, alpha, slice_of_a.block, to, slice_from_zero);
      else
        syrk_block<Plain>{half, b.count, l.count, alpha, slice_of_a.block, to, slice_from_zero}.run();
    }
    // One gemm for what lies beside the block: in a lower C below it; in an upper C above it with a plain A, and to its
    // right with a transposed one. That decides the shape of the gemm, and so is frozen.
    const range before{0, b.first}, after{b.end(), n - b.end()};
    const range rows = lower ? after : Plain ? before : b, columns = lower || Plain ? b : after;
    update.multiply_rows(a, rows, a, columns, alpha, 1, update.block_for_gemm(c, rows, columns));
  }
}

template <bool Plain>
void syrk_from_the_top(uplo half, index n, index k, double alpha, matrix<const double> a, matrix<double> c,
                       bool from_zero) {
  if (n <= single_block || (n <= short_single_block && k > 0 && k <= terms_of_single_block))
    return syrk_block<Plain>{half, n, k, alpha, a, c, from_zero}.run();
  syrk_nested<Plain>(first_nesting<Plain>(n), half, n, k, alpha, a, c, from_zero);
}

// Adds the product to a C that is scaled already, without work space and without gemm. Elements take one term after the
// other. In a lower triangle column j skips the terms in which a(j, l) is 0.
void syrk_direct(uplo half, index n, index k, cplx alpha, matrix<const cplx> a, matrix<cplx> c) {
  for (index j = 0; j < n; ++j) {
    const range rows = stored(half, j, n);
    for (index l = 0; l < k; ++l) {
      if (half == uplo::lower && a(j, l) == cplx(0)) continue;
      const cplx t = cmul(a(j, l), alpha);
      for (index i = rows.first; i < rows.end(); ++i) c(i, j) = madd(a(i, l), t, c(i, j));
    }
  }
}

// The same with A transposed. Rows are taken in pairs, and the last one of an odd number has an order of its own. But
// all rows have the same order where C starts from zero and is not read.
void syrk_direct_transposed(uplo half, index n, index k, cplx alpha, matrix<const cplx> a, bool from_zero,
                            matrix<cplx> c) {
  for (index j = 0; j < n; ++j) {
    const range rows = stored(half, j, n);
    for (index i = rows.first; i < rows.end(); ++i) {
      const cplx *x = a.column(j), *y = a.column(i);
      const auto step = [&]<class V>(V s, index l) { return madd(load<V>(x, l), load<V>(y, l), s); };
      const bool single = i == rows.end() - 1 && rows.count % 2 == 1;
      cplx sum(0);
      if constexpr (lanes == 2)
        sum = single && !from_zero ? lane_sum<more_partial_sums>(sum, k, step) : lane_sum<>(sum, k, step);
      else if (from_zero || (single && fused))
        sum = lane_sum<more_partial_sums>(sum, k, step);
      else  // in groups of eight, or of four
        sum = single ? lane_sum<grouped<2, 0, 0, 0, 0>>(sum, k, step) : lane_sum<grouped<2, 0, 0>>(sum, k, step);
      const cplx product = cmul(sum, alpha);
      c(i, j) = from_zero ? product : c(i, j) + product;
    }
  }
}

// How many rows the diagonal blocks have in syrk_by_squares().
constexpr frozen plain_square = 128;
constexpr frozen transposed_square = 64;
constexpr frozen transposed_complex_square = 32;

}  // namespace

void dsyrk(uplo half, op trans, index n, index k, double alpha, matrix<const double> a, double beta, matrix<double> c) {
  constexpr bool nested = upper_levels;
  if (no_update(n, k, alpha, beta)) return;
  const bool plain = trans == op::none;
  const rank_update<double> update{half, plain, op::trans, n, k, starts_from_zero(k, alpha, beta)};
  if (!update.from_zero) scale(part_of(half), n, n, c, beta);
  if (alpha == 0) return;
  if constexpr (nested) {
    // In diagonal blocks few terms, too, have another order than beside them. With a plain A the first blocks are not
    // cut again for so few terms; with a transposed one they are, down to the innermost.
    if (n > single_block && has_few_terms<1>(update)) {
      const index block = plain ? plain_nesting[first_nesting<true>(n)].block : transposed_nesting[innermost].block;
      return add_few_terms<1>(update, block, alpha, a, a, c);
    }
    (plain ? syrk_from_the_top<true> : syrk_from_the_top<false>)(half, n, k, alpha, a, c, update.from_zero);
  } else {
    const diagonal_square<double> w(n, plain ? plain_square : transposed_square);
    syrk_by_squares(update, alpha, a, c, w);
  }
}

void zsyrk(uplo half, op trans, index n, index k, cplx alpha, matrix<const cplx> a, cplx beta, matrix<cplx> c) {
  if (no_update(n, k, alpha, beta)) return;
  const bool plain = trans == op::none;
  const diagonal_square<cplx> w(n, plain ? plain_square : transposed_complex_square, "ZSYRK");
  const bool from_zero = w && starts_from_zero(k, alpha, beta);
  if (!from_zero) (plain ? scale<cplx> : scale_always<cplx>)(part_of(half), n, n, c, beta);
  if (alpha == cplx(0)) return;
  if (w)
    syrk_by_squares<cplx>({half, plain, op::trans, n, k, from_zero}, alpha, a, c, w);
  else if (plain)
    syrk_direct(half, n, k, alpha, a, c);
  else
    syrk_direct_transposed(half, n, k, alpha, a, beta == cplx(0), c);
}

}  // namespace ruv::RUV_LEVEL
