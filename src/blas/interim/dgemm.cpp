#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dgemm(op transa, op transb, index m, index n, index k, double alpha, matrix<const double> a,
           matrix<const double> b, double beta, matrix<double> c) {
  if (m <= 0 || n <= 0) return;
  plain_product<double>(n, k, alpha, op_matrix<const double>(a, transa), op_matrix<const double>(b, transb), beta, c,
                        [=](index) {
                          return range{0, m};
                        });
}

}  // namespace ruv::RUV_LEVEL
