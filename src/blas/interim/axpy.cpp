#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void zaxpy(index n, cplx alpha, const cplx* x, index incx, cplx* y, index incy) {
  const strided xs(x, n, incx);
  const strided ys(y, n, incy);
  if (!(alpha == cplx(0)))
    for (index i = 0; i < n; ++i) ys[i] = madd(alpha, xs[i], ys[i]);
}

}  // namespace ruv::RUV_LEVEL
