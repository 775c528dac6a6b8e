#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

double dasum(index n, const double* x, index incx) {
  const strided xs(x, n, incx);
  double s = 0;
  for (index i = 0; i < n; ++i) s += plain_abs(xs[i]);
  return s;
}

double dzasum(index n, const cplx* x, index incx) {
  const strided xs(x, n, incx);
  double s = 0;
  for (index i = 0; i < n; ++i) s += plain_abs(xs[i]);
  return s;
}

}  // namespace ruv::RUV_LEVEL
