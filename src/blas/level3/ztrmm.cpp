// B := alpha op(A) B or B := alpha B op(A) for a complex triangular A. The order in which an element takes its terms is
// frozen: first those of its inner block, then the others by gemm, see by_nested_blocks(). Inside a block terms come
// from the nearest row or column on, and the element's own one, that of the diagonal, first or last:
//
//   on the left    last: row 0 of 8 is (t1 + t2 + .. + t7) + t0. But where rows are finished from row 0 on, it is first
//                  in the last rows if these make no group of four: row 4 of 7 is t4 + t5 + t6
//   on the right   first: t0 + t1 + t2 + ..
//
// Where a vector holds two complex numbers, two partial sums take the terms in turn. On the left that begins behind the
// row's own group of four, ((t1 + t2 + t3 + t4 + t6) + (t5 + t7)) + t0; on the right behind the first term.
//
// On the right the last rows of B, if they make no group of four, have other partial sums at every level: see
// groups_of_last_rows(). leading_of() says which factor leads each product. Alpha multiplies the sum.
#include <cassert>

#include "blas/complex_columns.h"
#include "blas/scale.h"
#include "core/workspace.h"

namespace ruv::RUV_LEVEL {
namespace {

// Outer and inner blocks for A as it is, transposed and conjugated: rows of the triangle, and columns beside it.
constexpr frozen_blocks sizes[][3][2] = {
    {{{128, 512}, {32, 256}}, {{128, 1024}, {64, 256}}, {{128, 1024}, {32, 512}}},   // on the left, upper
    {{{128, 512}, {32, 256}}, {{128, 512}, {32, 256}}, {{128, 1024}, {32, 1024}}},   // lower
    {{{128, 1024}, {32, 256}}, {{64, 1024}, {32, 512}}, {{64, 1024}, {32, 512}}},    // on the right, upper
    {{{128, 1024}, {32, 256}}, {{128, 1024}, {32, 256}}, {{128, 1024}, {32, 256}}},  // lower
};
constexpr index largest_block = sizes[0][1][1].n;  // the most rows of an inner block
// Up to this order the factors of an inner block are copied to the stack. Where memory for larger copies is refused, no
// inner block gets larger than this: so it is frozen, too.
constexpr frozen small_block = 16;

// Which factor leads the product with the diagonal, the one with the last row of a group of four, and those in sums.
struct leading {
  leader diagonal = led_by_b, fourth = led_by_b;
  leaders summed;
};
leading leading_of(const triangular_problem<cplx>& p) {
  const bool upper = p.half == uplo::upper, plain = p.trans == op::none, conjugated = p.trans == op::conj_trans;
  leading by;  // B leads all products but these:
  if (p.at == side::right) {
    if (!conjugated) by.diagonal = led_by_a;
    if (plain && !upper) by.summed.rest = led_by_a;
  } else if (conjugated) {
    if (upper) by.summed.rest = led_by_a;
  } else if (plain && upper) {
    by.summed.odd = led_by_a;
  } else {
    by.summed = {.rest = led_by_a, .odd = led_by_a};
    if (p.unit == diag::unit && plain != upper) by.fourth = led_by_a;
  }
  return by;
}

// How the last rows of B group their terms with the triangle on the right, if they make no group of four.
term_groups groups_of_last_rows(const triangular_problem<cplx>& p) {
  const bool conjugated = p.trans == op::conj_trans;
  if (lanes == 2) return conjugated ? term_groups::none : term_groups::more_sums;
  const bool whole = fused || conjugated || (p.half == uplo::upper && p.trans == op::none);
  return whole ? term_groups::eights_and_twos : term_groups::eights;
}

// A block along the diagonal. Rows are numbered as they are finished: each takes terms from those behind it.
struct block {
  index n;
  bool forward, unit;
  cplx alpha;
  leading by;
  op_matrix<const cplx> a;

  block(const triangular_problem<cplx>& p, cplx alpha, const op_matrix<const cplx>& a)
      : n(p.n),
        forward(!p.depends_on_earlier()),
        unit(p.unit == diag::unit),
        alpha(alpha),
        by(leading_of(p)),
        a(a.data, a.row_step, a.column_step) {}

  // The term that row i takes from itself.
  template <class Columns>
  RUV_INLINE auto own_term(index i, const Columns& x) const {
    auto term = x[i];
    if (!unit) term = times(a.at(i, i), term, by.diagonal);
    return term;
  }
  // Adds the terms that row i takes from the other rows of its group of four.
  template <class S, class Columns>
  RUV_INLINE S add_group(S s, index i, const Columns& x) const {
    const index fourth = i / 4 * 4 + 3;
    for (index k = i + 1; k <= fourth && k < n; ++k)
      s = s + times(a.at(i, k), x[k], k == fourth ? by.fourth : led_by_b);
    return s;
  }

  // `Rows` rows of one group, from i on, with the triangle on the left.
  template <int Rows, class Columns>
  RUV_INLINE void multiply_on_left(index i, Columns& x) const {
    using S = decltype(x[0]);
    const index end = i / 4 * 4 + 4, behind = at_most(end, n);
    if (end > n && forward) {  // the last rows, which make no group, take their own term first
      for (int r = 0; r < Rows; ++r) x.put(i + r, scaled_sum(add_group(own_term(i + r, x), i + r, x), alpha));
      return;
    }
    many<S, Rows> s;
    // Terms are added to -0, which changes no sign of a zero. Without terms in the group the sum starts from +0.
    for (int r = 0; r < Rows; ++r) s[r] = add_group(constant<S>(i + r + 1 < behind ? -0.0 : 0.0), i + r, x);
    s = sum_of_products(level_groups, s, n - behind, a.block(i, behind), x.from(behind), by.summed);
    for (int r = 0; r < Rows; ++r) x.put(i + r, scaled_sum(s[r] + own_term(i + r, x), alpha));
  }
  template <class Columns>
  RUV_INLINE void multiply_on_right(index i, Columns& x, term_groups groups) const {
    many<decltype(x[0]), 1> s{own_term(i, x)};
    if (i + 1 < n) s = sum_of_products(groups, s, n - i - 1, a.block(i, i + 1), x.from(i + 1), by.summed);
    x.put(i, scaled_sum(s[0], alpha));
  }
};

template <class Columns, side At>
[[gnu::noinline]] void multiply(const triangular_problem<cplx>& p, cplx alpha, const op_matrix<const cplx>& a,
                                range columns, term_groups groups) {
  const block b(p, alpha, a);  // a local one stays in registers while B is written
  // Contiguous columns are never the last rows of B, which are too few. The compiler does not see it.
  if (Columns::contiguous) groups = level_groups;
  while (columns.count > 0) {
    Columns x(p, columns.cut(at_most(columns.count, Columns::most), true), b.forward);
    index i = 0;
    if constexpr (At == side::right) {
      for (; i < b.n; ++i)
        x.each([&](auto& some) __attribute__((always_inline)) { b.multiply_on_right(i, some, groups); });
    } else {
      constexpr int rows = Columns::sums;
      for (; i + rows <= b.n; i += rows) b.template multiply_on_left<rows>(i, x);
      if (rows > 1 && i < b.n) b.template multiply_on_left<1>(i, x);
    }
  }
}

void multiply_single_row(const triangular_problem<cplx>& p, cplx alpha) {
  // On the left the sum begins with the row's own term if rows are finished forward. Otherwise that term is added to an
  // empty sum: +0, which makes +0 of -0.
  const double start = p.at == side::left && p.depends_on_earlier() ? 0.0 : -0.0;
  const auto scaled = [=]<class V>(V x) { return scaled_sum(V(cplx(start, start)) + x, alpha); };
  if (p.unit == diag::unit) return each_number(p, scaled);
  const cplx factor = p.factors()(0, 0);
  const leader leads = leading_of(p).diagonal;
  each_number(p, [=](auto x) { return scaled(times(&factor, x, leads)); });
}

void multiply_block(const triangular_problem<cplx>& p, cplx alpha, cplx* buffer) {
  assert(p.n <= largest_block);
  cplx on_stack[small_block * small_block];  // large enough for every block if there is no buffer
  const op_matrix<const cplx> factors = plain_factors(p, buffer ? buffer : on_stack);
  const bool forward = !p.depends_on_earlier();
  const index first = forward ? 0 : p.n - 1, step = forward ? 1 : -1;
  const op_matrix<const cplx> a(factors.at(first, first), step * factors.row_step, step * factors.column_step);
  range fours{0, p.width};
  const range rest = fours.cut(p.at == side::left ? 0 : p.width % 4, false);
  const auto take = [&](range columns, term_groups groups) {
    with_columns<largest_block>(
        p, columns, [&]<class Columns, side At>(range some) { multiply<Columns, At>(p, alpha, a, some, groups); });
  };
  take(fours, level_groups);
  take(rest, groups_of_last_rows(p));
}

}  // namespace

void ztrmm(side at, uplo half, op trans, diag unit, index m, index n, cplx alpha, matrix<const cplx> a,
           matrix<cplx> b) {
  if (m <= 0 || n <= 0) return;
  if (alpha == cplx(0)) return scale(part::full, m, n, b, cplx(0));
  const auto whole = triangular_problem<cplx>::of_call(at, half, trans, unit, m, n, a, b);
  if (whole.n == 1) return multiply_single_row(whole, alpha);
  const auto& [outer, inner] = sizes[2 * (at == side::right) + (half == uplo::lower)][static_cast<int>(trans)];
  frozen_blocks size[] = {outer, inner};
  const index largest = at_most(whole.n, inner.n);
  const workspace<cplx> buffer(largest > small_block ? largest * largest : 0);
  if (!buffer) size[1].n = at_most(inner.n, small_block);
  const int count = whole.n <= size[1].n ? 1 : 2;  // one inner block has no gemm, and columns need no cuts
  by_nested_blocks<task::multiply>(whole, size, count, alpha,
                                   [&](const triangular_problem<cplx>& p) { multiply_block(p, alpha, buffer); });
}

}  // namespace ruv::RUV_LEVEL
