#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dsymm(side at, uplo half, index m, index n, double alpha, matrix<const double> a, matrix<const double> b,
           double beta, matrix<double> c) {
  if (m <= 0 || n <= 0) return;
  const plain_hermitian<double> s{a, half};
  const auto rows = [=](index) { return range{0, m}; };
  if (at == side::left)
    plain_product<double>(n, m, alpha, s, b, beta, c, rows);
  else
    plain_product<double>(n, n, alpha, b, s, beta, c, rows);
}

void zhemm(side at, uplo half, index m, index n, cplx alpha, matrix<const cplx> a, matrix<const cplx> b, cplx beta,
           matrix<cplx> c) {
  if (m <= 0 || n <= 0) return;
  const plain_hermitian<cplx> s{a, half};
  const auto rows = [=](index) { return range{0, m}; };
  if (at == side::left)
    plain_product<cplx>(n, m, alpha, s, b, beta, c, rows);
  else
    plain_product<cplx>(n, n, alpha, b, s, beta, c, rows);
}

void zsymm(side at, uplo half, index m, index n, cplx alpha, matrix<const cplx> a, matrix<const cplx> b, cplx beta,
           matrix<cplx> c) {
  if (m <= 0 || n <= 0) return;
  const plain_symmetric<cplx> s{a, half};
  const auto rows = [=](index) { return range{0, m}; };
  if (at == side::left)
    plain_product<cplx>(n, m, alpha, s, b, beta, c, rows);
  else
    plain_product<cplx>(n, n, alpha, b, s, beta, c, rows);
}

}  // namespace ruv::RUV_LEVEL
