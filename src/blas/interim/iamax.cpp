#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

index idamax(index n, const double* x, index incx) {
  if (n < 1 || incx < 1) return 0;
  index best = 0;
  for (index i = 1; i < n; ++i)
    if (plain_abs(x[i * incx]) > plain_abs(x[best * incx])) best = i;
  return best + 1;
}

index izamax(index n, const cplx* x, index incx) {
  if (n < 1 || incx < 1) return 0;
  index best = 0;
  for (index i = 1; i < n; ++i)
    if (plain_abs(x[i * incx]) > plain_abs(x[best * incx])) best = i;
  return best + 1;
}

index idamin(index n, const double* x, index incx) {
  if (n < 1 || incx < 1) return 0;
  index best = 0;
  for (index i = 1; i < n; ++i)
    if (plain_abs(x[i * incx]) < plain_abs(x[best * incx])) best = i;
  return best + 1;
}

index izamin(index n, const cplx* x, index incx) {
  if (n < 1 || incx < 1) return 0;
  index best = 0;
  for (index i = 1; i < n; ++i)
    if (plain_abs(x[i * incx]) < plain_abs(x[best * incx])) best = i;
  return best + 1;
}

}  // namespace ruv::RUV_LEVEL
