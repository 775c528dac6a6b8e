#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dtrmv(uplo half, op trans, diag unit, index n, matrix<const double> a, double* x, index incx) {
  plain_multiply<double>({triangle<const double>::full(a), half, trans, unit}, n, all, strided(x, n, incx));
}

void ztrmv(uplo half, op trans, diag unit, index n, matrix<const cplx> a, cplx* x, index incx) {
  plain_multiply<cplx>({triangle<const cplx>::full(a), half, trans, unit}, n, all, strided(x, n, incx));
}

}  // namespace ruv::RUV_LEVEL
