// B := alpha op(A) B or B := alpha B op(A) for a complex triangular A
#include "blas/complex_sides.h"
#include "blas/scale.h"

namespace ruv::RUV_LEVEL {
namespace {

// The cuts of A and B, from the outermost, for A itself, transposed and conjugated.
constexpr cut cuts[][3][2] = {
    {{{128, 512}, {32, 256}}, {{128, 1024}, {64, 256}}, {{128, 1024}, {32, 512}}},   // on the left, upper
    {{{128, 512}, {32, 256}}, {{128, 512}, {32, 256}}, {{128, 1024}, {32, 1024}}},   // lower
    {{{128, 1024}, {32, 256}}, {{64, 1024}, {32, 512}}, {{64, 1024}, {32, 512}}},    // on the right, upper
    {{{128, 1024}, {32, 256}}, {{128, 1024}, {32, 256}}, {{128, 1024}, {32, 256}}},  // lower
};
constexpr index largest_block = 64;

// What leads the product with the diagonal, that with the last of a group of four lines, and those dealt to sums.
struct leading {
  lead_by diagonal = lead_by::element, fourth = lead_by::element;
  leads summed;
};
leading leading_of(const beside<cplx>& p) {
  constexpr lead_by factor = lead_by::factor, element = lead_by::element;
  const bool upper = p.half == uplo::upper, plain = p.trans == op::none, conjugated = p.trans == op::conj_trans;
  if (p.at == side::right)
    return {conjugated ? element : factor, element, {plain && !upper ? factor : element, element}};
  if (conjugated) return {element, element, {upper ? factor : element, element}};
  if (upper && plain) return {element, element, {element, factor}};
  const bool fourth = p.unit == diag::unit && plain != upper;
  return {element, fourth ? factor : element, {factor, factor}};
}

// On the right the last rows that make no group of four are summed on their own.
dealt deal_of_last_rows(const beside<cplx>& p) {
  const bool conjugated = p.trans == op::conj_trans;
  if (lanes == 2) return conjugated ? dealt::singly : dealt::runs;
  const bool whole = fused || conjugated || (p.half == uplo::upper && p.trans == op::none);
  return whole ? dealt::eights_twos : dealt::eights;
}

// Lines are numbered in the order in which they are finished: each takes those behind it.
struct block {
  const beside<cplx>& p;
  cplx alpha;
  leading by;
  cplx factors[largest_block * largest_block];

  block(const beside<cplx>& p, cplx alpha) : p(p), alpha(alpha), by(leading_of(p)) {
    const op_matrix<const cplx> a = p.factors();
    for (index i = 0; i < p.lines; ++i)
      for (index k = i + (p.unit == diag::unit); k < p.lines; ++k)
        factors[i * p.lines + k] = forward() ? a(i, k) : a(p.lines - 1 - i, p.lines - 1 - k);
  }
  bool forward() const { return !p.takes_from_before(); }

  // The sum for line i on the left. Groups of four lines take each other first.
  RUV_INLINE sides sum_on_left(index i, const sides* x, sides own) const {
    const index group = i / 4 * 4, end = at_most(group + 4, p.lines);
    const cplx* const row = factors + i * p.lines;
    const auto inside = [&](sides s) {
      for (index k = i + 1; k < end; ++k) s = s + times(row + k, x[k], k == group + 3 ? by.fourth : lead_by::element);
      return s;
    };
    if (group + 4 > p.lines && forward()) return inside(own);
    // -0 makes a sum that of its terms, whatever the signs of zeros.
    const double none = i + 1 < end ? -0.0 : 0.0;
    const sides s = inside(sides(none, none));
    return sum_of_products(usual_deal, s, p.lines - end, row + end, x + end, by.summed) + own;
  }

  void multiply(range of, dealt how) const {
    sides x[largest_block];
    gather(p, of, forward(), x);
    for (index i = 0; i < p.lines; ++i) {
      const cplx* const row = factors + i * p.lines;
      const sides own = p.unit == diag::unit ? x[i] : times(row + i, x[i], by.diagonal);
      const sides s = p.at == side::left
                          ? sum_on_left(i, x, own)
                          : sum_of_products(how, own, p.lines - i - 1, row + i + 1, x + i + 1, by.summed);
      x[i] = times(&alpha, s, lead_by::element);
    }
    scatter(p, of, forward(), x);
  }
};

void multiply_block(const beside<cplx>& p, cplx alpha) {
  const block b(p, alpha);
  const index groups = p.at == side::left ? p.length : p.length / 4 * 4;
  for (const range of : blocks(groups, lanes)) b.multiply(of, usual_deal);
  for (range rest{groups, p.length - groups}; rest.count > 0;)
    b.multiply(rest.cut(at_most(rest.count, lanes), true), deal_of_last_rows(p));
}

}  // namespace

void ztrmm(side at, uplo half, op trans, diag unit, index m, index n, cplx alpha, matrix<const cplx> a,
           matrix<cplx> b) {
  if (m <= 0 || n <= 0) return;
  if (alpha == cplx(0)) return scale(part::full, m, n, b, cplx(0));
  const beside<cplx> whole(at, half, trans, unit, m, n, a, b);
  by_blocks<task::multiply>(whole, cuts[2 * (at == side::right) + (half == uplo::lower)][static_cast<int>(trans)], 2,
                            alpha, [=](const beside<cplx>& p) { multiply_block(p, alpha); });
}

}  // namespace ruv::RUV_LEVEL
