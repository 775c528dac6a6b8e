// Solves op(A) x = b for a packed triangle A; b arrives in x.
#include "blas/triangular_solve.h"

namespace ruv::RUV_LEVEL {
namespace {

template <class T, class X>
void solve_packed_columns(const triangle<const T>& a, index n, bool upper, bool unit, X x) {
  constexpr bool in_groups = !is_complex<T> || (neighbours<X> && level_from(processor_type::sse3));
  if constexpr (!in_groups)
    solve_by_columns(a, n, !upper, unit, x);
  else if (!upper)
    solve_by_four_columns<far_terms::ascending, 2, 1, 0>(a, n, true, unit, x);
  else if (neighbours<X>)
    solve_by_four_columns<far_terms::ascending, 0, 1, 2>(a, n, false, unit, x);
  else
    solve_by_four_columns<far_terms::ascending, 1, 2, 0>(a, n, false, unit, x);
}

// Eights of terms go to four sums by turns, the first of which also takes the rest, in groups of its own.
template <class Rest, class X, class Columns>
void solve_by_eights(index n, bool unit, X x, Columns columns) {
  for (index s = 0; s < n; ++s) {
    const auto c = columns(s);
    products<sign::minus, decltype(c), X> step{&c, x, 0};
    cplx sum[4] = {x[s], cplx(0), cplx(0), cplx(0)};
    for (; s - step.first >= 8; step.first += 8)
      for (int k = 0; k < 8; ++k) sum[k % 4] = step(sum[k % 4], k);
    sum[0] = lane_sum<Rest>(sum[0], s - step.first, step);
    x[s] = over_diagonal(sum[0] + ((sum[1] + sum[2]) + sum[3]), c, s, unit);
  }
}

// Transposed, complex. The elements of a lower triangle arrive from the last to the first, and are grouped in another
// way.
template <class X, class Columns>
void solve_packed_complex_rows(index n, bool unit, X x, Columns columns) {
  constexpr bool lower = std::is_same_v<X, backwards<cplx>>;  // if x is contiguous, which alone counts
  constexpr bool conjugates = is_conjugated<decltype(columns(0))>;
  constexpr bool in_pairs = level_from(processor_type::avx);
  using rest_of_eights = std::conditional_t<lower, grouped<1, 0, 1>, grouped<1, 0, 1, 2, 1>>;
  const auto none = [](index) { return 0; };
  if constexpr (!neighbours<X>)
    solve_by_four_rows<grouped<1, 0>>(n, unit, x, columns, none);
  else if constexpr (level_up_to(processor_type::sse2))
    solve_by_eights<std::conditional_t<conjugates, one_by_one, rest_of_eights>>(n, unit, x, columns);
  else if constexpr (!lower)
    solve_by_four_rows<std::conditional_t<in_pairs, grouped<2, 0, 1>, grouped<1, 0>>>(n, unit, x, columns, none);
  else
    solve_by_four_rows<grouped<per_vector<cplx>, 0>>(
        n, unit, x, columns, none, {in_pairs || !conjugates ? third_row::apart : third_row::straight});
}

template <class T>
void solve_packed(uplo half, op trans, diag unit_diagonal, index n, const T* ap, T* array, index incx) {
  if (n <= 0) return;
  const bool upper = half == uplo::upper, unit = unit_diagonal == diag::unit;
  const auto a = triangle<const T>::packed(half, ap, n);
  with_vector(array, n, incx, [&](auto x) {
    if (trans == op::none) return solve_packed_columns(a, n, upper, unit, x);
    in_order(a, upper, n, trans, x, [&](auto x, auto columns) {
      if constexpr (is_complex<T>)
        solve_packed_complex_rows(n, unit, x, columns);
      else
        solve_by_four_rows<grouped<lanes, 0>>(
            n, unit, x, columns, [&](index s) { return upper ? terms_to_align<real_boundary>(a.column(s)) : 0; });
    });
  });
}

}  // namespace

void dtpsv(uplo half, op trans, diag unit, index n, const double* ap, double* x, index incx) {
  solve_packed(half, trans, unit, n, ap, x, incx);
}
void ztpsv(uplo half, op trans, diag unit, index n, const cplx* ap, cplx* x, index incx) {
  solve_packed(half, trans, unit, n, ap, x, incx);
}

}  // namespace ruv::RUV_LEVEL
