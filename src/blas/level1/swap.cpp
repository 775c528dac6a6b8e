// Swaps x and y.
#include "blas/level1/moved_elements.h"
#include "core/batches.h"
#include "core/kernels.h"
#include "core/sums.h"

namespace ruv::RUV_LEVEL {

// These levels make signalling NaNs quiet when they swap strided vectors.
static constexpr bool quiet_swap = level_up_to(processor_type::sse42);

template <bool quiet, class T>
static void swap_each(index n, strided<T> x, strided<T> y) {
  const auto exchange = [](index i, auto u, auto v) {
    if constexpr (quiet) {
      auto from_x = load<one_number<T>>(&u[i], 0), from_y = load<one_number<T>>(&v[i], 0);
      make_quiet(from_x, from_y);
      store(&u[i], 0, from_y);
      store(&v[i], 0, from_x);
    } else {
      const bits<T> from_x = read(&u[i]), from_y = read(&v[i]);
      write(&u[i], from_y);
      write(&v[i], from_x);
    }
  };
  in_batches(n, exchange, x, y);
}

static void swap_contiguous(index n, double* x, double* y) {
  index i = 0;
  for (; n - i >= lanes; i += lanes) {
    const auto from_x = load<real_vector>(x, i), from_y = load<real_vector>(y, i);
    store(x, i, from_y);
    store(y, i, from_x);
  }
  swap_each<false, double>(n - i, {x + i, 0, 1}, {y + i, 0, 1});
}
void dswap(index n, double* x, index incx, double* y, index incy) {
  if (incx == 1 && incy == 1) return swap_contiguous(n, x, y);
  swap_each<quiet_swap, double>(n, {x, n, incx}, {y, n, incy});
}
void zswap(index n, cplx* x, index incx, cplx* y, index incy) {
  if (incx != 1 || incy != 1) return swap_each<quiet_swap, cplx>(n, {x, n, incx}, {y, n, incy});
  if (n <= 0) return;
  double *const from = reinterpret_cast<double*>(x), *const to = reinterpret_cast<double*>(y);
  // In contiguous vectors, levels with `quiet_swap` make NaNs quiet only in the parts before a 32-byte boundary in y.
  const index first = quiet_swap ? at_most(2 * n, elements_before_boundary<32>(to)) : 0;
  swap_each<quiet_swap, double>(first, {from, 0, 1}, {to, 0, 1});
  swap_contiguous(2 * n - first, from + first, to + first);
}

}  // namespace ruv::RUV_LEVEL
