// Moves a block along the diagonal of a generalized Schur form, one exchange of neighbours after another. An exchange
// that would cost accuracy is refused, and leaves everything as it is.
#include "core/blas.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/generalized/exchange.h"

namespace ruv {
namespace {

// A rotation of two columns that brings (f, g) to (r, 0) or (0, r).
rotation<double> turn_columns(double f, double g) {
  const rotation<double> r = lartg(f, g);
  return {r.s, -r.c};
}
rotation<cplx> turn_columns(cplx f, cplx g) {
  const rotation<cplx> r = lartg(g, f);
  return {r.c, -conj(r.s)};
}

// Exchanges the eigenvalues j and j + 1. False: refused.
template <class T>
bool exchange(index n, index j, matrix<T> a, matrix<T> b, matrix<T> q, matrix<T> z) {
  block_pair<T, 2> blocks(2, a.block(j, j), b.block(j, j));
  const block_pair<T, 2> before = blocks;
  const double allowed = before.allowed();
  const matrix<T> s = blocks.s(), t = blocks.t();

  const T f = mul(s(1, 1), t(0, 0)) - mul(t(1, 1), s(0, 0)), g = mul(s(1, 1), t(0, 1)) - mul(t(1, 1), s(0, 1));
  const bool by_s = modulus(s(1, 1)) >= modulus(t(1, 1));
  const rotation<T> columns = turn_columns(f, g);
  for (const auto& x : {s, t}) rot(2, x.column(0), 1, x.column(1), 1, columns.c, columns.s);
  const rotation<T> rows = by_s ? lartg(s(0, 0), s(1, 0)) : lartg(t(0, 0), t(1, 0));
  for (const auto& x : {s, t}) rot(2, &x(0, 0), 2, &x(1, 0), 2, rows.c, rows.s);
  if (!(modulus(s(1, 0)) + modulus(t(1, 0)) <= allowed)) return false;

  block_pair<T, 2> back = blocks;
  for (const auto& x : {back.s(), back.t()}) {
    rot(2, x.column(0), 1, x.column(1), 1, columns.c, -columns.s);
    rot(2, &x(0, 0), 2, &x(1, 0), 2, rows.c, -rows.s);
  }
  if (!back.restores(before, allowed)) return false;

  for (const auto& x : {a, b}) {
    rot(j + 2, x.column(j), 1, x.column(j + 1), 1, columns.c, columns.s);
    rot(n - j, &x(j, j), x.ld, &x(j + 1, j), x.ld, rows.c, rows.s);
    x(j + 1, j) = T(0);
  }
  if (z) rot(n, z.column(j), 1, z.column(j + 1), 1, columns.c, columns.s);
  if (q) rot(n, q.column(j), 1, q.column(j + 1), 1, rows.c, conj(rows.s));
  return true;
}

}  // namespace

moved tgexc(index n, matrix<double> a, matrix<double> b, matrix<double> q, matrix<double> z, index from, index to,
            double* work) {
  return move_block(n, a, from, to, [&](index j, index n1, index n2) {
    return n1 == 1 && n2 == 1 ? exchange(n, j, a, b, q, z) : tgex2(n, j, n1, n2, a, b, q, z, work);
  });
}

int tgexc(index n, matrix<cplx> a, matrix<cplx> b, matrix<cplx> q, matrix<cplx> z, index from, index& to) {
  if (n <= 1 || from == to) return 0;
  const index step = from < to ? 1 : -1, last = from < to ? to - 1 : to;
  for (index j = from < to ? from : from - 1;; j += step) {
    const bool exchanged = exchange(n, j, a, b, q, z);
    if (!exchanged || j == last) {
      to = j;
      return !exchanged;
    }
  }
}

}  // namespace ruv
