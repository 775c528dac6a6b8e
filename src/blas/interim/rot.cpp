#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void drot(index n, double* x, index incx, double* y, index incy, double c, double s) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  for (index i = 0; i < n; ++i) {
    const double u = xs[i], v = ys[i];
    xs[i] = plain_times(c, u) + plain_times(s, v);
    ys[i] = plain_times(c, v) - plain_times(s, u);
  }
}

void zdrot(index n, cplx* x, index incx, cplx* y, index incy, double c, double s) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  for (index i = 0; i < n; ++i) {
    const cplx u = xs[i], v = ys[i];
    xs[i] = plain_times(c, u) + plain_times(s, v);
    ys[i] = plain_times(c, v) - plain_times(s, u);
  }
}

void zrot(index n, cplx* x, index incx, cplx* y, index incy, double c, cplx s) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  for (index i = 0; i < n; ++i) {
    const cplx u = xs[i], v = ys[i];
    xs[i] = plain_times(c, u) + cmul(s, v);
    ys[i] = plain_times(c, v) - cmul(conj(s), u);
  }
}

}  // namespace ruv::RUV_LEVEL
