// Solves op(A) X = alpha B or X op(A) = alpha B for a complex triangular A; X replaces B. From each element b of B the
// terms of other unknowns are subtracted in an order that is frozen: first those of other blocks, by gemm, see
// by_nested_blocks(), and then those of its own block as one sum. But on the left, unless the diagonal is all ones,
// some rows of a group of four subtract one term ahead of this sum: that of the row solved just before. Row 7 of 8,
// with A lower, is
//
//   (b - t6) - (t0 + t1 + .. + t5)
//
// The functions that return a `summing` say how these sums group their terms, and which factor leads each product. The
// result is multiplied by the reciprocal of the diagonal element, and by alpha once no other unknown needs it.
#include <cassert>

#include "blas/complex_columns.h"
#include "blas/level3/trsm_plain.h"
#include "blas/scale.h"

namespace ruv::RUV_LEVEL {
namespace {

constexpr frozen largest_block = 32;  // rows of a block

// How a sum groups its terms, and which factor leads the products.
struct summing {
  term_groups groups;
  leaders by = {};
  bool bare = false;           // does the sum start with its first term, and not with +0? That shows if all are -0
  leader quotient = led_by_a;  // leads the product with the reciprocal of the diagonal element
};
// The usual groups for the last unknown of an odd number on the left, and for the last rows of B on the right.
constexpr term_groups last_groups =
    per_level(term_groups::more_sums, term_groups::more_sums, term_groups::more_sums, term_groups::more_sums,
              term_groups::more_sums, term_groups::eights, term_groups::eights_and_twos);

// On the left. The last unknown of an odd number has an order of its own.
summing left_sum(op trans, bool last) {
  if (!last) return {.groups = level_groups};
  if (trans == op::none) return {.groups = last_groups};
  if (trans == op::trans)
    return {.groups = fused ? term_groups::more_sums : last_groups, .by = {.rest = led_by_a, .odd = led_by_a}};
  return {.groups = lanes == 4 ? term_groups::more_sums : term_groups::none};
}
// On the right, for rows of B in groups of four.
summing right_sum(const triangular_problem<cplx>& p) {
  const bool plain = p.trans == op::none, conjugated = p.trans == op::conj_trans;
  const bool lower_unit = p.half == uplo::lower && p.unit == diag::unit;
  return {.groups = level_groups,
          .by = {.rest = conjugated && lower_unit ? led_by_b : led_by_a,
                 .odd = conjugated || (plain && lower_unit) ? led_by_b : led_by_a}};
}
// On the right, for the last rows of B, which make no group of four.
summing last_rows_sum(const triangular_problem<cplx>& p, index terms) {
  const bool plain = p.trans == op::none, conjugated = p.trans == op::conj_trans;
  const term_groups groups = lanes == 4 ? (conjugated ? term_groups::eights_and_twos : last_groups)
                             : plain    ? last_groups
                                        : term_groups::none;
  if (p.n < 3 || p.n > 5) return {.groups = groups, .by = {.rest = plain ? led_by_a : led_by_b, .odd = led_by_b}};
  // Blocks of three to five unknowns add terms one by one, except four terms where `groups` has twos.
  const bool in_twos = terms == 4 && groups == term_groups::eights_and_twos;
  return {.groups = in_twos ? groups : term_groups::none,
          .by = {.rest = plain && terms == 4 ? led_by_a : led_by_b, .odd = led_by_b},
          .bare = terms > 0 && !in_twos,
          .quotient = led_by_b};
}

// A block along the diagonal of the triangle.
struct block {
  op_matrix<const cplx> a;
  const cplx* reciprocals;
  bool forward, unit, conjugated;

  block(const triangular_problem<cplx>& p, const op_matrix<const cplx>& a, const cplx* reciprocals)
      : a(a.data, a.row_step, a.column_step),
        reciprocals(reciprocals),
        forward(p.depends_on_earlier()),
        unit(p.unit == diag::unit),
        conjugated(p.trans == op::conj_trans) {}

  // Finishes unknown i: t has all terms subtracted, and is divided by the diagonal. Later unknowns read the result.
  template <class S, class Columns>
  RUV_INLINE S finish(index i, S t, const summing& sum, Columns& x) const {
    if (!unit) t = times(&reciprocals[i], t, sum.quotient);
    x.keep(i, t);
    return t;
  }

  // Solves for unknown i, which subtracts the terms of all solved ones as one sum.
  template <class Columns>
  RUV_INLINE void solve_one(index i, range solved, const summing& sum, Columns& x) const {
    using S = decltype(x[0]);
    S t = x[i];
    if (solved.count > 0) {
      many<S, 1> s{constant<S>(sum.bare ? -0.0 : 0.0)};
      s = sum_of_products(sum.groups, s, solved.count, a.block(i, solved.first), x.from(solved.first), sum.by);
      t = t - s[0];
    }
    finish(i, t, sum, x);
  }

  // sums[r] becomes the sum of the terms that row r of a group takes from the solved unknowns.
  template <class Columns, class S>
  RUV_INLINE void sum_solved(range group, range solved, const Columns& x, S* sums) const {
    for (range rest = group; rest.count > 0 && solved.count > 0;) {
      const index i = rest.cut(Columns::sums, forward).first;
      many<S, Columns::sums> some;
      for (S& s : some.s) s = constant<S>(0);
      some = sum_of_products(level_groups, some, solved.count, a.block(i, solved.first), x.from(solved.first),
                             {led_by_b, led_by_b});
      for (int r = 0; r < Columns::sums; ++r) sums[i - group.first + r] = some[r];
    }
  }

  // Solves for two or four neighbouring unknowns on the left, one after the other. Each one's sum begins with the terms
  // of the solved unknowns and goes on with those of the group. Only the term of the one just before may stand apart.
  template <class Columns>
  RUV_INLINE void solve_group(range group, range solved, const summing& sum, Columns& x) const {
    using S = decltype(x[0]);
    S sums[4];
    for (S& s : sums) s = constant<S>(0);
    sum_solved(group, solved, x, sums);
    const index step = forward ? 1 : -1, first = forward ? group.first : group.end() - 1;
    const op_matrix<const cplx> own(a.at(first, first), step * a.row_step, step * a.column_step);
    S found[4];
    unrolled<4>([&](auto v) {
      if (v >= group.count) return;
      const index i = first + v * step;
      const bool neighbour_apart = !unit && (!forward || v == group.count - 1);
      S s = sums[i - group.first], t = x[i];
      for (int u = 0; u < v; ++u) {
        const S term = times(own.at(v, u), found[u], conjugated ? led_by_b : led_by_a);
        if (neighbour_apart && u == v - 1)
          t = t - term;
        else
          s = s + term;
      }
      found[v] = finish(i, t - s, sum, x);
    });
  }
};

template <class Columns>
RUV_INLINE void solve_on_left(const triangular_problem<cplx>& p, const block& b, Columns& x) {
  for (range open{0, p.n}; open.count > 0;) {
    const range solved = outside(open, b.forward, p.n);
    const range group = open.cut(open.count == 1 ? 1 : open.count < 4 ? 2 : 4, b.forward);
    const summing sum = left_sum(p.trans, group.count == 1);
    if (group.count == 1)
      b.solve_one(group.first, solved, sum, x);
    else
      b.solve_group(group, solved, sum, x);
  }
}
template <class Columns>
RUV_INLINE void solve_on_right(const triangular_problem<cplx>& p, const block& b, Columns& x, bool last_rows) {
  for (range open{0, p.n}; open.count > 0;) {
    const range solved = outside(open, b.forward, p.n);
    const index i = open.cut(1, b.forward).first;
    const summing sum = last_rows ? last_rows_sum(p, solved.count) : right_sum(p);
    x.each([&](auto& some) __attribute__((always_inline)) { b.solve_one(i, solved, sum, some); });
  }
}

// Solves for some columns, and multiplies them by *scale at the end, when no unknown needs another one any more.
template <class Columns, side At>
[[gnu::noinline]] void solve(const triangular_problem<cplx>& p, const op_matrix<const cplx>& a, const cplx* reciprocals,
                             range columns, bool last_rows, const cplx* scale) {
  const block b(p, a, reciprocals);  // a local one stays in registers while B is written
  const cplx alpha = scale ? *scale : cplx(1);
  while (columns.count > 0) {
    Columns x(p, columns.cut(at_most(columns.count, Columns::most), true), true);
    if constexpr (At == side::left)
      solve_on_left(p, b, x);
    else  // contiguous columns are never the last rows of B, which are too few, but the compiler does not see it
      solve_on_right(p, b, x, last_rows && !Columns::contiguous);
    if (Columns::copied || scale)
      for (index i = 0; i < p.n; ++i)
        x.each([&](auto& some) __attribute__((always_inline)) {
          auto row = some[i];
          if (scale) row = scaled_sum(row, alpha);
          some.put(i, row);
        });
  }
}

void solve_single_row(const triangular_problem<cplx>& p, cplx alpha) {
  if (p.unit == diag::unit) return each_number(p, [=](auto x) { return scaled_sum(x, alpha); });
  const cplx reciprocal = xdiv(cplx(1), p.factors()(0, 0));
  each_number(p, [=](auto x) { return scaled_sum(times(&reciprocal, x, led_by_a), alpha); });
}

void solve_block(const triangular_problem<cplx>& p, const cplx* alpha) {
  assert(p.n <= largest_block);
  alignas(16) cplx reciprocals[largest_block], copy[largest_block * largest_block];
  const double im_sign = p.trans == op::conj_trans ? -1 : 1;
  if (p.unit == diag::non_unit)  // first, as each takes long
    for (index i = 0; i < p.n; ++i) {
      const cplx own = p.a(i, i);
      reciprocals[i] = xdiv(cplx(1), cplx(own.re, im_sign * own.im));
    }
  const op_matrix<const cplx> a = plain_factors(p, copy);
  range fours{0, p.width}, rest = fours.cut(p.at == side::left ? 0 : p.width % 4, !p.depends_on_earlier());
  const auto take = [&](range columns, bool last_rows) {
    with_columns<largest_block>(p, columns, [&]<class Columns, side At>(range some) {
      solve<Columns, At>(p, a, reciprocals, some, last_rows, alpha);
    });
  };
  take(fours, false);
  take(rest, true);
}

}  // namespace

void ztrsm(side at, uplo half, op trans, diag unit, index m, index n, cplx alpha, matrix<const cplx> a,
           matrix<cplx> b) {
  if (m <= 0 || n <= 0) return;
  if (alpha == cplx(0)) return scale(part::full, m, n, b, cplx(0));
  const auto whole = triangular_problem<cplx>::of_call(at, half, trans, unit, m, n, a, b);
  if (unit == diag::non_unit && has_subnormal_diagonal(whole))
    return trsm_plain(whole, alpha, [=](cplx t, index n, strided<const cplx> c, strided<const cplx> x) {
      return grouped_sum(left_sum(trans, true).groups, t, n, [=]<class V>(V s, index k) {
        const V factor = load<V>(c, k);
        return s - mul(load<V>(x, k), trans == op::conj_trans ? conj(factor) : factor);
      });
    });
  if (whole.n == 1) return solve_single_row(whole, alpha);
  constexpr frozen_blocks size{largest_block};
  if (size.hold_all_of(whole)) {
    cplx in_one_piece;  // alpha is soon read as a whole, and would wait for parts that were written one by one
    store(&in_one_piece, 0, one_number<cplx>(alpha));
    return solve_block(whole, &in_one_piece);  // by 1 as well: it shows with infinities
  }
  by_nested_blocks<task::solve>(whole, &size, 1, -cplx(1),
                                [](const triangular_problem<cplx>& p) { solve_block(p, nullptr); });
  scale_always(part::full, m, n, b, alpha);
}

}  // namespace ruv::RUV_LEVEL
