#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dsyrk(uplo half, op trans, index n, index k, double alpha, matrix<const double> a, double beta, matrix<double> c) {
  if (n <= 0) return;
  const op_matrix<const double> at(a, trans == op::none ? op::none : op::conj_trans),
      ah(a, trans == op::none ? op::conj_trans : op::none);
  const auto rows = [=](index j) { return stored(part_of(half), j, n, n); };
  plain_product<double>(n, k, double(alpha), at, ah, double(beta), c, rows);
}

void zherk(uplo half, op trans, index n, index k, double alpha, matrix<const cplx> a, double beta, matrix<cplx> c) {
  if (n <= 0) return;
  const op_matrix<const cplx> at(a, trans == op::none ? op::none : op::conj_trans),
      ah(a, trans == op::none ? op::conj_trans : op::none);
  const auto rows = [=](index j) { return stored(part_of(half), j, n, n); };
  plain_product<cplx>(n, k, cplx(alpha), at, ah, cplx(beta), c, rows);
  for (index j = 0; j < n; ++j) c(j, j).im = 0;
}

void zsyrk(uplo half, op trans, index n, index k, cplx alpha, matrix<const cplx> a, cplx beta, matrix<cplx> c) {
  if (n <= 0) return;
  const op_matrix<const cplx> at(a, trans == op::none ? op::none : op::trans),
      ah(a, trans == op::none ? op::trans : op::none);
  const auto rows = [=](index j) { return stored(part_of(half), j, n, n); };
  plain_product<cplx>(n, k, cplx(alpha), at, ah, cplx(beta), c, rows);
}

}  // namespace ruv::RUV_LEVEL
