// y := x
#include <cstring>

#include "blas/level1/moved_elements.h"
#include "core/batches.h"
#include "core/kernels.h"
#include "core/sums.h"

namespace ruv::RUV_LEVEL {

// These levels make signalling NaNs quiet when they copy strided real vectors.
static constexpr bool quiet_copy = level_up_to(processor_type::ssse3);

template <bool quiet, class T>
static void copy_each(index n, strided<const T> x, strided<T> y) {
  const auto copy = [](index i, auto from, auto to) {
    if constexpr (quiet) {
      T value = from[i];
      make_quiet(value, value);
      to[i] = value;
    } else {
      write(&to[i], read(&from[i]));
    }
  };
  in_batches(n, copy, x, y);
}

void dcopy(index n, const double* x, index incx, double* y, index incy) {
  if (n <= 0) return;
  if (incx != 1 || incy != 1) return copy_each<quiet_copy, double>(n, {x, n, incx}, {y, n, incy});
  // Contiguous elements are copied unchanged. But if x or y is misaligned, levels with `quiet_copy` make NaNs quiet in
  // the last elements, which fill no group.
  constexpr frozen group = 8;
  const bool aligned = elements_before_boundary<16>(x) == 0 && elements_before_boundary<16>(y) == 0;
  const index moved = quiet_copy && !aligned ? n / group * group : n;
  std::memmove(y, x, moved * sizeof(double));
  copy_each<quiet_copy, double>(n - moved, {x + moved, 0, 1}, {y + moved, 0, 1});
}
void zcopy(index n, const cplx* x, index incx, cplx* y, index incy) {
  if (n <= 0) return;
  if (incx == 1 && incy == 1)
    return dcopy(2 * n, reinterpret_cast<const double*>(x), 1, reinterpret_cast<double*>(y), 1);
  copy_each<false, cplx>(n, {x, n, incx}, {y, n, incy});
}

}  // namespace ruv::RUV_LEVEL
