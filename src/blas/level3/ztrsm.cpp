// Solves op(A) X = alpha B or X op(A) = alpha B for a complex triangular A; X replaces B.
#include "blas/complex_sides.h"
#include "blas/level3/trsm_plain.h"
#include "blas/scale.h"

namespace ruv::RUV_LEVEL {
namespace {

constexpr index largest_block = 32;

// How the sums of some sides are formed. `bare` ones start with their first term.
struct summing {
  dealt how;
  leads by;
  bool bare = false;
  lead_by quotient = lead_by::factor;
};
constexpr lead_by factor = lead_by::factor, element = lead_by::element;
constexpr dealt last_deal =
    per_level(dealt::runs, dealt::runs, dealt::runs, dealt::runs, dealt::runs, dealt::eights, dealt::eights_twos);

// A triangle on the left: the last unknown of an odd number is summed on its own.
summing left_sum(op trans, bool last) {
  if (!last) return {usual_deal, {element, element}};
  if (trans == op::none) return {last_deal, {element, element}};
  if (trans == op::trans) return {fused ? dealt::fours : last_deal, {factor, factor}};
  return {lanes == 4 ? dealt::fours : dealt::singly, {element, element}};
}
// On the right: rows of B in groups of four, and those that are left.
summing group_sum(const beside<cplx>& p) {
  const bool plain = p.trans == op::none, conjugated = p.trans == op::conj_trans;
  const bool lower_unit = p.half == uplo::lower && p.unit == diag::unit;
  return {usual_deal,
          {conjugated && lower_unit ? element : factor, conjugated || (plain && lower_unit) ? element : factor}};
}
summing lone_sum(const beside<cplx>& p, index terms) {
  const bool plain = p.trans == op::none, conjugated = p.trans == op::conj_trans;
  const dealt how = lanes == 4 ? (conjugated ? dealt::eights_twos : last_deal) : plain ? last_deal : dealt::singly;
  if (p.lines < 3 || p.lines > 5) return {how, {plain ? factor : element, element}};
  // Blocks of three to five unknowns add singly, unless there are four terms for sums that deal in twos.
  const bool deals = terms == 4 && how == dealt::eights_twos;
  return {deals ? how : dealt::singly, {plain && terms == 4 ? factor : element, element}, terms > 0 && !deals, element};
}

// A block along the diagonal of the triangle.
struct block {
  const beside<cplx>& p;
  bool forward, unit;
  cplx factors[largest_block][largest_block], reciprocals[largest_block];

  explicit block(const beside<cplx>& p) : p(p), forward(p.takes_from_before()), unit(p.unit == diag::unit) {
    const op_matrix<const cplx> a = p.factors();
    for (index i = 0; i < p.lines; ++i) {
      for (index k = forward ? 0 : i + 1; k < (forward ? i : p.lines); ++k) factors[i][k] = a(i, k);
      if (!unit) reciprocals[i] = xdiv(cplx(1), a(i, i));
    }
  }

  // The next unknowns, in the order in which they are solved, each freed from the `solved` ones and from those before
  // it. Where there is a diagonal, some subtract the term of their neighbour apart from the sum of the others.
  RUV_INLINE void solve_group(range group, range solved, const summing& sum, sides* x) const {
    const auto member = [&](index v) { return forward ? group.first + v : group.end() - 1 - v; };
    for (index v = 0; v < group.count; ++v) {
      const index i = member(v);
      const auto term = [&](index u) {
        const index k = member(u);
        return times(&factors[i][k], x[k], p.trans == op::conj_trans ? element : factor);
      };
      const bool apart = !unit && v > 0 && (!forward || v == group.count - 1);
      const double start = sum.bare ? -0.0 : 0.0;
      sides s = sum_of_products(sum.how, sides(start, start), solved.count, &factors[i][solved.first], x + solved.first,
                                sum.by);
      for (index u = 0; u < v - apart; ++u) s = s + term(u);
      const sides t = (apart ? x[i] - term(v - 1) : x[i]) - s;
      x[i] = unit ? t : times(&reciprocals[i], t, sum.quotient);
    }
  }

  void solve(range of, bool lone) const {
    const bool left = p.at == side::left;
    sides x[largest_block];
    gather(p, of, true, x);
    for (range open{0, p.lines}; open.count > 0;) {
      const range solved = outside(open, forward, p.lines);
      const range group = open.cut(!left || open.count == 1 ? 1 : open.count < 4 ? 2 : 4, forward);
      solve_group(group, solved,
                  left   ? left_sum(p.trans, group.count == 1)
                  : lone ? lone_sum(p, solved.count)
                         : group_sum(p),
                  x);
    }
    scatter(p, of, true, x);
  }
};

void solve_block(const beside<cplx>& p) {
  const block b(p);
  range groups{0, p.length}, lone = groups.cut(p.at == side::left ? 0 : p.length % 4, !b.forward);
  while (groups.count > 0) b.solve(groups.cut(at_most(groups.count, lanes), true), false);
  while (lone.count > 0) b.solve(lone.cut(at_most(lone.count, lanes), true), true);
}

}  // namespace

void ztrsm(side at, uplo half, op trans, diag unit, index m, index n, cplx alpha, matrix<const cplx> a,
           matrix<cplx> b) {
  if (m <= 0 || n <= 0) return;
  if (alpha == cplx(0)) return scale(part::full, m, n, b, cplx(0));
  const beside<cplx> whole(at, half, trans, unit, m, n, a, b);
  if (unit == diag::non_unit && has_subnormal_diagonal(whole))
    return trsm_plain(whole, alpha, [=](cplx t, index n, strided<const cplx> c, strided<const cplx> x) {
      return dealt_sum(left_sum(trans, true).how, t, n, [=]<class V>(V s, index k) {
        const V factor = load<V>(c, k);
        return s - mul(load<V>(x, k), trans == op::conj_trans ? conj(factor) : factor);
      });
    });
  constexpr cut size{largest_block};
  by_blocks<task::solve>(whole, &size, 1, -cplx(1), solve_block);
  scale_always(part::full, m, n, b, alpha);  // by 1 as well: it shows with infinities
}

}  // namespace ruv::RUV_LEVEL
