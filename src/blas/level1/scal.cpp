// x := alpha x. No alpha is special: a NaN stays one when it is multiplied by 0.
#include "core/batches.h"
#include "core/kernels.h"
#include "core/sweep.h"

namespace ruv::RUV_LEVEL {

// With increment 0 the one element is multiplied n times.
template <class T>
static void scale(index n, T alpha, T* x, index incx) {
  if (incx == 1) return sweep<T>({0, n}, [&]<class V>(V, index i) { store(x, i, mul(load<V>(x, i), V(alpha))); });
  using one = one_number<T>;
  const auto multiply = [=](index i, auto to) { store(&to[i], 0, mul(one(to[i]), one(alpha))); };
  in_batches(n, multiply, strided(x, n, incx));
}

void dscal(index n, double alpha, double* x, index incx) { scale(n, alpha, x, incx); }
void zscal(index n, cplx alpha, cplx* x, index incx) { scale(n, alpha, x, incx); }

void zdscal(index n, double alpha, cplx* x, index incx) {
  if (incx == 1) return dscal(2 * n, alpha, reinterpret_cast<double*>(x), 1);
  using one = one_number<cplx>;
  const auto multiply = [=](index i, auto to) { store(&to[i], 0, one(alpha * load<one>(&to[i], 0).v)); };
  in_batches(n, multiply, strided(x, n, incx));
}

}  // namespace ruv::RUV_LEVEL
