// Products of columns with columns, each a sum that runs over the lanes: a tile of X^T Y.
#pragma once

#include "core/partial_sums.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {

// How many columns of Y are summed at once: their sums leave enough registers for the factors.
inline constexpr int columns_at_once = (sixteen_registers ? 8 : 4) / lanes;

// X^T Y for R columns of X and C columns of Y. The result has element (r, c) at r C + c.
template <int R, int C>
RUV_INLINE many<double, R * C> products_of_columns(index k, matrix<const double> x, matrix<const double> y,
                                                   index ahead) {
  const auto step = [&]<class V>(many<V, R * C> s, index l) {
    for (int r = 0; r < R; ++r)
      for (int c = 0; c < C; ++c) s[r * C + c] = s[r * C + c] + load<V>(x.column(r), l) * load<V>(y.column(c), l);
    return s;
  };
  return lane_sum<grouped<lanes, 0>>(many<double, R * C>{}, k, step, ahead);
}

// A vector of sums for each of some columns of X^T Y: those of as many neighbouring rows as it has lanes. Each sum has
// an accumulator of its own, and the lanes of these are added up for all rows at once.
template <int Columns>
struct neighbouring_sums : many<real_vector, Columns> {};
template <int Columns>
struct accumulator<neighbouring_sums<Columns>, lanes> {
  using type = many<real_vector, Columns * lanes>;
  RUV_INLINE static type first(neighbouring_sums<Columns> s) {
    type r;
    for (int e = 0; e < Columns * lanes; ++e) r[e] = real_vector::first(s[e / lanes][e % lanes]);
    return r;
  }
  RUV_INLINE static neighbouring_sums<Columns> join(type a) {
    neighbouring_sums<Columns> r;
    for (int q = 0; q < Columns; ++q) r[q] = join_rows(&a[q * lanes]);
    return r;
  }
  template <int W>
  RUV_INLINE static vec<double, W> join_rows(const vec<double, W>* a) {
    if constexpr (W == 4) {
      const auto halves = [&](int r) {
        return __builtin_shufflevector(a[r].v, a[r + 2].v, 0, 1, 4, 5) +
               __builtin_shufflevector(a[r].v, a[r + 2].v, 2, 3, 6, 7);
      };
      const auto even = halves(0), odd = halves(1);
      return __builtin_shufflevector(even, odd, 0, 4, 2, 6) + __builtin_shufflevector(even, odd, 1, 5, 3, 7);
    } else {
      return __builtin_shufflevector(a[0].v, a[1].v, 0, 2) + __builtin_shufflevector(a[0].v, a[1].v, 1, 3);
    }
  }
};

// X^T Y for the first columns: as many of X as a vector has lanes, `Columns` of Y. `Fused` products are added by
// madd().
template <int Columns, bool Fused = false>
RUV_INLINE neighbouring_sums<Columns> products_for_neighbouring_rows(index k, matrix<const double> x,
                                                                     matrix<const double> y, index ahead) {
  const auto add = [](auto x, auto y, auto s) { return Fused ? madd(x, y, s) : s + x * y; };
  const auto step = [&]<class S>(S s, index l) {
    if constexpr (std::is_same_v<S, neighbouring_sums<Columns>>) {  // a single term, ahead of the groups or behind them
      real_vector x_l;
      for (int r = 0; r < lanes; ++r) x_l.set(r, x(l, r));
      for (int q = 0; q < Columns; ++q) s[q] = add(x_l, real_vector(y(l, q)), s[q]);
    } else {  // a vector of terms, with an accumulator for each row
      real_vector x_l[lanes];
      unrolled<lanes>([&](auto r) {
        x_l[r] = load<real_vector>(x.column(r), l);
        if constexpr (sixteen_registers) x_l[r] = in_register(x_l[r]);  // or GCC loads them for each column of Y
      });
      unrolled<Columns>([&](auto q) {
        const auto y_l = load<real_vector>(y.column(q), l);
        unrolled<lanes>([&](auto r) { s[q * lanes + r] = add(x_l[r], y_l, s[q * lanes + r]); });
      });
    }
    return s;
  };
  return lane_sum<grouped<lanes, 0>>(neighbouring_sums<Columns>{}, k, step, ahead);
}

}  // namespace ruv::RUV_LEVEL
