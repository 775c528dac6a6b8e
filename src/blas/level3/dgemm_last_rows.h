// From ssse3 on rows that fill a vector are plain sums. Those that are left go through the depth in lanes.
#pragma once

#include "blas/level3/dgemm_small.h"
#include "blas/level3/dgemm_tile.h"

namespace ruv::RUV_LEVEL {

// The depth of a slice is at most this.
inline constexpr index deepest = 256;

// The elements e(0), e(1), .. in the lanes of a vector; where there are fewer, zeros in the others.
template <class Element>
RUV_INLINE real_vector side_by_side(index count, Element e) {
  real_vector v(0.0);
  if (count >= lanes)
    unrolled<lanes>([&](auto w) { v.set(w, e(w)); });
  else
    unrolled<lanes - 1>([&](auto w) {
      if (w < count) v.set(w, e(w));
    });
  return v;
}

// A row of A or a column of B with its elements side by side, and zeros behind them.
struct gathered {
  alignas(32) double x[deepest];
  template <class Value>
  RUV_INLINE gathered(const op_matrix<const double>& a, index i, range slice, index padded, Value value) {
    for (index l = 0; l < padded; l += lanes)
      store(&x[l], 0, side_by_side(slice.count - l, [&](int w) { return value(a(i, slice.first + l + w)); }));
  }
};

// A row that fills no vector: its sums go through the depth in lanes. All columns of a packed panel, in pairs.
using panel_row = many<vec<double, 2>, tile_columns / 2>;
RUV_INLINE panel_row sum_in_panel(index depth, const double* x, const double* panel, index ahead) {
  const auto step = [&]<class S>(S s, index l) {
    for (int v = 0; v < tile_columns / 2; ++v) {
      const auto p = [&](index l) {
        return vec<double, 2>(x[l]) * load<vec<double, 2>>(panel, l * tile_columns + 2 * v);
      };
      if constexpr (std::is_same_v<S, panel_row>)
        s[v] = s[v] + p(l);
      else
        for (int w = 0; w < lanes; ++w) s[v][w] = s[v][w] + p(l + w);
    }
    return s;
  };
  return lane_sum<grouped<lanes, 0>>(panel_row{}, depth, step, ahead);
}

// Four columns of B where they lie: no zeros stand behind the last element of a padded depth.
RUV_INLINE many<double, 4> sum_in_columns(index depth, index padded, const double* x, matrix<const double> b,
                                          index ahead) {
  const auto step = [&]<class V>(many<V, 4> s, index l) {
    for (int q = 0; q < 4; ++q) s[q] = s[q] + load<V>(x, l) * load<V>(b.column(q), l);
    return s;
  };
  if (depth == padded) return lane_sum<grouped<lanes, 0>>(many<double, 4>{}, depth, step, ahead);
  partial_sums<many<double, 4>, lanes, 1> s({});
  const index whole = s.template add<0>(0, depth, step);
  s.template add<0>(whole, padded, [&]<class V>(many<V, 4> s, index l) {
    for (int q = 0; q < 4; ++q)
      s[q] = s[q] + load<V>(x, l) * side_by_side(depth - l, [&](int w) { return b(l + w, q); });
    return s;
  });
  return s.total();
}

// The depth two steps at a time. In the last column of an odd number their products are added to each other first.
RUV_INLINE double sum_in_pairs(index depth, const double* x, const double* y, bool last, bool in_place) {
  const auto p = [&]<class V>(V, index q, int t) {
    return load<V>(strided<const double>(x + t, 1, 2), q) * load<V>(strided<const double>(y + t, 1, 2), q);
  };
  const auto one_by_one = [&](auto s, index q) { return s + p(s, q, 0) + p(s, q, 1); };
  const auto joined = [&](auto s, index q) { return s + (p(s, q, 0) + p(s, q, 1)); };
  double s = !last      ? lane_sum<grouped<2, 0>>(0.0, depth / 2, one_by_one)
             : in_place ? lane_sum<grouped<2, 0, 1, 0, 1>>(0.0, depth / 2, joined)
                        : lane_sum<grouped<2, 0, 1, 2, 3>>(0.0, depth / 2, joined);
  if (depth % 2 != 0) s = s + x[depth - 1] * y[depth - 1];
  return s;
}

// The last rows, which fill no vector. Orders depend on whether B counts as read `in_place`, whatever is really packed.
template <index Granule, bool InPairs, class Packed>
void multiply_last_rows(const Packed& packed, range rows, range columns, range slice, double beta, bool in_place) {
  static_assert(depth_granule % Granule == 0, "the steps that a row reads are there, as zeros if need be");
  const index padded = panel_depth(slice.count), depth = in_place ? slice.count : round_up(slice.count, Granule);
  const op_matrix<const double> b = packed.b.block(slice.first, columns.first);
  const auto ahead = [&](index j) {
    return in_place && b.row_step == 1 ? terms_before_boundary<real_boundary>(b.at(0, j)) : 0;
  };
  const index in_lanes = InPairs ? 0 : columns.count / 4 * 4;
  const index ahead_of_all = ahead(3);  // every fourth column decides; they lie 32 bytes apart, or a multiple
  for (index i = rows.first; i < rows.end(); ++i) {
    const gathered row(packed.a, i, slice, depth, packed.for_a());
    const double* const x = row.x;
    const matrix<double> to = packed.c.block(i, columns.first);
    if (packed.packs_b)
      for (index j = 0; j < in_lanes; j += tile_columns) {
        const panel_row s = sum_in_panel(depth, x, packed.packed_b + j * padded, ahead_of_all);
        for (int q = 0; q < at_most(tile_columns, in_lanes - j); ++q) merge(s[q / 2][q % 2], beta, to.column(j + q));
      }
    else
      for (index j = 0; j < in_lanes; j += 4) {
        const many<double, 4> s = sum_in_columns(slice.count, depth, x, {b.at(0, j), b.column_step}, ahead_of_all);
        for (int q = 0; q < 4; ++q) merge(s[q], beta, to.column(j + q));
      }
    // Of three rows each counts as a second one.
    const place p = rows.count == 1 ? place::alone : rows.count == 2 && i == rows.first ? place::first : place::second;
    for (index j = in_lanes; j < columns.count; ++j) {
      const gathered column(b.transposed(), j, {0, slice.count}, depth, [](double x) { return x; });
      const double* const y = column.x;
      merge(InPairs ? sum_in_pairs(depth, x, y, j == columns.count / 2 * 2, in_place)
                    : edge_sum(p, depth, x, y, ahead(j)),
            beta, to.column(j));
    }
  }
}

}  // namespace ruv::RUV_LEVEL
