// Solves op(A) x = b for a triangle A in full storage; b arrives in x.
#include "blas/triangular_solve.h"

namespace ruv::RUV_LEVEL {

void dtrsv(uplo half, op trans, diag unit, index n, matrix<const double> a, double* x, index incx) {
  constexpr int boundary = per_level(0, 16, 16, 16, 0, 0, 0);
  by_blocks<task::solve, 32>(half, trans, n, a, x, incx, [=](triangle<const double> block, index rows, double* part) {
    solve_band<boundary>(block, half == uplo::upper, trans, unit == diag::unit, rows, all, 0, part, incx);
  });
}

}  // namespace ruv::RUV_LEVEL
