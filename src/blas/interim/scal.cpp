#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dscal(index n, double alpha, double* x, index incx) {
  const strided xs(x, n, incx);
  for (index i = 0; i < n; ++i) xs[i] = mul(alpha, xs[i]);
}

void zscal(index n, cplx alpha, cplx* x, index incx) {
  const strided xs(x, n, incx);
  for (index i = 0; i < n; ++i) xs[i] = mul(alpha, xs[i]);
}

void zdscal(index n, double alpha, cplx* x, index incx) {
  const strided xs(x, n, incx);
  for (index i = 0; i < n; ++i) xs[i] = {alpha * xs[i].re, alpha * xs[i].im};
}

}  // namespace ruv::RUV_LEVEL
