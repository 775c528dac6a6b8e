#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void ztrsv(uplo half, op trans, diag unit, index n, matrix<const cplx> a, cplx* x, index incx) {
  plain_solve<cplx>({triangle<const cplx>::full(a), half, trans, unit}, n, all, strided(x, n, incx));
}

}  // namespace ruv::RUV_LEVEL
