// Solves op(A) x = b for a packed triangle A; b arrives in x.
#include "blas/triangular_solve.h"

namespace ruv::RUV_LEVEL {

void dtpsv(uplo half, op trans, diag unit_diagonal, index n, const double* ap, double* array, index incx) {
  const bool upper = half == uplo::upper, unit = unit_diagonal == diag::unit;
  const auto a = triangle<const double>::packed(half, ap, n);
  if (n <= 0) return;
  with_vector(array, n, incx, [&]<class X>(const X& x) {
    if (trans != op::none)
      in_order(
          a, upper, n, x, [](auto column) { return column; },
          [&](const auto& x, auto columns) {
            solve_rows<deal<lanes, 0>>(n, unit, x, columns, [&](index s) {
              return upper ? aligning<per_level(0, 16, 16, 16, 0, 0, 0)>(a.column(s)) : 0;
            });
          });
    else if (!upper)
      solve_columns<2, 1, 0>(a, n, true, unit, x);
    else if (std::is_pointer_v<X>)
      solve_columns<0, 1, 2>(a, n, false, unit, x);
    else
      solve_columns<1, 2, 0>(a, n, false, unit, x);
  });
}

}  // namespace ruv::RUV_LEVEL
