// Applies a sequence of plane rotations to neighbouring rows: rows k and k + 1 become c x + s y and c y - conj(s) x.
#include "blas/rotation.h"
#include "core/kernels.h"
#include "core/sweep.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {
namespace {

// Which product of a pair a level that fuses leaves unrounded: the one with the cosine, or that with the row which two
// rotations share, as it comes last.
enum class unrounded { cosine, shared_row };

// K vectors of columns at once, each column on its own. The shared row stays in registers.
template <class V, int K, unrounded Which, bool Forward, class T>
RUV_INLINE void rotate(index m, const double* c, const T* s, matrix<T> a) {
  constexpr index W = lanes_of<V>;
  const auto row = [a](index k) { return strided<T>(&a(k, 0), K * W, a.ld); };
  V shared[K];
  unrolled<K>([&](auto j) { shared[j] = load<V>(row(Forward ? 0 : m - 1), j * W); });
  for (index step = 0; step < m - 1; ++step) {
    const index k = Forward ? step : m - 2 - step;
    const auto turn = rotation<true>(c[k], s[k]);
    unrolled<K>([&](auto j) {
      const V next = load<V>(row(Forward ? k + 1 : k), j * W), x = Forward ? shared[j] : next,
              y = Forward ? next : shared[j];
      V upper = x, lower = y;
      turn(upper, lower);
      if constexpr (Which == unrounded::shared_row && Forward) lower = msub(s[k], x, c[k] * y);
      if constexpr (Which == unrounded::shared_row && !Forward) upper = madd(s[k], y, c[k] * x);
      store(row(Forward ? k : k + 1), j * W, Forward ? upper : lower);
      shared[j] = Forward ? lower : upper;
    });
  }
  unrolled<K>([&](auto j) { store(row(Forward ? m - 1 : 0), j * W, shared[j]); });
}

template <bool Forward>
void rotate_all(index m, index n, const double* c, const double* s, matrix<double> a) {
  index j = 0;
  for (; j < n / 16 * 16; j += 8) rotate<real_vector, 8 / lanes, unrounded::cosine, Forward>(m, c, s, a.block(0, j));
  for (; j + 4 <= n; j += 4) rotate<double, 4, unrounded::shared_row, Forward>(m, c, s, a.block(0, j));
  for (; j < n; ++j) rotate<double, 1, unrounded::shared_row, Forward>(m, c, s, a.block(0, j));
}

// Every column as rot turns it.
template <bool Forward, class T>
void rotate_alike(index m, index n, const double* c, const T* s, matrix<T> a) {
  constexpr int width = 8, K = width / per_vector<T>;
  index j = 0;
  for (; j + width <= n; j += width)
    rotate<vec<T, per_vector<T>>, K, unrounded::cosine, Forward>(m, c, s, a.block(0, j));
  for (; j < n; ++j) rotate<one_number<T>, 1, unrounded::cosine, Forward>(m, c, s, a.block(0, j));
}

}  // namespace

void dlasr_left(bool forward, index m, index n, const double* c, const double* s, matrix<double> a) {
  if (m <= 1) return;
  if (forward)
    rotate_all<true>(m, n, c, s, a);
  else
    rotate_all<false>(m, n, c, s, a);
}

void drot_rows(bool forward, index m, index n, const double* c, const double* s, matrix<double> a) {
  forward ? rotate_alike<true>(m, n, c, s, a) : rotate_alike<false>(m, n, c, s, a);
}
void zrot_rows(bool forward, index m, index n, const double* c, const cplx* s, matrix<cplx> a) {
  forward ? rotate_alike<true>(m, n, c, s, a) : rotate_alike<false>(m, n, c, s, a);
}

}  // namespace ruv::RUV_LEVEL
