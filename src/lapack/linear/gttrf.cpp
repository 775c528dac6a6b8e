// Tridiagonal matrices: LU with interchanges of neighbouring rows, and the solve.
#include <cmath>
#include <numeric>

#include "core/blas.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/linear/linear.h"

namespace ruv {

int gttrf(index n, const tridiagonal<double>& a, int* pivots) {
  const auto [dl, d, du, du2] = a;
  std::iota(pivots, pivots + n, 1);
  for (index i = 0; i + 2 < n; ++i) du2[i] = 0;
  double pivot = n > 0 ? d[0] : 0;  // d[i], in a register: reading it back from memory would delay each row
  for (index i = 0; i + 1 < n; ++i) {
    double below = d[i + 1];
    if (std::fabs(pivot) >= std::fabs(dl[i])) {
      if (pivot != 0) {
        const double factor = dl[i] / pivot;
        dl[i] = factor;
        below -= factor * du[i];
      }
    } else {
      const double factor = pivot / dl[i], above = du[i];
      d[i] = dl[i];
      dl[i] = factor;
      du[i] = below;
      below = above - factor * below;
      if (i + 2 < n) {
        du2[i] = du[i + 1];
        du[i + 1] = -factor * du2[i];
      }
      pivots[i] = static_cast<int>(i + 2);
    }
    d[i + 1] = pivot = below;
  }
  for (index i = 0; i < n; ++i)
    if (d[i] == 0) return static_cast<int>(i + 1);
  return 0;
}

void gttrs(op trans, index n, index nrhs, const tridiagonal<const double>& f, const int* pivots, matrix<double> b) {
  if (n == 0 || nrhs == 0) return;
  // Small systems are solved column by column: given four columns or more, the kernel would multiply by reciprocals
  // instead of dividing, which is rounded differently.
  const index columns = tiny(n, nrhs) ? 1 : nrhs;
  for (index j = 0; j < nrhs; j += columns) gtts2(trans, n, columns, f.dl, f.d, f.du, f.du2, pivots, b.block(0, j));
}

}  // namespace ruv
