#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dtpmv(uplo half, op trans, diag unit, index n, const double* ap, double* x, index incx) {
  plain_multiply<double>({triangle<const double>::packed(half, ap, n), half, trans, unit}, n, all, strided(x, n, incx));
}

void ztpmv(uplo half, op trans, diag unit, index n, const cplx* ap, cplx* x, index incx) {
  plain_multiply<cplx>({triangle<const cplx>::packed(half, ap, n), half, trans, unit}, n, all, strided(x, n, incx));
}

}  // namespace ruv::RUV_LEVEL
