#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void ztbsv(uplo half, op trans, diag unit, index n, index k, matrix<const cplx> ab, cplx* x, index incx) {
  plain_solve<cplx>({triangle<const cplx>::band(half, ab, k), half, trans, unit}, n, k, strided(x, n, incx));
}

}  // namespace ruv::RUV_LEVEL
