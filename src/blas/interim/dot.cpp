#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

double ddot(index n, const double* x, index incx, const double* y, index incy) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  double s(0);
  for (index i = 0; i < n; ++i) s = madd(conj(xs[i]), ys[i], s);
  return s;
}

cplx zdotc(index n, const cplx* x, index incx, const cplx* y, index incy) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  cplx s(0);
  for (index i = 0; i < n; ++i) s = madd(conj(xs[i]), ys[i], s);
  return s;
}

cplx zdotu(index n, const cplx* x, index incx, const cplx* y, index incy) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  cplx s(0);
  for (index i = 0; i < n; ++i) s = madd(xs[i], ys[i], s);
  return s;
}

}  // namespace ruv::RUV_LEVEL
