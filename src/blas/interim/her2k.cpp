#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dsyr2k(uplo half, op trans, index n, index k, double alpha, matrix<const double> a, matrix<const double> b,
            double beta, matrix<double> c) {
  if (n <= 0) return;
  const op_matrix<const double> at(a, trans == op::none ? op::none : op::conj_trans),
      ah(a, trans == op::none ? op::conj_trans : op::none);
  const op_matrix<const double> bt(b, trans == op::none ? op::none : op::conj_trans),
      bh(b, trans == op::none ? op::conj_trans : op::none);
  const auto rows = [=](index j) { return stored(part_of(half), j, n, n); };
  plain_product<double>(n, k, alpha, at, bh, double(beta), c, rows);
  plain_product<double>(n, k, alpha, bt, ah, double(1), c, rows);
}

void zher2k(uplo half, op trans, index n, index k, cplx alpha, matrix<const cplx> a, matrix<const cplx> b, double beta,
            matrix<cplx> c) {
  if (n <= 0) return;
  const op_matrix<const cplx> at(a, trans == op::none ? op::none : op::conj_trans),
      ah(a, trans == op::none ? op::conj_trans : op::none);
  const op_matrix<const cplx> bt(b, trans == op::none ? op::none : op::conj_trans),
      bh(b, trans == op::none ? op::conj_trans : op::none);
  const auto rows = [=](index j) { return stored(part_of(half), j, n, n); };
  plain_product<cplx>(n, k, alpha, at, bh, cplx(beta), c, rows);
  plain_product<cplx>(n, k, conj(alpha), bt, ah, cplx(1), c, rows);
  for (index j = 0; j < n; ++j) c(j, j).im = 0;
}

void zsyr2k(uplo half, op trans, index n, index k, cplx alpha, matrix<const cplx> a, matrix<const cplx> b, cplx beta,
            matrix<cplx> c) {
  if (n <= 0) return;
  const op_matrix<const cplx> at(a, trans == op::none ? op::none : op::trans),
      ah(a, trans == op::none ? op::trans : op::none);
  const op_matrix<const cplx> bt(b, trans == op::none ? op::none : op::trans),
      bh(b, trans == op::none ? op::trans : op::none);
  const auto rows = [=](index j) { return stored(part_of(half), j, n, n); };
  plain_product<cplx>(n, k, alpha, at, bh, cplx(beta), c, rows);
  plain_product<cplx>(n, k, alpha, bt, ah, cplx(1), c, rows);
}

}  // namespace ruv::RUV_LEVEL
