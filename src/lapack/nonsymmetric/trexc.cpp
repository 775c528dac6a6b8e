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

constexpr double least_pivot = safe_minimum / precision;

// T11 X - X T22 = scale T12 for the blocks of d, not both of order 1. X is kept by columns.
struct small_solution {
  double scale = 1, x[4];
};

// One block of order 2: two unknowns.
small_solution solve2(const double (&a)[4], double b0, double b1, double smallest) {
  small_solution s;
  const index p = iamax(4, a, 1) - 1;
  double u11 = a[p];
  if (std::fabs(u11) <= smallest) u11 = smallest;
  const double u12 = a[p ^ 2], l21 = a[p ^ 1] / u11;
  double u22 = a[p ^ 3] - u12 * l21;
  if (std::fabs(u22) <= smallest) u22 = smallest;
  if (p & 1) std::swap(b0, b1);
  b1 -= l21 * b0;
  if (2 * least_pivot * std::fabs(b1) > std::fabs(u22) || 2 * least_pivot * std::fabs(b0) > std::fabs(u11)) {
    s.scale = 0.5 / std::fmax(std::fabs(b0), std::fabs(b1));
    b0 *= s.scale, b1 *= s.scale;
  }
  s.x[1] = b1 / u22;
  s.x[0] = b0 / u11 - u12 / u11 * s.x[1];
  if (p & 2) std::swap(s.x[0], s.x[1]);
  return s;
}

small_solution solve4(matrix<double> a, double (&b)[4], double smallest) {
  small_solution s;
  index places[3];
  for (index i = 0; i < 3; ++i) {
    double largest = 0;
    index row = i, column = i;
    for (index r = i; r < 4; ++r)
      for (index c = i; c < 4; ++c)
        if (std::fabs(a(r, c)) >= largest) largest = std::fabs(a(r, c)), row = r, column = c;
    if (row != i) {
      swap(4, &a(row, 0), 4, &a(i, 0), 4);
      std::swap(b[i], b[row]);
    }
    if (column != i) swap(4, a.column(column), 1, a.column(i), 1);
    places[i] = column;
    if (std::fabs(a(i, i)) < smallest) a(i, i) = smallest;
    for (index j = i + 1; j < 4; ++j) {
      a(j, i) /= a(i, i);
      b[j] -= a(j, i) * b[i];
      for (index k = i + 1; k < 4; ++k) a(j, k) -= a(j, i) * a(i, k);
    }
  }
  if (std::fabs(a(3, 3)) < smallest) a(3, 3) = smallest;
  bool large = false;
  double most = 0;
  for (index k = 0; k < 4; ++k) {
    large |= 8 * least_pivot * std::fabs(b[k]) > std::fabs(a(k, k));
    most = std::fmax(most, std::fabs(b[k]));
  }
  if (large) {
    s.scale = 0.125 / most;
    for (double& e : b) e *= s.scale;
  }
  for (index k = 4; k-- > 0;) {
    const double inverse = 1 / a(k, k);
    s.x[k] = b[k] * inverse;
    for (index j = k + 1; j < 4; ++j) s.x[k] -= inverse * a(k, j) * s.x[j];
  }
  for (index k = 3; k-- > 0;)
    if (places[k] != k) std::swap(s.x[k], s.x[places[k]]);
  return s;
}

small_solution solve(index n1, index n2, matrix<const double> d) {
  const matrix<const double> l = d, r = d.block(n1, n1), b = d.block(0, n1);
  if (n1 == 1 || n2 == 1) {
    double among = 0;  // the elements of both blocks, not what stands beside them
    for (index j = 0; j < n1 + n2; ++j)
      for (index i = 0; i < n1 + n2; ++i)
        if ((i < n1) == (j < n1)) among = std::fmax(among, std::fabs(d(i, j)));
    const double smallest = std::fmax(precision * among, least_pivot);
    if (n1 == 1) return solve2({l(0, 0) - r(0, 0), -r(0, 1), -r(1, 0), l(0, 0) - r(1, 1)}, b(0, 0), b(0, 1), smallest);
    return solve2({l(0, 0) - r(0, 0), l(1, 0), l(0, 1), l(1, 1) - r(0, 0)}, b(0, 0), b(1, 0), smallest);
  }
  double among = 0, a[16] = {}, right[] = {b(0, 0), b(1, 0), b(0, 1), b(1, 1)};
  const matrix<double> m{a, 4};
  for (index j = 0; j < 2; ++j)
    for (index i = 0; i < 2; ++i) among = std::fmax(among, std::fmax(std::fabs(l(i, j)), std::fabs(r(i, j))));
  for (index i = 0; i < 2; ++i)
    for (index j = 0; j < 2; ++j) m(i + 2 * j, i + 2 * j) = l(i, i) - r(j, j);
  m(0, 1) = m(2, 3) = l(0, 1), m(1, 0) = m(3, 2) = l(1, 0);
  m(0, 2) = m(1, 3) = -r(1, 0), m(2, 0) = m(3, 1) = -r(0, 1);
  return solve4(m, right, std::fmax(precision * among, least_pivot));
}

void turn(index n, matrix<double> t, matrix<double> q, index k, double c, double s) {
  if (k + 2 < n) rot(n - k - 2, &t(k, k + 2), t.ld, &t(k + 1, k + 2), t.ld, c, s);
  rot(k, t.column(k), 1, t.column(k + 1), 1, c, s);
  if (q.data) rot(n, q.column(k), 1, q.column(k + 1), 1, c, s);
}
void standardise(index n, matrix<double> t, matrix<double> q, index k) {
  const standard_form f = lanv2(t(k, k), t(k, k + 1), t(k + 1, k), t(k + 1, k + 1));
  turn(n, t, q, k, f.c, f.s);
}

// The blocks of orders n1 and n2 from row j on change places, unless T would suffer.
bool exchange(index n, matrix<double> t, matrix<double> q, index j, index n1, index n2) {
  if (j + n1 >= n) return true;
  if (n1 == 1 && n2 == 1) {
    const double upper = t(j, j), lower = t(j + 1, j + 1);
    const auto r = lartg(t(j, j + 1), lower - upper);
    turn(n, t, q, j, r.c, r.s);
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
  const small_solution s = solve(n1, n2, d);
  const auto size = [&](index r, index c) { return std::fabs(d(r, c)); };

  double u[3], v[3];
  if (n1 == 1) {
    u[0] = s.scale, u[1] = s.x[0], u[2] = s.x[1];
    const double tau = larfg(3, u[2], u, 1), kept = t(j, j);
    u[2] = 1;
    larfx3(side::left, 3, u, tau, d), larfx3(side::right, 3, u, tau, d);
    if (std::fmax(std::fmax(size(2, 0), size(2, 1)), std::fabs(d(2, 2) - unit * kept)) > allowed) return false;
    larfx3(side::left, n - j, u, tau, t.block(j, j)), larfx3(side::right, j + 2, u, tau, t.block(0, j));
    t(j + 2, j) = t(j + 2, j + 1) = 0, t(j + 2, j + 2) = kept;
    if (q.data) larfx3(side::right, n, u, tau, q.block(0, j));
  } else {
    u[0] = -s.x[0], u[1] = -s.x[1], u[2] = s.scale;
    const double tau = larfg(3, u[0], u + 1, 1);
    u[0] = 1;
    larfx3(side::left, order, u, tau, d), larfx3(side::right, order, u, tau, d);
    if (n2 == 1) {
      const double kept = t(j + 2, j + 2);
      if (std::fmax(std::fmax(size(1, 0), size(2, 0)), std::fabs(d(0, 0) - unit * kept)) > allowed) return false;
      larfx3(side::right, j + 3, u, tau, t.block(0, j)), larfx3(side::left, n - j - 1, u, tau, t.block(j, j + 1));
      t(j, j) = kept, t(j + 1, j) = t(j + 2, j) = 0;
      if (q.data) larfx3(side::right, n, u, tau, q.block(0, j));
    } else {
      const double along = -tau * (s.x[2] + u[1] * s.x[3]);
      v[0] = -along * u[1] - s.x[3], v[1] = -along * u[2], v[2] = s.scale;
      const double tau2 = larfg(3, v[0], v + 1, 1);
      v[0] = 1;
      larfx3(side::left, 4, v, tau2, d.block(1, 0)), larfx3(side::right, 4, v, tau2, d.block(0, 1));
      if (std::fmax(std::fmax(size(2, 0), size(2, 1)), std::fmax(size(3, 0), size(3, 1))) > allowed) return false;
      larfx3(side::left, n - j, u, tau, t.block(j, j)), larfx3(side::right, j + 4, u, tau, t.block(0, j));
      larfx3(side::left, n - j, v, tau2, t.block(j + 1, j)), larfx3(side::right, j + 4, v, tau2, t.block(0, j + 1));
      t(j + 2, j) = t(j + 2, j + 1) = t(j + 3, j) = t(j + 3, j + 1) = 0;
      if (q.data) larfx3(side::right, n, u, tau, q.block(0, j)), larfx3(side::right, n, v, tau2, q.block(0, j + 1));
    }
  }
  if (n2 == 2) standardise(n, t, q, j);
  if (n1 == 2) standardise(n, t, q, j + n2);
  return true;
}

}  // namespace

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
    if (k + 2 < n) rot(n - k - 2, &t(k, k + 2), t.ld, &t(k + 1, k + 2), t.ld, r.c, r.s);
    rot(k, t.column(k), 1, t.column(k + 1), 1, r.c, conj(r.s));
    t(k, k) = lower, t(k + 1, k + 1) = upper;
    if (q.data) rot(n, q.column(k), 1, q.column(k + 1), 1, r.c, conj(r.s));
  }
  return {from, to, false};
}

}  // namespace ruv
