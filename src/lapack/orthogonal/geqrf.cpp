// A = Q R.
#include <cassert>

#include "core/blas.h"
#include "lapack/auxiliary/progress.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/orthogonal/reflectors.h"

namespace ruv {

template <class T>
T reflect_column(index m, index n, matrix<T> a, T* work) {
  T& corner = a(0, 0);
  const T tau = larfg(m, corner, &corner + 1, 1), beta = corner;
  corner = T(1);
  if (n > 1) larf(side::left, m, n - 1, &corner, 1, conj(tau), a.block(0, 1), work);
  corner = beta;
  return tau;
}

template <class T>
void geqr2(index m, index n, matrix<T> a, T* tau, T* work) {
  for (index i = 0; i < at_most(m, n); ++i) tau[i] = reflect_column(m - i, n - i, a.block(i, i), work);
}

namespace {

// Factors a matrix with a single product x^H A for each column j, where x is column j below the diagonal. The product
// has three uses:
//
//   element j           the squared norm of x, which determines the reflector v = (1; factor x)
//   later elements      give v^H A, which updates the later columns
//   earlier elements    give v^H A, too, for column j of T
//
// If the product may have lost digits, v^H A is computed from v instead. Without T, earlier elements are not needed,
// and `products` has a single column for all steps.
template <bool WithT, class T>
void one_pass(index m, index n, matrix<T> a, T* tau, matrix<T> products) {
  for (index j = 0; j < n; ++j) {
    const index first = WithT ? 0 : j, below = m - j - 1;
    T* const current = products.column(WithT ? j : 0);
    const auto product = [=](index c) -> T& { return current[c - first]; };  // with column c
    T &diagonal = a(j, j), *const x = &diagonal + 1, *const v = &diagonal;

    gemv(adjoint<T>, below, n - first, T(1), a.block(j + 1, first), x, 1, T(0), &product(first), 1);
    const bool safe = safe_products(n - j, &product(j));
    T factor = product(j);  // so far the sum of squares of x
    tau[j] = larfg_from_sum(below + 1, diagonal, x, 1, factor, safe);
    const T beta = diagonal;
    diagonal = T(1);
    if (safe) {
      for (index c = first; c < n; ++c) product(c) = -mul(tau[j], mul(factor, product(c)) + conj(a(j, c)));
      scal(below, factor, x, 1);
    } else if (const index from = WithT ? 0 : j + 1; from < n) {
      gemv(adjoint<T>, below + 1, n - from, T(1), a.block(j, from), v, 1, T(0), &product(from), 1);
      scal(n - from, -tau[j], &product(from), 1);
    }
    for (index c = j + 1; c < n; ++c) axpy(below + 1, conj(product(c)), v, 1, &a(j, c), 1);
    diagonal = beta;
    if (WithT) {
      product(j) = tau[j];
      trmv(uplo::upper, op::none, diag::non_unit, j, products, current, 1);
    }
  }
}

index first_width(index m, index n) { return first_block_geqrf(m, at_most(m, n), svc_max_threads()); }

}  // namespace

template <class T>
void qr_panel_t(index m, index n, matrix<T> a, T* tau, matrix<T> t) {
  one_pass<true>(m, n, a, tau, t);
}

template <class T>
void lapqr(index m, index n, matrix<T> a, T* tau, matrix<T> t) {
  constexpr index widest = 256;
  const T one(1);
  const index k = at_most(m, n), width = at_most(widest, block_lapqr(m, n));
  if (n <= width && n < m) return qr_panel_t(m, n, a, tau, t);
  if (n <= width) {
    T work[widest];
    geqr2(m, n, a, tau, work);
    if constexpr (is_complex<T>)
      return larft<T>(direction::forward, along::columns, m, k, a, tau, t);
    else
      return larft_unblocked(direction::forward, along::columns, m, k, a, tau, t);
  }
  for (const range panel : blocks(k, width)) {
    const index j = panel.first, w = panel.count, next = panel.end();
    const matrix<T> v = a.block(j, j), t2 = t.block(j, j), coupling = t.block(0, j);
    lapqr(m - j, w, v, tau + j, t2);
    larfb<T>(side::left, adjoint<T>, direction::forward, along::columns, m - j, n - next, w, v, t2, a.block(j, next),
             t.block(next, j));
    // Above t2, T has -T1 (V1^H V2) T2, where T1 and V1 belong to the panels before this one.
    for (index c = 0; c < w; ++c)
      for (index i = 0; i < j; ++i) coupling(i, c) = conj(a(j + c, i));
    trmm(side::right, uplo::lower, op::none, diag::unit, j, w, one, v, coupling);
    gemm(adjoint<T>, op::none, j, w, m - next, one, a.block(next, 0), a.block(next, j), one, coupling);
    trmm(side::left, uplo::upper, op::none, diag::non_unit, j, w, one, t, coupling);
    trmm(side::right, uplo::upper, op::none, diag::non_unit, j, w, -one, t2, coupling);
  }
}

double geqrf_work(double m, double n) { return at_most(m, n) == 0 ? 1 : first_width(m, n) * (n + svc_max_threads()); }

// Uses work as a matrix of n rows: T of a panel is in the first rows, the scratch space for the update in the others.
template <class T>
void geqrf(index m, index n, matrix<T> a, T* tau, work<T> w) {
  const index k = at_most(m, n);
  if (k == 0) return;
  const progress course{is_complex<T> ? "ZGEQRF" : "DGEQRF"};
  index i = 0, width = at_most(first_width(m, n), w.size / n);
  assert(width > 0);
  while (worth_panels(m - i, k - i)) {
    const index columns = at_most(width, k - i), next = i + columns;
    const matrix<T> t{w.data, n};
    lapqr(m - i, columns, a.block(i, i), tau + i, t);
    if (!course.advance(next)) return;
    larfb<T>(side::left, adjoint<T>, direction::forward, along::columns, m - i, n - next, columns, a.block(i, i), t,
             a.block(i, next), t.block(columns, 0));
    i = next;
    width = at_most(width, block_geqrf(m - i, k - i));
  }
  if (i < k) {
    constexpr frozen few = 64;
    const index columns = n - i;
    if (n < m && columns > few)
      one_pass<false>(m - i, columns, a.block(i, i), tau + i, {w.data, columns});
    else
      geqr2(m - i, columns, a.block(i, i), tau + i, w.data);
  }
  course.advance(k);
}

RUV_INSTANTIATE(reflect_column)
RUV_INSTANTIATE(geqr2)
RUV_INSTANTIATE(qr_panel_t)
RUV_INSTANTIATE(lapqr)
RUV_INSTANTIATE(geqrf)

}  // namespace ruv
