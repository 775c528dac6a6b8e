#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dger(index m, index n, double alpha, const double* x, index incx, const double* y, index incy, matrix<double> a) {
  if (m <= 0 || n <= 0 || alpha == double(0)) return;
  const strided xs(x, m, incx);
  const strided ys(y, n, incy);
  for (index j = 0; j < n; ++j)
    for (index i = 0; i < m; ++i) a(i, j) = madd(xs[i], mul(alpha, conj(ys[j])), a(i, j));
}

void zgerc(index m, index n, cplx alpha, const cplx* x, index incx, const cplx* y, index incy, matrix<cplx> a) {
  if (m <= 0 || n <= 0 || alpha == cplx(0)) return;
  const strided xs(x, m, incx);
  const strided ys(y, n, incy);
  for (index j = 0; j < n; ++j)
    for (index i = 0; i < m; ++i) a(i, j) = madd(xs[i], mul(alpha, conj(ys[j])), a(i, j));
}

void zgeru(index m, index n, cplx alpha, const cplx* x, index incx, const cplx* y, index incy, matrix<cplx> a) {
  if (m <= 0 || n <= 0 || alpha == cplx(0)) return;
  const strided xs(x, m, incx);
  const strided ys(y, n, incy);
  for (index j = 0; j < n; ++j)
    for (index i = 0; i < m; ++i) a(i, j) = madd(xs[i], mul(alpha, ys[j]), a(i, j));
}

}  // namespace ruv::RUV_LEVEL
