#include "blas/interim/plain.h"

namespace ruv::RUV_LEVEL {

void dgemv(op trans, index m, index n, double alpha, matrix<const double> a, const double* x, index incx, double beta,
           double* y, index incy) {
  if (m <= 0 || n <= 0) return;
  const op_matrix<const double> at(a, trans);
  const index rows = trans == op::none ? m : n, inner = trans == op::none ? n : m;
  const strided xs(x, inner, incx);
  const strided ys(y, rows, incy);
  plain_product<double>(
      1, inner, alpha, at, [&](index l, index) { return xs[l]; }, beta,
      [&](index i, index) -> double& { return ys[i]; },
      [=](index) {
        return range{0, rows};
      });
}

void zgemv(op trans, index m, index n, cplx alpha, matrix<const cplx> a, const cplx* x, index incx, cplx beta, cplx* y,
           index incy) {
  if (m <= 0 || n <= 0) return;
  const op_matrix<const cplx> at(a, trans);
  const index rows = trans == op::none ? m : n, inner = trans == op::none ? n : m;
  const strided xs(x, inner, incx);
  const strided ys(y, rows, incy);
  plain_product<cplx>(
      1, inner, alpha, at, [&](index l, index) { return xs[l]; }, beta, [&](index i, index) -> cplx& { return ys[i]; },
      [=](index) {
        return range{0, rows};
      });
}

}  // namespace ruv::RUV_LEVEL
