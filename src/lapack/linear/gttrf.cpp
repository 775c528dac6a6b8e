// Tridiagonal matrices: LU with interchanges of neighbouring rows, and the solve.
#include <cmath>
#include <numeric>

#include "core/blas.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/linear/linear.h"

namespace ruv {

int gttrf(index n, tridiagonal<double> a, int* pivots) {
  const auto [dl, d, du, du2] = a;
  std::iota(pivots, pivots + n, 1);
  for (index i = 0; i + 2 < n; ++i) du2[i] = 0;
  for (index i = 0; i + 1 < n; ++i) {
    if (std::fabs(d[i]) >= std::fabs(dl[i])) {
      if (d[i] != 0) {
        dl[i] /= d[i];
        d[i + 1] -= dl[i] * du[i];
      }
      continue;
    }
    const double factor = d[i] / dl[i], above = du[i];
    d[i] = dl[i];
    dl[i] = factor;
    du[i] = d[i + 1];
    d[i + 1] = above - factor * du[i];
    if (i + 2 < n) {
      du2[i] = du[i + 1];
      du[i + 1] = -factor * du2[i];
    }
    pivots[i] = static_cast<int>(i + 2);
  }
  for (index i = 0; i < n; ++i)
    if (d[i] == 0) return static_cast<int>(i + 1);
  return 0;
}

void gttrs(op trans, index n, index nrhs, tridiagonal<const double> f, const int* pivots, matrix<double> b) {
  if (n == 0 || nrhs == 0) return;
  // Small systems go column by column: the kernel divides differently for four and more.
  const index columns = tiny(n, nrhs) ? 1 : nrhs;
  for (index j = 0; j < nrhs; j += columns) gtts2(trans, n, columns, f.dl, f.d, f.du, f.du2, pivots, b.block(0, j));
}

}  // namespace ruv
