#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void ztpsv(uplo half, op trans, diag unit, index n, const cplx* ap, cplx* x, index incx) {
  plain_solve<cplx>({triangle<const cplx>::packed(half, ap, n), half, trans, unit}, n, all, strided(x, n, incx));
}

}  // namespace ruv::RUV_LEVEL
