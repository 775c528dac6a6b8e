// Products in which C has few rows, or few columns if it is seen transposed: some elements stay in registers while they
// take all their terms.
#pragma once

#include "blas/add_columns.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {

// A few rows: one vector, or several, of which the last ends with them and may share a row with the one before it.
template <class T, int Rows>
struct few_rows {
  using V = std::conditional_t<Rows == 1 && !is_complex<T>, T,
                               vec<T, is_complex<T>       ? at_most(Rows, per_vector<T>)
                                      : Rows % lanes == 0 ? lanes
                                                          : 2>>;
  static constexpr int W = lanes_of<V>, vectors = (Rows + W - 1) / W;
  static constexpr int first(int v) { return v + 1 < vectors ? v * W : Rows - W; }
};

// The elements of one column: contiguous, or not.
template <class T>
RUV_INLINE T* rows_of(const matrix<T>& c, index j) {
  return c.column(j);
}
template <class T>
RUV_INLINE strided<T> rows_of(const op_matrix<T>& c, index j) {
  return {c.at(0, j), 1, c.row_step};
}

// The factor with many columns, which may come from memory: then the next ones are fetched while some are read. Those
// of a near matrix are asked for where they are read, which costs nothing.
template <class T>
struct far_op_matrix : op_matrix<T> {
  bool far;
};
template <class T>
inline constexpr bool fetched<far_op_matrix<T>> = true;

// The columns j .. end-1 of C, so many at a time while they last: c(i, j) := sum(read, p), where read() is what it
// holds and p(l) its term l, x(i, l) y(l, j). The columns of x are contiguous. Returns the first column that is left.
template <int Rows, int Columns, class T, class Y, class C, class Sum>
RUV_INLINE index compute_some_columns(const matrix<const T>& x, const Y& y, const C& c, index j, index end, Sum sum) {
  using rows = few_rows<T, Rows>;
  constexpr int elements = Columns * rows::vectors;
  using S = many<typename rows::V, elements>;
  constexpr auto row = [](int e) { return rows::first(e % rows::vectors); };
  constexpr auto column = [](int e) { return e / rows::vectors; };
  for (; end - j >= Columns; j += Columns) {
    const T* const factors = y.at(0, j);
    [[maybe_unused]] const T* asked_for = factors;
    if constexpr (fetched<Y>)
      if (y.far) asked_for = y.at(0, j + Columns);
    const auto read = [&]() __attribute__((always_inline)) {
      S s;
      unrolled<elements>([&](auto e) { s[e] = load<typename rows::V>(rows_of(c, j + column(e)), row(e)); });
      return s;
    };
    const auto p = [&](index l) __attribute__((always_inline)) {
      if constexpr (fetched<Y>)
        for (int q = 0; q < Columns; ++q) __builtin_prefetch(asked_for + l * y.row_step + q * y.column_step);
      term<S, S> p;
      unrolled<elements>([&](auto e) {
        p.a[e] = load<typename rows::V>(x.column(l), row(e));
        p.t[e] = spread<typename rows::V>(factors + l * y.row_step + column(e) * y.column_step);
      });
      return p;
    };
    const S s = sum(read, p);
    unrolled<elements>([&](auto e) { store(rows_of(c, j + column(e)), row(e), s[e]); });
  }
  return j;
}
// The same with as many columns at a time as each number says, one after the other.
template <int Rows, int... Columns, class T, class Y, class C, class Sum>
RUV_INLINE index compute_columns(const matrix<const T>& x, const Y& y, const C& c, index j, index end, Sum sum) {
  ((j = compute_some_columns<Rows, Columns>(x, y, c, j, end, sum)), ...);
  return j;
}

}  // namespace ruv::RUV_LEVEL
