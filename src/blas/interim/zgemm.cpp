#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void zgemm(op transa, op transb, index m, index n, index k, cplx alpha, matrix<const cplx> a, matrix<const cplx> b,
           cplx beta, matrix<cplx> c) {
  if (m <= 0 || n <= 0) return;
  plain_product<cplx>(n, k, alpha, op_matrix<const cplx>(a, transa), op_matrix<const cplx>(b, transb), beta, c,
                      [=](index) {
                        return range{0, m};
                      });
}

}  // namespace ruv::RUV_LEVEL
