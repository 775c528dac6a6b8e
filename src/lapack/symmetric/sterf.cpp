// Eigenvalues of a symmetric tridiagonal matrix by QL and QR steps without square roots: they work on the squares of
// the elements beside the diagonal.
#include "lapack/auxiliary/sorting.h"
#include "lapack/symmetric/blocks.h"
#include "lapack/symmetric/symmetric.h"

namespace ruv {
namespace {

void sweep(const tridiagonal::walk& b, index m) {
  double* const d = b.d;
  const index l = b.first, to = b.to;
  const double root = std::sqrt(b.beside(l)), half = (d[l + to] - d[l]) / (2 * root), length = lapy2(half, 1);
  const double shift = d[l] - root / (half + (half < 0 ? -length : length));
  double c = 1, s = 0, gamma = d[m] - shift, p = gamma * gamma;
  for (index i = m - to;; i -= to) {
    const double square = b.beside(i), r = p + square, before = c, last_gamma = gamma, alpha = d[i];
    if (i != m - to) b.beside(i + to) = s * r;
    c = p / r, s = square / r;
    gamma = c * (alpha - shift) - s * last_gamma;
    d[i + to] = last_gamma + (alpha - gamma);
    // Subnormal numbers have no correct digits left to divide.
    const bool lost = c < safe_minimum || (c < 0x1p-150 && gamma * gamma < safe_minimum);
    p = lost ? before * square : gamma * gamma / c;
    if (i == l) break;
  }
  b.beside(l) = s * p;
  d[l] = shift + gamma;
}

}  // namespace

int sterf(index n, double* d, double* e) {
  if (n <= 1) return 0;
  const int left = tridiagonal::each_block(
      n, d, e, tridiagonal::negligible, [](tridiagonal::walk b, double, index& sweeps, index most) {
        for (index i = b.top; i < b.bottom; ++i) b.e[i] *= b.e[i];
        while (!b.done()) {
          const index m = b.split([](double square, double x, double y) {
            return std::fabs(square) <= rounding * rounding * std::fabs(x * y);
          });
          if (m == b.first) {
            b.first += b.to;
          } else if (m == b.first + b.to) {
            const auto [larger, smaller] = lae2(b.d[b.first], std::sqrt(b.beside(b.first)), b.d[m]);
            b.d[b.first] = larger, b.d[m] = smaller, b.beside(b.first) = 0;
            b.first += 2 * b.to;
          } else {
            if (sweeps == most) return;
            ++sweeps;
            sweep(b, m);
          }
        }
      });
  if (left == 0) lasrt(sequence::ascending, n, d);
  return left;
}

}  // namespace ruv
