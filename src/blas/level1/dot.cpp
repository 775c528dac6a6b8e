// The sum of x(i) y(i), real. Every product is rounded before it is added, also where the level could fuse.
#include "blas/real_sum.h"
#include "core/kernels.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {

using enum summation;
// The order for two increments of 1, and for any others.
static constexpr summation adjacent = per_level(chunks, chunks, chunks_left, paired, paired, paired, by_16);
static constexpr summation apart = per_level(in_turn, in_turn, in_turn, by_8, by_8, by_16, by_16);
// Where two increments of -1 are as good as two of 1: the same pairs, from the other end.
static constexpr bool turned = level_up_to(processor_type::sse3);

double ddot(index n, const double* x, index incx, const double* y, index incy) {
  if (n < 1) return 0;
  if (incx == incy && (incx == 1 || (turned && incx == -1))) {
    // Also in a reproducible run: the levels that ask for addresses are replaced there.
    const index of_x = terms_before_boundary<real_boundary>(x), of_y = terms_before_boundary<real_boundary>(y);
    if (of_x != all && of_y != all && (of_x == of_y || adjacent == paired))
      return real_sum<adjacent>(n, add_products(x, y), of_y, of_x == of_y);
  }
  const auto step = add_products(strided(x, n, incx), strided(y, n, incy));
  if (incx == 0 || incy == 0) return real_sum<in_turn>(n, step);
  return real_sum<apart, decltype(step)&>(n, step);  // Clang would copy the step in memory, and wait for it
}

// The sums of neighbouring rows, from row i on, in the lanes of V.
template <class V>
RUV_INLINE static void sum_rows(index i, index n, matrix<const double> a, strided<const double> x, double* y) {
  const auto step = [&]<class S>(S s, index j) __attribute__((always_inline)) {
    if constexpr (std::is_same_v<S, V>)
      s = s + load<V>(a.column(j), i) * V(x[j]);
    else  // several terms, each to a vector of its own
      for (int k = 0; k < int(sizeof(S) / sizeof(V)); ++k) s[k] = s[k] + load<V>(a.column(j + k), i) * V(x[j + k]);
    return s;
  };
  if constexpr (apart == in_turn)
    store(y, i, lane_sum<>(V(0.0), n, step));
  else
    store(y, i, lane_sum<grouped<apart == by_8 ? 2 : 4, 0, 1, 2, 3>>(V(0.0), n, step));
}

void drow_dots(index m, index n, matrix<const double> a, const double* x, index incx, double* y) {
  const strided xs(x, n, incx);
  index i = 0;
  for (; m - i >= lanes; i += lanes) sum_rows<real_vector>(i, n, a, xs, y);
  for (; m - i >= 2; i += 2) sum_rows<vec<double, 2>>(i, n, a, xs, y);
  if (i < m) y[i] = ddot(n, a.data + i, a.ld, x, incx);
}

}  // namespace ruv::RUV_LEVEL
