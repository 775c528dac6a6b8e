// C := C + alpha op(A) op(A)^T for a small triangle, without gemm: the diagonal blocks of dsyrk. The place of an
// element in the block decides in which order its sum is formed.
#pragma once

#include "core/sums.h"
#include "core/sweep.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {

template <bool Plain>
class syrk_block {
  static constexpr int W = lanes;
  static_assert(W <= 4, "the rows of four columns fill at least one vector");
  // Whether the address of a column decides how many terms come before the first whole group.
  static constexpr bool by_address = !Plain && level_is(tier::ssse3);

  uplo half;
  index n, k;
  double alpha;
  matrix<const double> a;
  matrix<double> c;

  // Row i of op(A), with its k elements.
  RUV_INLINE auto row(index i) const {
    if constexpr (Plain)
      return strided<const double>(&a(i, 0), k, a.ld);
    else
      return a.column(i);
  }
  RUV_INLINE index ahead_of(index j) const { return by_address ? terms_before_boundary<16>(a.column(j)) : 0; }
  RUV_INLINE void add(index i, index j, double sum) const {
    if (is_stored(half, i, j)) c(i, j) = madd(alpha, sum, c(i, j));
  }

  // V vectors of rows from i on of four columns from j on, op(A) = A: the sums of the rows stand side by side.
  template <int V>
  void rows_of_plain(index i, index first, index j) const {
    using sums = many<real_vector, 4 * V>;
    const double *const x = &a(i, 0), *const y = &a(j, 0);
    const index ld = a.ld;
    const auto step = [=](sums s, index l) {
      for (int v = 0; v < V; ++v) {
        const real_vector rows = load<real_vector>(x, l * ld + v * W);
        for (int q = 0; q < 4; ++q) s[q * V + v] = s[q * V + v] + rows * spread<real_vector>(y + l * ld + q);
      }
      return s;
    };
    sums s{};
    for (index l = add_interleaved<W>(s, 0, k, step); l < k; ++l) s = step(s, l);
    double sum[4 * V * W];  // column by column; each takes what lies in the triangle
    unrolled<4 * V>([&](auto e) { store(&sum[0], e * W, s[e]); });
    for (int q = 0; q < 4; ++q) {
      const range rows = stored(half, j + q, n);
      const index from = at_least(first, rows.first), end = at_most(i + V * W, rows.end());
      each_row<double, 1>(c.column(j + q), {from, end - from},
                          [&]<class R>(R x, index r) { return madd(R(alpha), load<R>(&sum[q * V * W], r - i), x); });
    }
  }
  void columns_of_plain(index j) const {
    index i = half == uplo::upper ? 0 : j;
    const index end = half == uplo::upper ? j + 4 : n;
    for (; end - i >= 2 * W; i += 2 * W) rows_of_plain<2>(i, i, j);
    for (; end - i >= W; i += W) rows_of_plain<1>(i, i, j);
    if (i < end) rows_of_plain<1>(end - W, i, j);  // goes back over finished rows, so as not to read past the last one
  }

  // R rows from i on of four columns from j on, op(A) = A^T: each sum runs over the lanes.
  template <bool Fused, int R>
  RUV_INLINE void tile(index i, index j, index ahead) const {
    const double *x[R], *y[4];
    for (int r = 0; r < R; ++r) x[r] = a.column(i + r);
    for (int q = 0; q < 4; ++q) y[q] = a.column(j + q);
    const auto sums = lane_sum<grouped<W, 0>>(
        many<double, 4 * R>{}, k,
        [&]<class V>(many<V, 4 * R> s, index l) {
          V x_l[R];
          for (int r = 0; r < R; ++r) x_l[r] = load<V>(x[r], l);
          for (int q = 0; q < 4; ++q) {
            const V y_l = load<V>(y[q], l);
            for (int r = 0; r < R; ++r) {
              V& sum = s[q * R + r];
              sum = Fused ? madd(x_l[r], y_l, sum) : sum + x_l[r] * y_l;
            }
          }
          return s;
        },
        ahead);
    for (int q = 0; q < 4; ++q)
      for (int r = 0; r < R; ++r) add(i + r, j + q, sums[q * R + r]);
  }
  template <bool Fused>
  void rows(index from, index to, index j, index ahead) const {
    for (; to - from >= 2; from += 2) tile<Fused, 2>(from, j, ahead);
    if (from < to) tile<Fused, 1>(from, j, ahead);
  }
  // The rows fall into runs of eight, then four, then single ones. Eight at a time are fused where the level fuses; one
  // column decides for a whole run how many terms come before the groups.
  void columns_of_transposed(index j) const {
    const index last = ahead_of(j + 3);
    if (half == uplo::upper) {
      const index eights = j / 8 * 8;
      rows<true>(0, eights, j, last);
      rows<false>(eights, j, j, last);
      rows<false>(j, j + 1, j, ahead_of(j));
      rows<false>(j + 1, j + 4, j, last);
    } else {
      const index below = n - (j + 3), eights = j + 3 + below / 8 * 8, fours = j + 3 + below / 4 * 4;
      rows<false>(j, j + 3, j, ahead_of(j));
      rows<true>(j + 3, eights, j, last);
      rows<false>(eights, fours, j, last);
      for (index i = fours; i < n; ++i) rows<false>(i, i + 1, j, ahead_of(i));
    }
  }

  // A column outside the groups of four: rows in pairs, then a single one.
  void single(index j) const {
    const auto y = row(j);
    const index ahead = ahead_of(j);
    const range rows = stored(half, j, n);
    index i = rows.first;
    for (; rows.end() - i >= 2; i += 2) {
      add(i, j, dot_two_sums<W>(0, k, row(i), y, ahead));
      add(i + 1, j, dot_one_sum<W>(0, k, row(i + 1), y, ahead));
    }
    if (i < rows.end()) add(i, j, dot_four_sums<W>(0, k, row(i), y, ahead));
  }

 public:
  syrk_block(uplo half, index n, index k, double alpha, matrix<const double> a, matrix<double> c)
      : half(half), n(n), k(k), alpha(alpha), a(a), c(c) {
    // An empty sum is added in one case only: there -0 becomes +0, and an infinite alpha leaves NaN.
    if (k == 0 && !(Plain && half == uplo::upper)) return;
    index j = 0;
    for (; n - j >= 4; j += 4)
      if constexpr (Plain)
        columns_of_plain(j);
      else
        columns_of_transposed(j);
    for (; j < n; ++j) single(j);
  }
};

}  // namespace ruv::RUV_LEVEL
