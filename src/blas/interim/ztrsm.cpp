#include "blas/interim/plain.h"
namespace ruv::RUV_LEVEL {
void ztrsm(side at, uplo half, op trans, diag unit, index m, index n, cplx alpha, matrix<const cplx> a,
           matrix<cplx> b) {
  if (m <= 0 || n <= 0) return;
  for (index j = 0; j < n; ++j)
    for (index i = 0; i < m; ++i) b(i, j) = alpha == cplx(0) ? cplx(0) : mul(alpha, b(i, j));
  if (alpha == cplx(0)) return;
  const plain_triangle<cplx> t{triangle<const cplx>::full(a), half, trans, unit};
  if (at == side::left)
    for (index j = 0; j < n; ++j) plain_solve(t, m, all, strided<cplx>(b.column(j), m, 1));
  else
    for (index i = 0; i < m; ++i) plain_solve_right(t, n, strided<cplx>(&b(i, 0), n, b.ld));
}

}  // namespace ruv::RUV_LEVEL
