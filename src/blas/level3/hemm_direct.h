// C := alpha A B + beta C or alpha B A + beta C for a symmetric or Hermitian A, without work space and without gemm. An
// element of C first takes the term with the diagonal of A. The order of its other terms is frozen:
//
//   A on the left    rows of C are finished from the first to the last, but backwards if A is lower. A row takes alpha
//                    times one sum over the rows before it, and then a single term with each row that follows
//   A on the right   one by one, in ascending order
#pragma once

#include "blas/level3/symmetric_matrix.h"
#include "blas/scale.h"
#include "blas/symmetric_columns.h"

namespace ruv::RUV_LEVEL {

template <class T>
struct hemm_direct {
  side at;
  index m, n;
  T alpha;
  const symmetric_matrix<T>& a;
  matrix<const T> b;
  T beta;
  matrix<T> c;

  [[gnu::noinline]] void run() const {
    if (alpha == T(0)) {
      scale(part::full, m, n, c, beta);
      return;
    }
    for (index j = 0; j < n; ++j)
      if (at == side::left)
        left_column(j);
      else
        right_column(j);
  }

 private:
  // a(i, i) x; the diagonal of a Hermitian matrix is real.
  RUV_INLINE T diagonal_times(index i, T x) const {
    if constexpr (is_complex<T>)
      if (a.hermitian) return mul(a.stored(i, i).re, x);
    return mul(a.stored(i, i), x);
  }

  // Column i of A off the diagonal, used for both triangles: for all k in `rows` C(k, j) takes A(k, i) t, and the sum
  // of A(k, i) B(k, j) is returned.
  T pass_both_ways(range rows, index i, index j, T t) const {
    const T *x = &a.stored(rows.first, i), *y = &b(rows.first, j);
    T* const to = &c(rows.first, j);
    if constexpr (!is_complex<T>) {
      return column_both_ways(T(0), rows.count, x, t, y, to, terms_before_boundary<real_boundary>(to));
    } else {
      for (index k = 0; k < rows.count; ++k) to[k] = madd(x[k], t, to[k]);
      const auto step = [&]<class V>(V s, index k) {
        const V p = load<V>(x, k), q = load<V>(y, k);
        return a.hermitian ? madd(q, conj(p), s) : madd(p, q, s);
      };
      if constexpr (lanes == 4) return lane_sum<grouped<2, 0, 0>>(T(0), rows.count, step);
      return lane_sum<>(T(0), rows.count, step);
    }
  }

  // Row i takes the sum over the rows finished before it, and these take its own term.
  void left_column(index j) const {
    for (index finished = 0; finished < m; ++finished) {
      const index i = a.half == uplo::upper ? finished : m - 1 - finished;
      const T t = mul(b(i, j), alpha);
      const T sum = pass_both_ways(outside({i, 1}, a.half == uplo::upper, m), i, j, t);
      const T diagonal = diagonal_times(i, t);
      c(i, j) = (beta == T(0) ? diagonal : madd(c(i, j), beta, diagonal)) + mul(sum, alpha);
    }
  }
  void right_column(index j) const {
    const T factor = diagonal_times(j, alpha);
    for (index i = 0; i < m; ++i) {
      const T term = mul(b(i, j), factor);
      c(i, j) = beta == T(0) ? term : madd(c(i, j), beta, term);
    }
    for (index k = 0; k < n; ++k) {
      if (k == j) continue;
      const T t = mul(a(k, j), alpha);
      for (index i = 0; i < m; ++i) c(i, j) = madd(b(i, k), t, c(i, j));
    }
  }
};

}  // namespace ruv::RUV_LEVEL
