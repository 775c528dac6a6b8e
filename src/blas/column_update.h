// Updates of a matrix by one column, or two, times a row: each element changes once, in place.
#pragma once

#include "core/kernels.h"
#include "core/rows.h"
#include "core/sweep.h"

namespace ruv::RUV_LEVEL {

// column(i) := f(column(i), i) for the rows given. Columns can be too short for the processor to foresee the next one,
// so that is fetched into the second-level cache meanwhile.
template <class T, class F>
RUV_INLINE void update_column(range rows, T* column, const T* next, F f) {
  each_row<T, 1>(column, rows, [=]<class V>(V a, index i) {
    __builtin_prefetch(next + i, 0, 2);
    return f(a, i);
  });
}

// column := column + t x. Complex columns at unit stride are left to axpy where it rounds in a way of its own; it does
// nothing for a factor of zero.
template <class T, class X>
RUV_INLINE void add_multiple(range rows, T t, X x, T* column, const T* next) {
  constexpr bool calls_axpy = per_level(false, false, false, true, true, true, true);
  if constexpr (calls_axpy && is_complex<T> && neighbours<X>)
    axpy(rows.count, t, x + rows.first, 1, column + rows.first, 1);
  else
    update_column(rows, column, next, [=]<class V>(V a, index i) { return madd(load<V>(x, i), V(t), a); });
}

}  // namespace ruv::RUV_LEVEL
