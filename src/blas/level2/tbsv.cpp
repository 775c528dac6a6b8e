// Solves op(A) x = b for a triangle A with k diagonals beside the main one, in band storage; b arrives in x.
#include "blas/triangular_solve.h"

namespace ruv::RUV_LEVEL {

void dtbsv(uplo half, op trans, diag unit, index n, index k, matrix<const double> ab, double* x, index incx) {
  constexpr int boundary = per_level(0, 16, 16, 16, 0, 32, 0);
  solve_band<boundary>(triangle<const double>::band(half, ab, k), half == uplo::upper, trans, unit == diag::unit, n, k,
                       x, incx);
}

// The same with one axpy or one dot product for each column.
static void solve_by_kernels(triangle<const cplx> a, bool upper, op trans, bool unit, index n, index k, cplx* array,
                             index incx) {
  const strided<cplx> x(array, n, incx);
  const bool conjugates = trans == op::conj_trans;
  for (range open{0, n}; open.count > 0;) {
    const index j = open.cut(1, upper == (trans != op::none)).first, stored = upper ? j : n - 1 - j;
    const index count = at_most(stored, k);
    const range reached{upper ? j - count : j + 1, count};
    const cplx* const column = a.column(j) + reached.first;
    cplx* const window = x.lowest(reached);
    if (trans != op::none)
      x[j] = x[j] - (conjugates ? dotc(count, column, 1, window, incx) : dotu(count, column, 1, window, incx));
    if (!unit) x[j] = divide(x[j], conjugates ? conj(a(j, j)) : a(j, j));
    if (trans != op::none) continue;
    if (const cplx t = x[j]; !(t == cplx(0)))
      axpy(count, -t, column, 1, window, incx);
    else  // axpy would skip the zero, which may meet an infinity
      for (index i = 0; i < count; ++i) x[reached.first + i] = madd(column[i], -t, x[reached.first + i]);
  }
}

void ztbsv(uplo half, op trans, diag unit_diagonal, index n, index k, matrix<const cplx> ab, cplx* x, index incx) {
  enum class kernels { never, medium_orders, but_small_lower };
  using enum kernels;
  constexpr kernels use =
      per_level(never, never, never, medium_orders, but_small_lower, but_small_lower, but_small_lower);
  const bool upper = half == uplo::upper, unit = unit_diagonal == diag::unit;
  const auto a = triangle<const cplx>::band(half, ab, k);
  if (use == medium_orders ? n >= 64 && n <= 700 : use == but_small_lower && (upper || trans != op::none || n >= 400))
    solve_by_kernels(a, upper, trans, unit, n, k, x, incx);
  else
    solve_band<0>(a, upper, trans, unit, n, k, x, incx);
}

}  // namespace ruv::RUV_LEVEL
