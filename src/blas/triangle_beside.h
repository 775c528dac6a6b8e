// What the products and the solves with a triangle and a whole matrix share: the triangle stands on the left or on the
// right of B, and both are cut into blocks.
#pragma once

#include "blas/add_columns.h"
#include "blas/triangular.h"

namespace ruv::RUV_LEVEL {

// A triangle op(A) beside B. It joins the rows of B if it stands on the left, the columns if on the right: the lines.
template <class T>
struct beside {
  side at;
  uplo half;
  op trans;
  diag unit;
  index lines, length;  // the order of the triangle, and how many elements a line has
  matrix<const T> a;
  matrix<T> b;

  RUV_INLINE beside(side at, uplo half, op trans, diag unit, index m, index n, matrix<const T> a, matrix<T> b)
      : at(at),
        half(half),
        trans(trans),
        unit(unit),
        lines(at == side::left ? m : n),
        length(at == side::left ? n : m),
        a(a),
        b(b) {}

  // Do lines take those before them, or those behind them?
  RUV_INLINE bool takes_from_before() const {
    return (at == side::left) != ((half == uplo::upper) == (trans == op::none));
  }
  // What line k contributes to line i is factors()(i, k) times it.
  RUV_INLINE op_matrix<const T> factors() const {
    const op_matrix<const T> of(a, trans);
    return at == side::left ? of : of.transposed();
  }
  RUV_INLINE matrix<T> part_of_b(index line, index along) const {
    return at == side::left ? b.block(line, along) : b.block(along, line);
  }
  RUV_INLINE beside part(range of_lines, range along) const {
    beside p = *this;
    p.lines = of_lines.count, p.length = along.count;
    p.a = a.block(of_lines.first, of_lines.first);
    p.b = part_of_b(of_lines.first, along.first);
    return p;
  }

  // Lines `to` take alpha times their share of the lines `from`, by one gemm.
  void add(range to, range from, T alpha) const {
    const matrix<const T> x{factors().at(to.first, from.first), a.ld}, y = part_of_b(from.first, 0);
    const matrix<T> c = part_of_b(to.first, 0);
    if (at == side::left)
      gemm(trans, op::none, to.count, length, from.count, alpha, x, y, T(1), c);
    else
      gemm(op::none, trans, length, to.count, from.count, alpha, y, x, T(1), c);
  }
};

// How many lines stand in a block, and how long a part of them is treated at once.
struct cut {
  index lines, length = all;
  bool adds_nothing = false;  // a product calls gemm even where no lines are left to take
};

// Cuts the triangle into blocks along its diagonal, as often as there are sizes, and calls diagonal(block) for the last
// ones. What joins a block to the other lines takes one gemm, whose shape decides how sums are formed: none may be
// merged, split or left out.
template <task What, class T, class Diagonal>
void by_blocks(const beside<T>& whole, const cut* sizes, int depth, T alpha, Diagonal diagonal) {
  if (depth == 0) return diagonal(whole);
  const bool forward = whole.takes_from_before() == (What == task::solve);
  for (const range along : blocks(whole.length, sizes->length)) {
    const beside<T> part = whole.part({0, whole.lines}, along);
    for (const range block : blocks(whole.lines, sizes->lines, forward)) {
      by_blocks<What>(part.part(block, {0, along.count}), sizes + 1, depth - 1, alpha, diagonal);
      const range rest = outside(block, !forward, whole.lines);
      if (What == task::multiply && (rest.count > 0 || sizes->adds_nothing))
        part.add(block, rest.count > 0 ? rest : range{0, 0}, alpha);
      if (What == task::solve && rest.count > 0) part.add(rest, block, alpha);
    }
  }
}

// A triangle on the right: column j takes alpha times its share of other columns, one after the other. In a walk that
// goes backwards a transposed triangle hands them over from the last to the first.
RUV_INLINE void add_columns_to(index j, range from, bool forward, const beside<double>& p, double alpha) {
  if (from.count == 0) return;
  const index step = forward || p.trans == op::none ? 1 : -1, first = step > 0 ? from.first : from.end() - 1;
  const op_matrix<const double> a = p.factors();
  add_in_turn<double>(p.length, from.count, alpha, {p.b.column(first), step * p.b.ld},
                      {a.at(j, from.first), from.count, step * a.column_step}, p.b.column(j));
}

}  // namespace ruv::RUV_LEVEL
