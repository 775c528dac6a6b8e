// Plain loops that stand in for kernels not written yet.
#pragma once

#include <cmath>
#include <vector>

#include "core/kernels.h"
#include "core/scalar.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {

// c(i,j) := alpha sum a(i,l) b(l,j) + beta c(i,j) for the rows i of column j that `rows(j)` names.
template <class T, class A, class B, class C, class Rows>
void plain_product(index n, index k, T alpha, A a, B b, T beta, C c, Rows rows) {
  for (index j = 0; j < n; ++j)
    for (index i = rows(j).first; i < rows(j).end(); ++i) {
      T s(0);
      if (!(alpha == T(0)))
        for (index l = 0; l < k; ++l) s = s + mul(a(i, l), b(l, j));
      c(i, j) = beta == T(0) ? mul(alpha, s) : mul(alpha, s) + mul(beta, c(i, j));
    }
}

// op(A) of a triangle, 0 outside it.
template <class T>
struct plain_triangle {
  triangle<const T> a;
  uplo half;
  op trans;
  diag unit;
  T operator()(index i, index j) const {
    if (i == j && unit == diag::unit) return T(1);
    if (trans != op::none) std::swap(i, j);
    if (half == uplo::upper ? i > j : i < j) return T(0);
    return trans == op::conj_trans ? conj(a(i, j)) : a(i, j);
  }
  bool upper() const { return (half == uplo::upper) == (trans == op::none); }
};

template <class T>
void plain_multiply(plain_triangle<T> a, index n, index band, strided<T> x) {
  std::vector<T> y(n > 0 ? n : 0);
  for (index i = 0; i < n; ++i) {
    T s(0);
    for (index j = a.upper() ? i : (i > band ? i - band : 0);
         j <= (a.upper() ? (n - 1 - i > band ? i + band : n - 1) : i); ++j)
      s = s + mul(a(i, j), x[j]);
    y[i] = s;
  }
  for (index i = 0; i < n; ++i) x[i] = y[i];
}

template <class T>
void plain_solve(plain_triangle<T> a, index n, index band, strided<T> x) {
  for (index step = 0; step < n; ++step) {
    const index i = a.upper() ? n - 1 - step : step;
    T s = x[i];
    for (index d = step < band ? step : band; d > 0; --d) {
      const index j = a.upper() ? i + d : i - d;
      s = s - mul(a(i, j), x[j]);
    }
    x[i] = a.unit == diag::unit ? s : divide(s, a(i, i));
  }
}

template <class T>
void plain_multiply_right(plain_triangle<T> a, index n, strided<T> x) {
  std::vector<T> y(n);
  for (index j = 0; j < n; ++j) {
    T s(0);
    for (index i = a.upper() ? 0 : j; i < (a.upper() ? j + 1 : n); ++i) s = s + mul(x[i], a(i, j));
    y[j] = s;
  }
  for (index j = 0; j < n; ++j) x[j] = y[j];
}
template <class T>
void plain_solve_right(plain_triangle<T> a, index n, strided<T> x) {
  for (index step = 0; step < n; ++step) {
    const index j = a.upper() ? step : n - 1 - step;
    T s = x[j];
    for (index i = a.upper() ? 0 : j + 1; i < (a.upper() ? j : n); ++i) s = s - mul(x[i], a(i, j));
    x[j] = a.unit == diag::unit ? s : divide(s, a(j, j));
  }
}

template <class T>
struct plain_symmetric {
  matrix<const T> a;
  uplo half;
  T operator()(index i, index j) const { return (half == uplo::upper) == (i <= j) ? a(i, j) : a(j, i); }
};
template <class T>
struct plain_hermitian {
  matrix<const T> a;
  uplo half;
  T operator()(index i, index j) const {
    if constexpr (is_complex<T>)
      if (i == j) return T(a(i, i).re);
    return i == j || (half == uplo::upper) == (i < j) ? a(i, j) : conj(a(j, i));
  }
};
inline double real_on_diagonal(bool, double x) { return x; }
inline cplx real_on_diagonal(bool diagonal, cplx x) { return diagonal ? cplx(x.re) : x; }
template <class T, class Product>
void plain_update(uplo half, index n, triangle<T> a, strided<const T> x, Product product) {
  for (index j = 0; j < n; ++j)
    for (index i = half == uplo::upper ? 0 : j; i < (half == uplo::upper ? j + 1 : n); ++i)
      a(i, j) = real_on_diagonal(i == j, a(i, j) + product(x[i], x[j]));
}

inline double plain_abs(double x) { return std::fabs(x); }
inline double plain_abs(cplx x) { return std::fabs(x.re) + std::fabs(x.im); }
inline long double plain_square(double x) { return static_cast<long double>(x) * x; }
inline long double plain_square(cplx x) { return plain_square(x.re) + plain_square(x.im); }
inline double plain_times(double c, double x) { return c * x; }
inline cplx plain_times(double c, cplx x) { return {c * x.re, c * x.im}; }

}  // namespace ruv::RUV_LEVEL
