// Matrix pairs: what a function has taken apart is multiplied back, in extended precision.
#pragma once

#include "core/scalar.h"
#include "support/lapack.h"

namespace ruv::test {

template <class T>
class generalized : public matrices<T> {
 protected:
  dense<T> upper(const dense<T>& a) {
    return dense(a.rows, a.columns, [&](index i, index j) { return i <= j ? a(i, j) : T(0); });
  }
};

// q s z^H = a, to rounding, whatever the size of a; q and z are unitary.
template <class T>
testing::AssertionResult equivalent(const dense<T>& q, const dense<T>& s, const dense<T>& z, const dense<T>& a) {
  const wide size = largest_row(a);
  const double by = size > 0 ? std::ldexp(1, -std::ilogb(size)) : 1;
  const auto next_to_1 = [by](const dense<T>& x) {
    return dense(x.rows, x.columns, [&](index i, index j) { return mul(by, x(i, j)); });
  };
  return near(multiplied(multiplied(q, next_to_1(s)), adjoint_of(z)), next_to_1(a), by * size, 20 + 4 * a.rows);
}

// beta a x = alpha b x, for the numbers as they are: wherever the sizes of a and b lie.
inline testing::AssertionResult solves_pair(const dense<cplx>& a, const dense<cplx>& b, cplx alpha, cplx beta,
                                            wides<cplx> x) {
  const wide a_size = std::max<wide>(largest_row(a), 1e-4000L), b_size = std::max<wide>(largest_row(b), 1e-4000L);
  const wide_complex to_a = widen(beta) / b_size, to_b = widen(alpha) / a_size;
  const wide size = std::abs(to_a) + std::abs(to_b);
  if (size == 0) return testing::AssertionSuccess();  // any number is an eigenvalue, and any vector will do
  wides<cplx> left = times(a, x), right = times(b, x);
  for (auto& e : left) e = e / a_size * to_a / size;
  for (auto& e : right) e = e / b_size * to_b / size;
  if (!(largest(x) > 0.1L)) return testing::AssertionFailure() << "no vector";
  return near(left, right, 1, 50 + 10 * a.rows);
}

}  // namespace ruv::test
