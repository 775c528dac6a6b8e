// C := C + alpha op(A) op(A)^T for a small triangle, without gemm: the diagonal blocks of dsyrk. An element takes alpha
// times a sum of products, which are rounded first. How the sum is formed depends on row and column, and is frozen:
//
//   in groups of four columns   each lane of a vector sums up its share of the terms; the last terms, which fill no
//                               vector, follow one by one. Some rows fuse the products, see fused_rows()
//   in the last columns         rows are taken in pairs: the first has the order of dot_two_sums(), the second that of
//                               dot_one_sum(), and a last one without a neighbour that of dot_four_sums()
#pragma once

#include "blas/column_products.h"
#include "core/sums.h"
#include "core/sweep.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {

// With op(A) = A^T each group of four columns takes its rows in eights, then in fours, then one by one. These are the
// rows in eights for the group of column j: the only ones whose products are fused, where the level fuses.
RUV_INLINE range fused_rows(uplo half, index j, index n) {
  const index first = j / 4 * 4;
  if (n - first < 4) return {half == uplo::upper ? 0 : j, 0};
  return half == uplo::upper ? range{0, first / 8 * 8} : range{first + 3, (n - (first + 3)) / 8 * 8};
}

template <bool Plain>
struct syrk_block {
  static constexpr int W = lanes;
  static_assert(W <= 4, "the rows of four columns fill at least one vector");
  // Whether the address of a column decides how many terms come before the first whole group.
  static constexpr bool by_address = !Plain && level_is(processor_type::ssse3);

  uplo half;
  index n, k;
  double alpha;
  matrix<const double> a;
  matrix<double> c;
  bool from_zero;  // C is not read

  // Row i of op(A), with its k elements.
  RUV_INLINE auto row(index i) const {
    if constexpr (Plain)
      return strided<const double>(&a(i, 0), k, a.ld);
    else
      return a.column(i);
  }
  RUV_INLINE index ahead_of(index j) const { return by_address ? elements_before_boundary<16>(a.column(j)) : 0; }
  // Adds alpha times a sum to C(i, j), or a vector of sums to the rows from i on.
  template <class V>
  RUV_INLINE void add(index i, index j, V sum) const {
    double* const to = &c(i, j);
    store(to, 0, madd(V(alpha), sum, from_zero ? V(0.0) : load<V>(to, 0)));
  }

  // op(A) = A: whole vectors of rows from i on, in four columns from j on. C takes only the sums of the rows from
  // `first` on, and in a vector that the diagonal cuts only those of its triangle.
  template <int Vectors>
  void rows_of_plain(index i, index first, index j) const {
    using sums = many<real_vector, 4 * Vectors>;  // those of one column after the other
    const double *const of_rows = &a(i, 0), *const of_columns = &a(j, 0);
    const index ld = a.ld;
    const auto step = [=](sums s, index l) {
      for (int v = 0; v < Vectors; ++v) {
        const real_vector x = load<real_vector>(of_rows, l * ld + v * W);
        for (int q = 0; q < 4; ++q)
          s[q * Vectors + v] = s[q * Vectors + v] + x * spread<real_vector>(of_columns + l * ld + q);
      }
      return s;
    };
    sums s{};
    for (index l = add_interleaved<W>(s, 0, k, step); l < k; ++l) s = step(s, l);
    unrolled<4>([=, this](auto q) {
      for (int v = 0; v < Vectors; ++v) {
        const index row = i + v * W, column = j + q;
        if (row >= first && is_stored(half, row, column) && is_stored(half, row + W - 1, column))
          add(row, column, s[q * Vectors + v]);
        else
          add_one_by_one(row, first, column, s[q * Vectors + v]);
      }
    });
  }
  // Out of line, as few vectors are cut.
  [[gnu::noinline]] void add_one_by_one(index i, index first, index j, real_vector sums) const {
    for (int w = 0; w < W; ++w)
      if (i + w >= first && is_stored(half, i + w, j)) add(i + w, j, sums[w]);
  }
  void columns_of_plain(index j) const {
    index i = half == uplo::upper ? 0 : j;
    const index end = half == uplo::upper ? j + 4 : n;
    for (; end - i >= 2 * W; i += 2 * W) rows_of_plain<2>(i, i, j);
    for (; end - i >= W; i += W) rows_of_plain<1>(i, i, j);
    if (i < end) rows_of_plain<1>(end - W, i, j);  // goes back over finished rows, so as not to read past the last one
  }

  // op(A) = A^T: whole vectors of rows, in four columns from j on.
  template <bool Fused>
  void rows_of_transposed(index from, index to, index j, index ahead) const {
    for (index i = from; i < to; i += W)
      for (index q = j; q < j + 4; q += columns_at_once) {
        const auto sums =
            products_for_neighbouring_rows<columns_at_once, Fused>(k, a.block(0, i), a.block(0, q), ahead);
        for (int e = 0; e < columns_at_once; ++e) add(i, q + e, sums[e]);
      }
  }
  void row_of_transposed(index i, index j) const {
    const auto sums = products_of_columns<1, 4>(k, a.block(0, i), a.block(0, j), ahead_of(i));
    for (int q = 0; q < 4; ++q) add(i, j + q, sums[q]);
  }
  // The triangle of three rows and columns on the diagonal, from element (j, j) on.
  void corner_of_transposed(index j, index ahead) const {
    constexpr int columns[][2] = {{0, 0}, {0, 1}, {0, 2}, {1, 1}, {1, 2}, {2, 2}};  // of A, for each product
    const auto step = [&]<class V>(many<V, 6> s, index l) {
      const V x[] = {load<V>(a.column(j), l), load<V>(a.column(j + 1), l), load<V>(a.column(j + 2), l)};
      for (int e = 0; e < 6; ++e) s[e] = s[e] + x[columns[e][0]] * x[columns[e][1]];
      return s;
    };
    const auto sums = lane_sum<grouped<W, 0>>(many<double, 6>{}, k, step, ahead);
    for (int e = 0; e < 6; ++e) {
      const index lower = j + columns[e][0], higher = j + columns[e][1];
      half == uplo::upper ? add(lower, higher, sums[e]) : add(higher, lower, sums[e]);
    }
  }
  // In an upper triangle: whole vectors of rows above j, row j, and the triangle of three below it. In a lower one: the
  // triangle of three from row j on, whole vectors of rows from j + 3 on, and single rows. The address of one column
  // decides for many rows how many terms come before the first whole group.
  void columns_of_transposed(index j) const {
    const index ahead = ahead_of(j + 3), eights = fused_rows(half, j, n).end();
    if (half == uplo::upper) {
      rows_of_transposed<fused>(0, eights, j, ahead);
      rows_of_transposed<false>(eights, j, j, ahead);
      row_of_transposed(j, j);
      corner_of_transposed(j + 1, ahead);
    } else {
      const index fours = j + 3 + (n - (j + 3)) / 4 * 4;
      corner_of_transposed(j, ahead_of(j));
      rows_of_transposed<fused>(j + 3, eights, j, ahead);
      rows_of_transposed<false>(eights, fours, j, ahead);
      for (index i = fours; i < n; ++i) row_of_transposed(i, j);
    }
  }

  // A column outside the groups of four: rows in pairs, then a single one.
  void single_column(index j) const {
    const auto y = row(j);
    const index ahead = ahead_of(j);
    const range rows = stored(half, j, n);
    index i = rows.first;
    // Short sums take their terms in turn in every row: so neighbouring rows may go side by side.
    if (!Plain && k < 4 * W)
      for (; rows.end() - i >= W; i += W)
        add(i, j, products_for_neighbouring_rows<1>(k, a.block(0, i), a.block(0, j), all)[0]);
    for (; rows.end() - i >= 2; i += 2) {
      add(i, j, dot_two_sums<W>(0, k, row(i), y, ahead));
      add(i + 1, j, dot_one_sum<W>(0, k, row(i + 1), y, ahead));
    }
    if (i < rows.end()) add(i, j, dot_four_sums<W>(0, k, row(i), y, ahead));
  }

  [[gnu::noinline]] void run() const {
    // An empty sum is added only to an upper C with a plain A: -0 becomes +0, and an infinite alpha leaves NaN.
    if (k == 0 && !(Plain && half == uplo::upper)) return;
    index j = 0;
    for (; n - j >= 4; j += 4)
      if constexpr (Plain)
        columns_of_plain(j);
      else
        columns_of_transposed(j);
    for (; j < n; ++j) single_column(j);
  }
};

}  // namespace ruv::RUV_LEVEL
