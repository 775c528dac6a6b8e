// Applies a sequence of plane rotations to pairs of rows: x and y become c x + s y and c y - s x.
#include "core/kernels.h"
#include "core/scalar.h"
#include "core/sweep.h"

namespace ruv::RUV_LEVEL {
namespace {

// Which product of a sum a level that fuses leaves unrounded: the one with the cosine, or that with the row which a
// rotation shares with the next one.
enum class unrounded { cosine, shared_row, neither };

double fused_onto(double a, double x, double y) { return madd(a, x, y); }
cplx fused_onto(double a, cplx x, cplx y) { return madd_parts(cplx(a, a), x, y); }

// K columns at once, each on its own. The shared row stays in registers: it is the x of all rotations or the y, and
// with neighbours it moves on through the matrix.
template <class T, int K, unrounded Which, bool IsX, bool Moves>
void rotate(bool forward, index m, const double* c, const double* s, matrix<T> a) {
  constexpr bool stays_upper = IsX != Moves;
  const index from = IsX ? 0 : m - 1, to = Moves ? m - 1 - from : from;
  if (Moves) forward = IsX;
  T shared[K];
  unrolled<K>([&](auto j) { shared[j] = a(from, j); });
  for (index step = 0; step < m - 1; ++step) {
    const index k = forward ? step : m - 2 - step;
    const double ck = c[k], sk = s[k];
    unrolled<K>([&](auto j) {
      const T other = a(IsX ? k + 1 : k, j), x = IsX ? shared[j] : other, y = IsX ? other : shared[j];
      T upper = fused_onto(ck, x, mul(sk, y)), lower = fused_onto(ck, y, -mul(sk, x));
      if constexpr (Which == unrounded::shared_row && IsX) lower = fused_onto(-sk, x, mul(ck, y));
      if constexpr (Which == unrounded::shared_row && !IsX) upper = fused_onto(sk, y, mul(ck, x));
      if constexpr (Which == unrounded::neither) upper = mul(ck, x) + mul(sk, y), lower = mul(ck, y) - mul(sk, x);
      a(stays_upper ? k + 1 : k, j) = stays_upper ? lower : upper;
      shared[j] = stays_upper ? upper : lower;
    });
  }
  unrolled<K>([&](auto j) { a(to, j) = shared[j]; });
}

template <bool IsX, bool Moves>
void rotate_all(bool forward, index m, index n, const double* c, const double* s, matrix<double> a) {
  constexpr unrounded last = IsX && !Moves ? unrounded::cosine : unrounded::shared_row;
  index j = 0;
  for (; j < n / 16 * 16; j += 8) rotate<double, 8, unrounded::cosine, IsX, Moves>(forward, m, c, s, a.block(0, j));
  for (; j + 4 <= n; j += 4) rotate<double, 4, last, IsX, Moves>(forward, m, c, s, a.block(0, j));
  for (; j < n; ++j) rotate<double, 1, last, IsX, Moves>(forward, m, c, s, a.block(0, j));
}
template <bool IsX, bool Moves>
void rotate_all(bool forward, index m, index n, const double* c, const double* s, matrix<cplx> a) {
  using enum unrounded;
  index j = 0;
  for (; j + 8 <= n; j += 8) rotate<cplx, 8, cosine, IsX, Moves>(forward, m, c, s, a.block(0, j));
  for (; j + 4 <= n; j += 4) rotate<cplx, 4, neither, IsX, Moves>(forward, m, c, s, a.block(0, j));
  for (; j + 2 <= n; j += 2) rotate<cplx, 2, cosine, IsX, Moves>(forward, m, c, s, a.block(0, j));
  if (j < n) rotate<cplx, 1, neither, IsX, Moves>(forward, m, c, s, a.block(0, j));
}

template <class T>
void choose(partner with, bool forward, index m, index n, const double* c, const double* s, matrix<T> a) {
  if (m <= 1) return;
  if (with == partner::first) return rotate_all<true, false>(forward, m, n, c, s, a);
  if (with == partner::last) return rotate_all<false, false>(forward, m, n, c, s, a);
  if (forward)
    rotate_all<true, true>(forward, m, n, c, s, a);
  else
    rotate_all<false, true>(forward, m, n, c, s, a);
}

}  // namespace

void dlasr_left(partner with, bool forward, index m, index n, const double* c, const double* s, matrix<double> a) {
  choose(with, forward, m, n, c, s, a);
}
void zlasr_left(partner with, bool forward, index m, index n, const double* c, const double* s, matrix<cplx> a) {
  choose(with, forward, m, n, c, s, a);
}

}  // namespace ruv::RUV_LEVEL
