// Exchanges two neighbouring diagonal blocks of a real generalized Schur form, one of order 2 at least. With the
// solution of A11 R - L A22 = A12, B11 R - L B22 = B12 the first columns of Q and the last rows of Z^T are known:
// (-L; 1) and (1 R).
#include "core/blas.h"
#include "lapack/auxiliary/matrices.h"
#include "lapack/generalized/exchange.h"
#include "lapack/generalized/sylvester.h"
#include "lapack/orthogonal/panels.h"

namespace ruv {
namespace {

struct small_matrix {
  alignas(64) double elements[16] = {};
  operator matrix<double>() { return {elements, 4}; }
};

// x := op(f) x, or x op(f), for an m by n matrix. work: m n elements.
void transform(side at, op trans, index m, index n, matrix<const double> f, matrix<double> x, double* work) {
  const matrix<double> product{work, m};
  if (at == side::left)
    gemm(trans, op::none, m, n, m, 1.0, f, x, 0.0, product);
  else
    gemm(op::none, trans, m, n, n, 1.0, x, f, 0.0, product);
  lacpy(part::full, m, n, product, x);
}

// left^T (S, T) right^T has the blocks in their new order, but for rounding errors in the lower left corner of S.
struct candidate {
  block_pair<double, 4> blocks;
  small_matrix left, right;
};

// Makes T triangular again, from one of its sides. Returns the length of what S has in its corner.
double finish(side at, index n1, index n2, candidate& c) {
  const index m = n1 + n2;
  const matrix<double> s = c.blocks.s(), t = c.blocks.t(), left = c.left, right = c.right;
  double tau[4], work[4];
  if (at == side::right) {
    gerq2(m, m, t, tau, work);
    orm2<double>(direction::backward, along::rows, side::right, op::trans, m, m, m, t, tau, s, work);
    orm2<double>(direction::backward, along::rows, side::left, op::none, m, m, m, t, tau, right, work);
  } else {
    geqr2(m, m, t, tau, work);
    orm2<double>(direction::forward, along::columns, side::left, op::trans, m, m, m, t, tau, s, work);
    orm2<double>(direction::forward, along::columns, side::right, op::none, m, m, m, t, tau, left, work);
  }
  return lange<double>(norm::frobenius, n1, n2, s.block(n2, 0));
}

// Finds S and T with their blocks exchanged, and both factors. False: that would cost accuracy.
bool find(index n1, index n2, candidate& found) {
  const index m = n1 + n2;
  const block_pair<double, 4> before = found.blocks;
  const double allowed = before.allowed();
  const matrix<double> s = found.blocks.s(), t = found.blocks.t(), left = found.left, right = found.right;
  double tau[4], work[16];
  int starts[10];

  const matrix<double> r = right.block(n2, n1);
  lacpy(part::full, n1, n2, s.block(0, n1), r);
  lacpy(part::full, n1, n2, t.block(0, n1), left);
  const double scale = tgsyl(op::none, {n1, n2, s, s.block(n1, n1), r, t, t.block(n1, n1), left}, starts).scale;
  for (index j = 0; j < n2; ++j) scal(n1, -1.0, left.column(j), 1), left(n1 + j, j) = scale;
  geqr2(m, n2, left, tau, work), org2(direction::forward, along::columns, m, m, n2, left, tau, work);
  for (index j = 0; j < n1; ++j) right(n2 + j, j) = scale;
  gerq2(n1, m, right.block(n2, 0), tau, work), org2(direction::backward, along::rows, m, m, n1, right, tau, work);
  for (const matrix<double>& x : {s, t})
    transform(side::left, op::trans, m, m, left, x, work), transform(side::right, op::trans, m, m, right, x, work);

  candidate other = found;
  const double rest = finish(side::right, n1, n2, found), other_rest = finish(side::left, n1, n2, other);
  if (other_rest <= rest && other_rest <= allowed)
    found = other;
  else if (!(rest < allowed))
    return false;
  laset<double>(part::lower, m - 1, m - 1, 0, 0, t.block(1, 0));

  block_pair<double, 4> back = found.blocks;
  for (const matrix<double>& x : {back.s(), back.t()})
    transform(side::left, op::none, m, m, left, x, work), transform(side::right, op::none, m, m, right, x, work);
  laset<double>(part::full, n1, n2, 0, 0, s.block(n2, 0));
  return back.restores(before, allowed);
}

}  // namespace

bool tgex2(index n, index j, index n1, index n2, matrix<double> a, matrix<double> b, matrix<double> q, matrix<double> z,
           double* work) {
  const index m = n1 + n2, behind = j + m;
  const matrix<double> a_block = a.block(j, j), b_block = b.block(j, j);
  candidate found{{m, a_block, b_block}, {}, {}};
  if (!find(n1, n2, found)) return false;
  found.blocks.scale(-found.blocks.s_exponent, -found.blocks.t_exponent);
  lacpy(part::full, m, m, found.blocks.s(), a_block);
  lacpy(part::full, m, m, found.blocks.t(), b_block);

  // The blocks of order 2 in their standard form, and what stands above the lower of them.
  small_matrix rows, columns;
  const matrix<double> w = rows, v = columns, left = found.left, right = found.right;
  for (const range block : {range{0, n2}, range{n2, n1}}) {
    const index i = block.first;
    w(i, i) = v(i, i) = 1;
    if (block.count == 1) continue;
    const standard_pair form = lagv2(a_block.block(i, i), b_block.block(i, i));
    for (const auto& [x, r] : {std::pair{w, form.left}, {v, form.right}})
      x(i, i) = x(i + 1, i + 1) = r.c, x(i + 1, i) = r.s, x(i, i + 1) = -r.s;
  }
  for (const matrix<double>& x : {a_block, b_block}) {
    transform(side::left, op::trans, n2, n1, w, x.block(0, n2), work);
    transform(side::right, op::none, n2, n1, v.block(n2, n2), x.block(0, n2), work);
  }
  transform(side::right, op::none, m, m, w, left, work);
  transform(side::left, op::trans, m, m, right, v, work);

  if (q) transform(side::right, op::none, n, m, left, q.block(0, j), work);
  if (z) transform(side::right, op::none, n, m, v, z.block(0, j), work);
  for (const matrix<double>& x : {a, b}) {
    if (behind < n) transform(side::left, op::trans, m, n - behind, left, x.block(j, behind), work);
    if (j > 0) transform(side::right, op::none, j, m, v, x.block(0, j), work);
  }
  return true;
}

}  // namespace ruv
