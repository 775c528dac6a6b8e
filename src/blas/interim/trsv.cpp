#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dtrsv(uplo half, op trans, diag unit, index n, matrix<const double> a, double* x, index incx) {
  plain_solve<double>({triangle<const double>::full(a), half, trans, unit}, n, all, strided(x, n, incx));
}

void ztrsv(uplo half, op trans, diag unit, index n, matrix<const cplx> a, cplx* x, index incx) {
  plain_solve<cplx>({triangle<const cplx>::full(a), half, trans, unit}, n, all, strided(x, n, incx));
}

}  // namespace ruv::RUV_LEVEL
