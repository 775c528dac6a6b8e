#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dcopy(index n, const double* x, index incx, double* y, index incy) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  for (index i = 0; i < n; ++i) ys[i] = xs[i];
}

void zcopy(index n, const cplx* x, index incx, cplx* y, index incy) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  for (index i = 0; i < n; ++i) ys[i] = xs[i];
}

void dswap(index n, double* x, index incx, double* y, index incy) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  for (index i = 0; i < n; ++i) std::swap(xs[i], ys[i]);
}

void zswap(index n, cplx* x, index incx, cplx* y, index incy) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  for (index i = 0; i < n; ++i) std::swap(xs[i], ys[i]);
}

}  // namespace ruv::RUV_LEVEL
