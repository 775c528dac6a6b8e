// Applies a sequence of plane rotations to neighbouring rows: rows k and k + 1 become c x + s y and c y - s x.
#include "core/kernels.h"
#include "core/scalar.h"
#include "core/sweep.h"

namespace ruv::RUV_LEVEL {
namespace {

// Which product of a pair a level that fuses leaves unrounded: the one with the cosine, or that with the row which two
// rotations share, as it comes last.
enum class unrounded { cosine, shared_row };

// K columns at once, each on its own. The shared row stays in registers.
template <int K, unrounded Which, bool Forward>
void rotate(index m, const double* c, const double* s, matrix<double> a) {
  double shared[K];
  unrolled<K>([&](auto j) { shared[j] = a(Forward ? 0 : m - 1, j); });
  for (index step = 0; step < m - 1; ++step) {
    const index k = Forward ? step : m - 2 - step;
    const double ck = c[k], sk = s[k];
    unrolled<K>([&](auto j) {
      const double x = Forward ? shared[j] : a(k, j), y = Forward ? a(k + 1, j) : shared[j];
      double upper = madd(ck, x, sk * y), lower = madd(ck, y, -(sk * x));
      if constexpr (Which == unrounded::shared_row && Forward) lower = msub(sk, x, ck * y);
      if constexpr (Which == unrounded::shared_row && !Forward) upper = madd(sk, y, ck * x);
      a(Forward ? k : k + 1, j) = Forward ? upper : lower;
      shared[j] = Forward ? lower : upper;
    });
  }
  unrolled<K>([&](auto j) { a(Forward ? m - 1 : 0, j) = shared[j]; });
}

template <bool Forward>
void rotate_all(index m, index n, const double* c, const double* s, matrix<double> a) {
  index j = 0;
  for (; j < n / 16 * 16; j += 8) rotate<8, unrounded::cosine, Forward>(m, c, s, a.block(0, j));
  for (; j + 4 <= n; j += 4) rotate<4, unrounded::shared_row, Forward>(m, c, s, a.block(0, j));
  for (; j < n; ++j) rotate<1, unrounded::shared_row, Forward>(m, c, s, a.block(0, j));
}

}  // namespace

void dlasr_left(bool forward, index m, index n, const double* c, const double* s, matrix<double> a) {
  if (m <= 1) return;
  if (forward)
    rotate_all<true>(m, n, c, s, a);
  else
    rotate_all<false>(m, n, c, s, a);
}

}  // namespace ruv::RUV_LEVEL
