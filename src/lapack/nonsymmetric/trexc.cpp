// Exchanges neighbouring diagonal blocks of a Schur form by rotations and reflectors. The first columns of either turn
// into a basis of the space that belongs to the lower block: (-X; 1) with T11 X - X T22 = T12.
#include <utility>

#include "core/blas.h"
#include "lapack/auxiliary/norms.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/nonsymmetric/nonsymmetric.h"
#include "lapack/orthogonal/orthogonal.h"

namespace ruv {
namespace {

// Rows k and k + 1 and the columns of that number, but for the diagonal block itself.
template <class T>
void turn(index n, matrix<T> t, index k, double c, T s, index rows, matrix<T> q) {
  if (k + 2 < n) rot(n - k - 2, &t(k, k + 2), t.ld, &t(k + 1, k + 2), t.ld, c, s);
  rot(k, t.column(k), 1, t.column(k + 1), 1, c, conj(s));
  if (q) rot(rows, q.column(k), 1, q.column(k + 1), 1, c, conj(s));
}

// The blocks of orders n1 and n2 from row j on change places, unless T would suffer.
bool exchange(index n, matrix<double> t, matrix<double> q, index j, index n1, index n2) {
  if (j + n1 >= n) return true;
  if (n1 == 1 && n2 == 1) {
    const double upper = t(j, j), lower = t(j + 1, j + 1);
    const auto r = lartg(t(j, j + 1), lower - upper);
    turn(n, t, j, r.c, r.s, n, q);
    t(j, j) = lower, t(j + 1, j + 1) = upper;
    return true;
  }
  const index order = n1 + n2;
  double copied[16] = {}, unit = 1;
  const matrix<double> d{copied, 4};
  double norm = lange<double>(norm::largest, order, order, t.block(j, j));
  if (norm < 0x1p-900) unit = 0x1p900;  // the floors below are for numbers of ordinary size
  norm *= unit;
  for (index c = 0; c < order; ++c)
    for (index r = 0; r < order; ++r) d(r, c) = unit * t(j + r, j + c);
  const double allowed = std::fmax(10 * precision * norm, least_pivot);
  const small_sylvester s = lasy2(op::none, op::none, -1, n1, n2, d, d.block(n1, n1), d.block(0, n1));
  const auto size = [&](index r, index c) { return std::fabs(d(r, c)); };

  double u[3], v[3];
  if (n1 == 1) {
    u[0] = s.scale, u[1] = s.x[0], u[2] = s.x[1];
    const double tau = larfg(3, u[2], u, 1), kept = t(j, j);
    u[2] = 1;
    larfx(side::left, 3, 3, u, tau, d), larfx(side::right, 3, 3, u, tau, d);
    if (std::fmax(std::fmax(size(2, 0), size(2, 1)), std::fabs(d(2, 2) - unit * kept)) > allowed) return false;
    larfx(side::left, 3, n - j, u, tau, t.block(j, j)), larfx(side::right, 3, j + 2, u, tau, t.block(0, j));
    t(j + 2, j) = t(j + 2, j + 1) = 0, t(j + 2, j + 2) = kept;
    if (q) larfx(side::right, 3, n, u, tau, q.block(0, j));
  } else {
    u[0] = -s.x[0], u[1] = -s.x[1], u[2] = s.scale;
    const double tau = larfg(3, u[0], u + 1, 1);
    u[0] = 1;
    larfx(side::left, 3, order, u, tau, d), larfx(side::right, 3, order, u, tau, d);
    if (n2 == 1) {
      const double kept = t(j + 2, j + 2);
      if (std::fmax(std::fmax(size(1, 0), size(2, 0)), std::fabs(d(0, 0) - unit * kept)) > allowed) return false;
      larfx(side::right, 3, j + 3, u, tau, t.block(0, j)), larfx(side::left, 3, n - j - 1, u, tau, t.block(j, j + 1));
      t(j, j) = kept, t(j + 1, j) = t(j + 2, j) = 0;
      if (q) larfx(side::right, 3, n, u, tau, q.block(0, j));
    } else {
      const double along = -tau * (s.x[2] + u[1] * s.x[3]);
      v[0] = -along * u[1] - s.x[3], v[1] = -along * u[2], v[2] = s.scale;
      const double tau2 = larfg(3, v[0], v + 1, 1);
      v[0] = 1;
      larfx(side::left, 3, 4, v, tau2, d.block(1, 0)), larfx(side::right, 3, 4, v, tau2, d.block(0, 1));
      if (std::fmax(std::fmax(size(2, 0), size(2, 1)), std::fmax(size(3, 0), size(3, 1))) > allowed) return false;
      larfx(side::left, 3, n - j, u, tau, t.block(j, j)), larfx(side::right, 3, j + 4, u, tau, t.block(0, j));
      larfx(side::left, 3, n - j, v, tau2, t.block(j + 1, j)), larfx(side::right, 3, j + 4, v, tau2, t.block(0, j + 1));
      t(j + 2, j) = t(j + 2, j + 1) = t(j + 3, j) = t(j + 3, j + 1) = 0;
      if (q) larfx(side::right, 3, n, u, tau, q.block(0, j)), larfx(side::right, 3, n, v, tau2, q.block(0, j + 1));
    }
  }
  if (n2 == 2) standardise(n, t, j, n, q);
  if (n1 == 2) standardise(n, t, j + n2, n, q);
  return true;
}

}  // namespace

standard_form standardise(index n, matrix<double> t, index k, index rows, matrix<double> q) {
  const standard_form f = lanv2(t(k, k), t(k, k + 1), t(k + 1, k), t(k + 1, k + 1));
  turn(n, t, k, f.c, f.s, rows, q);
  return f;
}

template <>
moved trexc(index n, matrix<double> t, matrix<double> q, index from, index to) {
  return move_block(n, t, from, to, [&](index j, index n1, index n2) { return exchange(n, t, q, j, n1, n2); });
}

template <>
moved trexc(index n, matrix<cplx> t, matrix<cplx> q, index from, index to) {
  const bool down = from < to;
  for (index here = from; here != to; here += down ? 1 : -1) {
    const index k = down ? here : here - 1;
    const cplx upper = t(k, k), lower = t(k + 1, k + 1);
    const auto r = lartg(t(k, k + 1), lower - upper);
    turn(n, t, k, r.c, r.s, n, q);
    t(k, k) = lower, t(k + 1, k + 1) = upper;
  }
  return {from, to, false};
}

}  // namespace ruv
