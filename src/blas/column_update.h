// Updates of a matrix by one column, or two, times a row: each element changes once, in place.
#pragma once

#include "blas/axpy_order.h"
#include "blas/sse41.h"
#include "core/kernels.h"
#include "core/sweep.h"

namespace ruv::RUV_LEVEL {

// column(i) := f(column(i), i) for the rows given. Columns can be too short for the processor to foresee the next one,
// so that is fetched into the second-level cache meanwhile.
template <class T, class F>
RUV_INLINE void update_column(range rows, T* column, const T* next, F f) {
  constexpr int vectors = lanes == 4 ? 1 : 4;  // in a turn of the loop: columns are short, but small vectors many
  each_row<T, vectors>(column, rows, [=]<class V>(V a, index i) {
    __builtin_prefetch(next + i, 0, 2);
    return f(a, i);
  });
}

// column := column + t x. At these levels complex columns beside an x with increment 1 round as axpy does, which
// moreover does nothing for a factor of zero.
template <class T, class X>
RUV_INLINE void add_multiple(range rows, T t, X x, T* column, const T* next) {
  constexpr bool as_axpy = level_from(tier::ssse3);
  if constexpr (as_axpy && is_complex<T> && neighbours<X>) {
    if (t == T(0)) return;
    if (keeps_ssse3_form()) return axpy(rows.count, t, x + rows.first, 1, column + rows.first, 1);
    update_column(rows, column, next,
                  [=]<class V>(V a, index i) { return add_product<adjacent_axpy>(t, load<V>(x, i), a); });
  } else {
    update_column(rows, column, next, [=]<class V>(V a, index i) { return madd(load<V>(x, i), V(t), a); });
  }
}

}  // namespace ruv::RUV_LEVEL
