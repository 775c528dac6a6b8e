// Solves op(A) X = alpha B or X op(A) = alpha B for a complex triangular A; X replaces B. From each element b of B the
// terms of other unknowns are subtracted in an order that is frozen: first those of other blocks, by gemm, see
// by_nested_blocks(), and then those of its own block as one sum. But on the left, where unknowns are solved in groups
// of four or two, the last one of each group subtracts the term of the unknown before it ahead of this sum. Row 7 of 8,
// with A lower, is
//
//   (b - t6) - (t0 + t1 + .. + t5)
//
// If the solve goes backwards all unknowns of a group but the one solved first do so; if the diagonal is all ones, none
// does.
//
// For groups of unknowns solve_group() has the order of these sums, and which factor leads each product. For all others
// the functions that return a `summing` tell it. The result is multiplied by the reciprocal of the diagonal element,
// and by alpha once no other unknown needs it.
#include <cassert>

#include "blas/complex_lines.h"
#include "blas/level3/trsm_without_blocks.h"
#include "blas/scale.h"

namespace ruv::RUV_LEVEL {
namespace {

constexpr frozen largest_block = 32;  // rows of a block

// Returns the one for this level. All levels with two lanes have the same.
constexpr term_groups groups_per_level(term_groups two_lanes, term_groups avx, term_groups avx2) {
  return lanes == 2 ? two_lanes : fused ? avx2 : avx;
}
// On the left, for the last unknown of an odd number. The others are solved in groups.
term_groups groups_of_last_unknown(op trans) {
  using enum term_groups;
  if (trans == op::none) return groups_per_level(more_sums, eights, eights_and_twos);
  if (trans == op::trans) return groups_per_level(more_sums, eights, more_sums);
  return groups_per_level(none, more_sums, more_sums);
}
// On the right, for rows of B that are left over by the fours.
term_groups groups_of_left_over(op trans) {
  using enum term_groups;
  if (trans == op::none) return groups_per_level(more_sums, eights, eights_and_twos);
  if (trans == op::trans) return groups_per_level(none, eights, eights_and_twos);
  return groups_per_level(none, eights_and_twos, eights_and_twos);
}

// How an unknown is solved that subtracts all its terms as one sum.
struct summing {
  term_groups groups;
  leaders_of_sum by = {};
  leader quotient = led_by_a;  // leads the product with the reciprocal of the diagonal element
  bool bare = false;           // does the sum start with its first term, and not with +0? That shows if all are -0
};
summing last_unknown_sum(op trans) {
  const leader leads = trans == op::trans ? led_by_a : led_by_b;
  return {.groups = groups_of_last_unknown(trans), .by = {.rest = leads, .odd = leads}};
}
// On the right, for rows of B in fours.
summing right_sum(const triangular_problem<cplx>& p) {
  const bool plain = p.trans == op::none, conjugated = p.trans == op::conj_trans;
  const bool lower_unit = p.half == uplo::lower && p.unit == diag::unit;
  leaders_of_sum by{.rest = led_by_a, .odd = led_by_a};  // but:
  if (conjugated && lower_unit) by.rest = led_by_b;
  if (conjugated || (plain && lower_unit)) by.odd = led_by_b;
  return {.groups = level_groups, .by = by};
}
// On the right, for rows of B that are left over, and an unknown with so many terms.
summing left_over_sum(const triangular_problem<cplx>& p, index terms) {
  summing sum{.groups = groups_of_left_over(p.trans), .by = {.rest = p.trans == op::none ? led_by_a : led_by_b}};
  constexpr frozen fewest_special = 3, most_special = 5;  // blocks with so many unknowns differ:
  if (p.n < fewest_special || p.n > most_special) return sum;
  // In these blocks B leads the quotient, and no sum starts with +0. Up to the fourth unknown B leads all terms, too,
  // and they come in turn. The fifth keeps its leader and, from avx on, its groups.
  const bool fifth = terms == 4;
  sum.quotient = led_by_b;
  sum.bare = true;
  if (!fifth) sum.by.rest = led_by_b;
  if (!fifth || lanes == 2) sum.groups = term_groups::none;
  return sum;
}

// A block along the diagonal of the triangle. Element i of a line of B is unknown i.
struct diagonal_block {
  const triangular_problem<cplx>& p;
  op_matrix<const cplx> a;
  const cplx *reciprocals, *alpha;  // no alpha: results are not multiplied yet
  bool forward, unit;

  // Finishes unknown i: t has all terms subtracted, and is divided by the diagonal. Later unknowns read the result.
  template <class S, class Lines>
  RUV_INLINE S finish(index i, S t, leader leads, const Lines& x) const {
    if (!unit) t = factor_times(&reciprocals[i], t, leads);
    x.keep(i, t);
    return t;
  }

  // Solves for unknown i, which subtracts the terms of all solved ones as one sum.
  template <class Lines>
  RUV_INLINE void solve_one(index i, range solved, const summing& sum, const Lines& x) const {
    using S = decltype(x[0]);
    S t = x[i];
    if (solved.count > 0) {
      many<S, 1> s{constant<S>(sum.bare ? -0.0 : 0.0)};
      s = sum_of_products(sum.groups, s, solved.count, a.block(i, solved.first), x.from_element(solved.first), sum.by);
      t = t - s[0];
    }
    finish(i, t, sum.quotient, x);
  }

  // sums[r] becomes the sum of the terms that unknown r of a group takes from the solved ones.
  template <class Lines, class S>
  RUV_INLINE void sum_solved(range group, range solved, const Lines& x, S* sums) const {
    for (range rest = group; rest.count > 0;) {
      const index i = rest.cut(Lines::sums_at_once, forward).first;
      const auto some = sum_of_products(level_groups, many<S, Lines::sums_at_once>{}, solved.count,
                                        a.block(i, solved.first), x.from_element(solved.first), {led_by_b, led_by_b});
      for (int r = 0; r < Lines::sums_at_once; ++r) sums[i - group.first + r] = some[r];
    }
  }

  // Solves for two or four neighbouring unknowns on the left, one after the other. Each one's sum begins with the terms
  // of the solved unknowns and goes on with those of the group. Only the term of the one just before may stand apart.
  template <class Lines>
  RUV_INLINE void solve_group(range group, range solved, const Lines& x) const {
    using S = decltype(x[0]);
    S sums[4];
    for (S& s : sums) s = S{};
    if (solved.count > 0) sum_solved(group, solved, x, sums);
    const leader leads = p.trans == op::conj_trans ? led_by_b : led_by_a;
    const index step = forward ? 1 : -1, first = forward ? group.first : group.end() - 1;
    // From here on unknowns of the group are numbered as they are solved.
    const op_matrix<const cplx> own(a.at(first, first), step * a.row_step, step * a.column_step);
    S found[4];
    unrolled<4>([&](auto v) {
      if (v >= group.count) return;
      const index i = first + v * step;
      const bool neighbour_apart = !unit && (!forward || v == group.count - 1);
      S s = sums[i - group.first], t = x[i];
      for (int u = 0; u < v; ++u) {
        const S term = factor_times(own.at(v, u), found[u], leads);
        if (neighbour_apart && u == v - 1)
          t = t - term;
        else
          s = s + term;
      }
      found[v] = finish(i, t - s, led_by_a, x);
    });
  }

  template <class Lines>
  RUV_INLINE void solve_on_left(const Lines& x) const {
    for (range open{0, p.n}; open.count > 0;) {
      const range solved = outside(open, forward, p.n);
      const range group = open.cut(open.count == 1 ? 1 : open.count < 4 ? 2 : 4, forward);
      if (group.count == 1)
        solve_one(group.first, solved, last_unknown_sum(p.trans), x);
      else
        solve_group(group, solved, x);
    }
  }
  // Each unknown is solved in all these lines before the next one, which would have to wait for it.
  template <class Lines>
  RUV_INLINE void solve_on_right(const Lines& lines, bool left_over) const {
    for (range open{0, p.n}; open.count > 0;) {
      const range solved = outside(open, forward, p.n);
      const index i = open.cut(1, forward).first;
      const summing sum = left_over ? left_over_sum(p, solved.count) : right_sum(p);
      lines.in_turn([&](const Lines& x) { solve_one(i, solved, sum, x); });
    }
  }

  // Stores the results, times alpha now that no unknown needs another one any more.
  template <class Lines>
  RUV_INLINE void put_results(const Lines& lines) const {
    const cplx by = alpha ? *alpha : cplx(1);
    lines.in_turn([&](const Lines& x) {
      for (index i = 0; i < p.n; ++i) x.put(i, alpha ? scaled_sum(x[i], by) : x[i]);
    });
  }
};

void solve_single_row(const triangular_problem<cplx>& p, cplx alpha) {
  if (p.unit == diag::unit) return each_number(p, [=](auto x) { return scaled_sum(x, alpha); });
  const cplx reciprocal = xdiv(cplx(1), p.factors()(0, 0));
  each_number(p, [=](auto x) { return scaled_sum(factor_times(&reciprocal, x, led_by_a), alpha); });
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
  const diagonal_block b{.p = p,
                         .a = unconjugated_factors(p, copy),
                         .reciprocals = reciprocals,
                         .alpha = alpha,
                         .forward = p.depends_on_earlier(),
                         .unit = p.unit == diag::unit};
  constexpr bool from_first = true;  // unknowns keep their numbers if the solve goes backwards
  if (p.at == side::left)
    return compute_on_left<largest_block>(p, from_first, [=](const auto& x) {
      b.solve_on_left(x);
      b.put_results(x);
    });
  // Rows of B go in fours. Up to three are left over: the last ones, but the first ones if the solve goes backwards.
  range fours{0, p.width};
  const range left_over = fours.cut(p.width % 4, !b.forward);
  compute_on_right<largest_block>(p, fours, left_over, from_first, [=](const auto& x, bool is_left_over) {
    b.solve_on_right(x, is_left_over);
    b.put_results(x);
  });
}

}  // namespace

void ztrsm(side at, uplo half, op trans, diag unit, index m, index n, cplx alpha, matrix<const cplx> a,
           matrix<cplx> b) {
  if (m <= 0 || n <= 0) return;
  if (alpha == cplx(0)) return scale(part::full, m, n, b, cplx(0));
  const auto whole = triangular_problem<cplx>::of_call(at, half, trans, unit, m, n, a, b);
  if (unit == diag::non_unit && has_subnormal_diagonal(whole))
    return trsm_without_blocks(whole, alpha, [=](cplx t, index n, strided<const cplx> c, strided<const cplx> x) {
      return grouped_sum(groups_of_last_unknown(trans), t, n, [=]<class V>(V s, index k) {
        const V factor = load<V>(c, k);
        return s - mul(load<V>(x, k), trans == op::conj_trans ? conj(factor) : factor);
      });
    });
  if (whole.n == 1) return solve_single_row(whole, alpha);
  constexpr frozen_blocks size{largest_block};
  if (size.hold_all_of(whole)) {
    cplx in_one_piece;  // alpha is soon read as a whole, and would wait for parts that were written one by one
    store(&in_one_piece, 0, one_number<cplx>(alpha));
    return solve_block(whole, &in_one_piece);  // also by 1, which shows with infinities
  }
  by_nested_blocks<task::solve>(whole, &size, 1, -cplx(1),
                                [](const triangular_problem<cplx>& p) { solve_block(p, nullptr); });
  scale_always(part::full, m, n, b, alpha);
}

}  // namespace ruv::RUV_LEVEL
