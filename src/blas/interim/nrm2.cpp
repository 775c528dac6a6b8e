#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

double dnrm2(index n, const double* x, index incx) {
  const strided xs(x, n, incx);
  long double s = 0;
  for (index i = 0; i < n; ++i) s += plain_square(xs[i]);
  return std::sqrt(s);
}

double dznrm2(index n, const cplx* x, index incx) {
  const strided xs(x, n, incx);
  long double s = 0;
  for (index i = 0; i < n; ++i) s += plain_square(xs[i]);
  return std::sqrt(s);
}

}  // namespace ruv::RUV_LEVEL
