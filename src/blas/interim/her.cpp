#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dsyr(uplo half, index n, double alpha, const double* x, index incx, matrix<double> a) {
  if (n <= 0 || alpha == 0) return;
  plain_update(half, n, triangle<double>::full(a), strided(x, n, incx),
               [=](double xi, double xj) { return mul(double(alpha), mul(xi, conj(xj))); });
}

void zher(uplo half, index n, double alpha, const cplx* x, index incx, matrix<cplx> a) {
  if (n <= 0 || alpha == 0) return;
  plain_update(half, n, triangle<cplx>::full(a), strided(x, n, incx),
               [=](cplx xi, cplx xj) { return mul(cplx(alpha), mul(xi, conj(xj))); });
}

void dspr(uplo half, index n, double alpha, const double* x, index incx, double* ap) {
  if (n <= 0 || alpha == 0) return;
  plain_update(half, n, triangle<double>::packed(half, ap, n), strided(x, n, incx),
               [=](double xi, double xj) { return mul(double(alpha), mul(xi, conj(xj))); });
}

void zhpr(uplo half, index n, double alpha, const cplx* x, index incx, cplx* ap) {
  if (n <= 0 || alpha == 0) return;
  plain_update(half, n, triangle<cplx>::packed(half, ap, n), strided(x, n, incx),
               [=](cplx xi, cplx xj) { return mul(cplx(alpha), mul(xi, conj(xj))); });
}

}  // namespace ruv::RUV_LEVEL
