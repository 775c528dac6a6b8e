// Solves op(A) x = b for a triangle A with k diagonals beside the main one, in band storage; b arrives in x.
#include "blas/triangular_solve.h"

namespace ruv::RUV_LEVEL {

void dtbsv(uplo half, op trans, diag unit, index n, index k, matrix<const double> ab, double* x, index incx) {
  constexpr int boundary = per_level(0, 16, 16, 16, 0, 32, 0);
  solve_band<boundary>(triangle<const double>::band(half, ab, k), half == uplo::upper, trans, unit == diag::unit, n, k,
                       k < n ? k : n, x, incx);
}

}  // namespace ruv::RUV_LEVEL
