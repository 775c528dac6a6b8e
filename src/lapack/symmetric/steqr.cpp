// Eigenvalues and vectors of a symmetric tridiagonal matrix by implicit QL and QR steps.
#include "core/blas.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/symmetric/blocks.h"
#include "lapack/symmetric/symmetric.h"

namespace ruv {
namespace {

// One step over rows first to m. The rotations go where the elements are that they belong to.
void sweep(const tridiagonal::walk& b, index m, double* cosines, double* sines) {
  double* const d = b.d;
  const index l = b.first, to = b.to;
  const double half = (d[l + to] - d[l]) / (2 * b.beside(l)), length = lapy2(half, 1);
  double g = d[m] - d[l] + b.beside(l) / (half >= 0 ? half + length : half - length), s = 1, c = 1, p = 0;
  for (index i = m - to;; i -= to) {
    const double f = s * b.beside(i), h = c * b.beside(i);
    const auto turn = lartg(g, f);
    c = turn.c, s = turn.s;
    if (i != m - to) b.beside(i + to) = turn.r;
    g = d[i + to] - p;
    const double r = (d[i] - g) * s + 2 * c * h;
    p = s * r;
    d[i + to] = g + p;
    g = c * r - h;
    cosines[b.between(i)] = c, sines[b.between(i)] = to > 0 ? -s : s;
    if (i == l) break;
  }
  d[l] -= p;
  b.beside(l) = g;
}

}  // namespace

template <class T>
void sort_pairs(index n, double* d, matrix<T> z) {
  for (index i = 0; i < n - 1; ++i) {
    index least = i;
    for (index j = i + 1; j < n; ++j)
      if (d[j] < d[least]) least = j;
    if (least == i) continue;
    std::swap(d[i], d[least]);
    swap(n, z.column(i), 1, z.column(least), 1);
  }
}
template void sort_pairs(index, double*, matrix<double>);
template void sort_pairs(index, double*, matrix<cplx>);

template <class T>
int steqr(index n, double* d, double* e, matrix<T> z, double* work) {
  if (n == 0) return 0;
  laset(part::full, n, n, T(0), T(1), z);
  if (n == 1) return 0;
  double *const cosines = work, *const sines = work + n - 1;
  // A 0 splits beside a NaN, too.
  const auto splits = [](double x, double above, double below) {
    return x == 0 || tridiagonal::negligible(x, above, below);
  };
  const int left =
      tridiagonal::each_block(n, d, e, splits, [&](tridiagonal::walk b, double norm, index& sweeps, index most) {
        // Products in a sweep underflow where the norm is large: such elements would never become smaller.
        const double tiny = safe_minimum * (norm > 1 ? norm : 1);
        while (!b.done()) {
          const index m = b.end([=](double x, double above, double below) {
            return x * x <= rounding * rounding * std::fabs(above) * std::fabs(below) + tiny;
          });
          const index top = b.to > 0 ? b.first : m;
          if (m == b.first) {
            b.first += b.to;
          } else if (m == b.first + b.to) {
            const auto [values, c, s] = laev2(b.d[top], b.e[top], b.d[top + 1]);
            lasr(side::right, b.to < 0, n, 2, &c, &s, z.block(0, top));
            b.d[top] = values.larger, b.d[top + 1] = values.smaller, b.e[top] = 0;
            b.first += 2 * b.to;
          } else {
            if (sweeps == most) return;
            ++sweeps;
            sweep(b, m, cosines, sines);
            lasr(side::right, b.to < 0, n, (m - b.first) * b.to + 1, cosines + top, sines + top, z.block(0, top));
          }
        }
      });
  if (left == 0) sort_pairs(n, d, z);
  return left;
}
template int steqr(index, double*, double*, matrix<double>, double*);
template int steqr(index, double*, double*, matrix<cplx>, double*);

}  // namespace ruv
