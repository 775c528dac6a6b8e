// The triangular solve of a whole matrix when the diagonal holds a subnormal number: without blocks, and every element
// is divided by the diagonal, whose reciprocals would overflow.
#pragma once

#include "blas/triangular_problem.h"

namespace ruv::RUV_LEVEL {

// Looks at the bits, as comparisons take x for zero if the caller has set the processor to do so.
RUV_INLINE bool is_subnormal(double x) {
  std::uint64_t bits;
  __builtin_memcpy(&bits, &x, sizeof bits);
  bits &= INT64_MAX;
  return bits != 0 && bits < std::uint64_t(1) << 52;
}
RUV_INLINE bool is_subnormal(cplx x) { return is_subnormal(x.re) || is_subnormal(x.im); }

template <class T>
bool has_subnormal_diagonal(const triangular_problem<T>& p) {
  for (index i = 0; i < p.n; ++i)
    if (is_subnormal(p.a(i, i))) return true;
  return false;
}

// With a transposed triangle on the left the order differs between real and complex numbers: dot(t, n, factors, x)
// subtracts n terms from t. Not inline: all solves would pay for the registers, and hardly any comes here.
template <class T, class Dot>
[[gnu::noinline]] void trsm_without_blocks(const triangular_problem<T>& p, T alpha, Dot dot) {
  const bool left = p.at == side::left, plain = p.trans == op::none, forward = p.depends_on_earlier();
  const bool scale_last = !left && !plain;
  const op_matrix<const T> a = p.factors();
  for (index s = 0; s < p.width; ++s) {
    const strided<T> x(p.block_of_b(0, s).data, 1, left ? 1 : p.b.ld);
    const auto scale = [&] {
      for (index i = 0; i < p.n; ++i) x[i] = mul(x[i], alpha);
    };
    if (!scale_last && (!plain || !(alpha == T(1)))) scale();
    for (range open{0, p.n}; open.count > 0;) {
      const range solved = outside(open, forward, p.n);
      const index i = open.cut(1, forward).first;
      // Terms come by ascending number; but with a plain A on the left, or a transposed one on the right, in the order
      // in which their unknowns were solved.
      const index step = left == plain && !forward ? -1 : 1, first = step > 0 ? solved.first : solved.end() - 1;
      const strided<const T> c(a.at(i, first), 1, step * a.column_step), y(&x[first], 1, step * x.inc);
      T t = x[i];
      if (left && !plain)
        t = dot(t, solved.count, c, strided<const T>(y));
      else
        for (index k = 0; k < solved.count; ++k) {
          const T factor = a.conjugated ? conj(c[k]) : c[k];
          t = left ? msub(factor, y[k], t) : msub(y[k], factor, t);
        }
      x[i] = divide(t, a(i, i));
    }
    if (scale_last && !(alpha == T(1))) scale();
  }
}

}  // namespace ruv::RUV_LEVEL
