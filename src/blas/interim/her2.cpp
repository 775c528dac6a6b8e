#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dsyr2(uplo half, index n, double alpha, const double* x, index incx, const double* y, index incy,
           matrix<double> a) {
  if (n <= 0 || alpha == double(0)) return;
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  for (index j = 0; j < n; ++j)
    for (index i = half == uplo::upper ? 0 : j; i < (half == uplo::upper ? j + 1 : n); ++i)
      a(i, j) = real_on_diagonal(
          i == j, a(i, j) + mul(mul(alpha, xs[i]), conj(ys[j])) + mul(mul(conj(alpha), ys[i]), conj(xs[j])));
}

void zher2(uplo half, index n, cplx alpha, const cplx* x, index incx, const cplx* y, index incy, matrix<cplx> a) {
  if (n <= 0 || alpha == cplx(0)) return;
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  for (index j = 0; j < n; ++j)
    for (index i = half == uplo::upper ? 0 : j; i < (half == uplo::upper ? j + 1 : n); ++i)
      a(i, j) = real_on_diagonal(
          i == j, a(i, j) + mul(mul(alpha, xs[i]), conj(ys[j])) + mul(mul(conj(alpha), ys[i]), conj(xs[j])));
}

}  // namespace ruv::RUV_LEVEL
