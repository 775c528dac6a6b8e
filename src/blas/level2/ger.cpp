// A := A + alpha x y^T, or y^H: each column of A gets a multiple of x
#include "core/kernels.h"
#include "core/vec.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {
namespace {

constexpr bool uses_axpy = per_level(false, false, false, true, true, true, true);

// column := column + t x
RUV_INLINE void add_multiple(index m, double t, const double* x, index incx, double* column) {
  if constexpr (uses_axpy) {
    axpy(m, t, x, incx, column, 1);
  } else if (t != 0) {
    // Product and sum in extended precision, rounded once.
    const strided from(x, m, incx);
    for (index i = 0; i < m; ++i) column[i] = static_cast<double>(static_cast<long double>(from[i]) * t + column[i]);
  }
}
// axpy leaves the column alone if t has underflowed to 0; the plain sum does not.
RUV_INLINE void add_multiple(index m, cplx t, const cplx* x, index incx, cplx* column) {
  if (uses_axpy && incx == 1) return axpy(m, t, x, incx, column, 1);
  const strided from(x, m, incx);
  using V = vec<cplx, 1>;
  for (index i = 0; i < m; ++i) store(column, i, madd(load<V>(from, i), V(t), load<V>(column, i)));
}

// Columns whose element of y is 0 are not touched, whatever x holds.
template <bool Conjugated, class T>
RUV_INLINE void update(index m, index n, T alpha, const T* x, index incx, const T* y, index incy, matrix<T> a) {
  if (m <= 0 || n <= 0 || alpha == T(0)) return;
  const strided multipliers(y, n, incy);
  for (index j = 0; j < n; ++j) {
    const T w = multipliers[j];
    if (!(w == T(0))) add_multiple(m, Conjugated ? mul(alpha, conj(w)) : mul(w, alpha), x, incx, a.column(j));
  }
}

}  // namespace

void dger(index m, index n, double alpha, const double* x, index incx, const double* y, index incy, matrix<double> a) {
  update<false>(m, n, alpha, x, incx, y, incy, a);
}

void zgerc(index m, index n, cplx alpha, const cplx* x, index incx, const cplx* y, index incy, matrix<cplx> a) {
  update<true>(m, n, alpha, x, incx, y, incy, a);
}

void zgeru(index m, index n, cplx alpha, const cplx* x, index incx, const cplx* y, index incy, matrix<cplx> a) {
  update<false>(m, n, alpha, x, incx, y, incy, a);
}

}  // namespace ruv::RUV_LEVEL
