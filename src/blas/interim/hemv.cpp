#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dsymv(uplo half, index n, double alpha, matrix<const double> a, const double* x, index incx, double beta,
           double* y, index incy) {
  if (n <= 0) return;
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  plain_product<double>(
      1, n, alpha, plain_hermitian<double>{a, half}, [&](index l, index) { return xs[l]; }, beta,
      [&](index i, index) -> double& { return ys[i]; },
      [=](index) {
        return range{0, n};
      });
}

void zhemv(uplo half, index n, cplx alpha, matrix<const cplx> a, const cplx* x, index incx, cplx beta, cplx* y,
           index incy) {
  if (n <= 0) return;
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  plain_product<cplx>(
      1, n, alpha, plain_hermitian<cplx>{a, half}, [&](index l, index) { return xs[l]; }, beta,
      [&](index i, index) -> cplx& { return ys[i]; },
      [=](index) {
        return range{0, n};
      });
}

}  // namespace ruv::RUV_LEVEL
