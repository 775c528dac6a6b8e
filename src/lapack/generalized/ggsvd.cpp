// U^H A Q = D1 (0 R), V^H B Q = D2 (0 R): pivoted factorizations find the ranks and leave two triangles, rotations make
// these parallel.
#include "lapack/generalized/ggsvd.h"

#include <algorithm>
#include <initializer_list>
#include <numeric>

#include "core/well_spaced.h"
#include "lapack/auxiliary/matrices.h"
#include "lapack/auxiliary/norms.h"
#include "lapack/auxiliary/sorting.h"
#include "lapack/orthogonal/orthogonal.h"

namespace ruv {
namespace {

template <class T>
void clear_below_diagonal(index m, index n, matrix<T> a) {
  if (m > 1) laset(part::lower, m - 1, n, T(0), T(0), a.block(1, 0));
}

// The first step (ggsvp): A becomes (0 A12 A13; 0 0 A23) with k and l columns, B becomes (0 0 B13). A12 and B13 are
// triangular with a diagonal above the tolerances.
template <class T>
struct first_step {
  int* columns;
  T *tau, *work;
  double* real_work;

  // Some rows whose columns go wherever those of a matrix go.
  struct companion {
    index rows;
    matrix<T> x;
  };

  // W^H x P Z^H = (0 R) above rows of 0, where R is triangular; returns the rank. W^H is also applied to the columns
  // that stand right of x, and is formed where it is wanted.
  index compress(index m, index n, matrix<T> x, double least, index beside, matrix<T> w,
                 std::initializer_list<companion> companions) const {
    const index k = at_most(m, n);
    std::fill_n(columns, n, 0);
    geqpf(m, n, x, columns, tau, work, real_work);
    index rank = 0;
    for (index i = 0; i < k; ++i) rank += !(magnitude(x(i, i)) <= least);  // a NaN is not 0
    orm2<T>(direction::forward, along::columns, side::left, adjoint<T>, m, beside, k, x, tau, x.block(0, n), work);
    if (w) {
      laset(part::full, m, m, T(0), T(0), w);
      if (m > 1) lacpy(part::lower, m - 1, n, x.block(1, 0), w.block(1, 0));
      org2(direction::forward, along::columns, m, m, k, w, tau, work);
    }
    clear_below_diagonal(rank, rank, x);
    laset(part::full, m - rank, n, T(0), T(0), x.block(rank, 0));
    for (const companion& c : companions) lapmt(c.rows, n, c.x, columns);
    if (n == rank) return rank;

    gerq2(rank, n, x, tau, work);
    for (const companion& c : companions)
      orm2<T>(direction::backward, along::rows, side::right, adjoint<T>, c.rows, n, rank, x, tau, c.x, work);
    laset(part::full, rank, n - rank, T(0), T(0), x);
    clear_below_diagonal(rank, rank, x.block(0, n - rank));
    return rank;
  }

  pair_ranks reduce(index m, index n, index p, matrix<T> a, matrix<T> b, double least_a, double least_b,
                    const pair_factors<T>& factors) const {
    const auto& [u, v, q] = factors;
    const index rows_of_q = q ? n : 0;
    if (q) laset(part::full, n, n, T(0), T(1), q);
    const index l = compress(p, n, b, least_b, 0, v, {{m, a}, {rows_of_q, q}}), first = n - l;
    const index k = compress(m, first, a, least_a, l, u, {{rows_of_q, q}});
    if (m > k) {
      const matrix<T> a23 = a.block(k, first);
      geqr2(m - k, l, a23, tau, work);
      if (u)
        orm2<T>(direction::forward, along::columns, side::right, op::none, m, m - k, at_most(m - k, l), a23, tau,
                u.block(0, k), work);
      clear_below_diagonal(m - k, l, a23);
    }
    return {k, l};
  }
};

}  // namespace

template <class T>
int ggsvd(index m, index n, index p, pair_ranks& ranks, matrix<T> a, matrix<T> b, double* alpha, double* beta,
          const pair_factors<T>& factors, T* work, double* real_work, int* places) {
  const well_spaced near_a(part::full, m, n, a, all), near_b(part::full, p, n, b, all);
  a = near_a.block;
  b = near_b.block;
  // The length of a column must not leave the range. The same power of 2 for both matrices is one for R.
  // It is no larger than that takes: the other matrix may be tiny.
  const double largest = std::max(lange<T>(norm::largest, m, n, a), lange<T>(norm::largest, p, n, b));
  const scaling smaller(largest > 0x1p1000 ? 0x1p24 : 1, 0, 1);
  smaller.apply(m, n, a);
  smaller.apply(p, n, b);

  // What counts as 0. The norm comes first where it is large, lest the product overflow.
  const auto rounding_of = [n](index rows, matrix<T> x) {
    const double size = std::min(lange<T>(norm::one, rows, n, x), largest_number),
                 longer = static_cast<double>(at_least(rows, n));
    return size > 1 ? longer * (size * precision) : longer * std::max(safe_minimum, size) * precision;
  };
  const double least_a = rounding_of(m, a), least_b = rounding_of(p, b);
  // Next to a NaN or an infinity no row counts as 0, and in the end no value is known.
  const auto is_finite = [n](index rows, matrix<T> x) { return std::isfinite(lange<T>(norm::largest, rows, n, x)); };
  const bool finite_a = is_finite(m, a), finite_b = is_finite(p, b);
  const first_step<T> first{places, work, work + n, real_work + (is_complex<T> ? 0 : 2 * n)};
  ranks = first.reduce(m, n, p, a, b, finite_a ? least_a : -1, finite_b ? least_b : -1, factors);
  const double tolerance = std::min(least_b, least_a);
  const int sweeps = tgsja(m, n, p, ranks, a, b, tolerance, alpha, beta, factors, work);
  smaller.undo(m, n, a);
  smaller.undo(p, n, b);
  if (!(finite_a && finite_b) && sweeps <= most_sweeps)
    for (double* const values : {alpha, beta}) std::fill_n(values, ranks.k + ranks.l, NAN);

  std::copy_n(alpha, n, real_work);
  const index count = at_most(ranks.l, m - ranks.k);
  int* const exchanged = places + ranks.k;
  std::iota(exchanged, exchanged + count, static_cast<int>(ranks.k + 1));
  lasrt(sequence::descending, count, real_work + ranks.k, [=](index i, index j) { exchanged[i] = exchanged[j]; });
  return sweeps > most_sweeps;
}

RUV_INSTANTIATE(ggsvd)

}  // namespace ruv
