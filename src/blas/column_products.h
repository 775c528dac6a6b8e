// Products of columns with columns, each a sum that runs over the lanes: a tile of X^T Y.
#pragma once

#include "blas/panels.h"
#include "core/partial_sums.h"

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
    for (int q = 0; q < Columns; ++q) {
      real_vector row[lanes];
      for (int e = 0; e < lanes; ++e) row[e] = a[q * lanes + e];
      transpose(row);
      r[q] = lanes == 4 ? (row[0] + row[2]) + (row[1] + row[3]) : row[0] + row[1];
    }
    return r;
  }
};

// A single term of such sums, or a vector of terms for each accumulator. `Fused` products are added by madd().
template <int Columns, bool Fused>
struct neighbouring_products {
  matrix<const double> x, y;
  RUV_INLINE static real_vector add(real_vector x, real_vector y, real_vector s) {
    return Fused ? madd(x, y, s) : s + x * y;
  }
  RUV_INLINE neighbouring_sums<Columns> operator()(neighbouring_sums<Columns> s, index l) const {
    real_vector x_l;
    for (int r = 0; r < lanes; ++r) x_l.set(r, x(l, r));
    for (int q = 0; q < Columns; ++q) s[q] = add(x_l, real_vector(y(l, q)), s[q]);
    return s;
  }
  RUV_INLINE many<real_vector, Columns * lanes> operator()(many<real_vector, Columns * lanes> s, index l) const {
    real_vector x_l[lanes];
    for (int r = 0; r < lanes; ++r) {
      x_l[r] = load<real_vector>(x.column(r), l);
      if constexpr (sixteen_registers) x_l[r] = in_register(x_l[r]);  // or GCC loads them for each column of Y
    }
    for (int q = 0; q < Columns; ++q) {
      const auto y_l = load<real_vector>(y.column(q), l);
      for (int r = 0; r < lanes; ++r) s[q * lanes + r] = add(x_l[r], y_l, s[q * lanes + r]);
    }
    return s;
  }
};

// X^T Y for the first columns: as many of X as a vector has lanes, `Columns` of Y.
template <int Columns, bool Fused = false>
RUV_INLINE neighbouring_sums<Columns> products_for_neighbouring_rows(index k, matrix<const double> x,
                                                                     matrix<const double> y, index ahead) {
  const neighbouring_products<Columns, Fused> step{x, y};
  return lane_sum<grouped<lanes, 0>>(neighbouring_sums<Columns>{}, k, step, ahead);
}

}  // namespace ruv::RUV_LEVEL
