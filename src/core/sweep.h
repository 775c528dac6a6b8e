// Loops over elements that do not depend on each other: whole vectors first, then single elements.
#pragma once

#include "core/vec.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {

// step(V(), i) for the elements from i on, as many as V has lanes.
template <class T, class Step>
RUV_INLINE void sweep(index n, Step step) {
  constexpr int W = width<T>;
  index i = 0;
  for (; n - i >= 4 * W; i += 4 * W)
    for (int v = 0; v < 4; ++v) step(vec<T, W>(), i + v * W);
  for (; n - i >= W; i += W) step(vec<T, W>(), i);
  for (; i < n; ++i) step(T(), i);
}

// x(i) := step(x(i), i) for a range of rows, by whole vectors where they are neighbours.
template <class T, class X, class Step>
RUV_INLINE void each_row(X x, range rows, Step step) {
  if constexpr (std::is_pointer_v<X>)
    sweep<T>(rows.count, [&]<class V>(V, index i) {
      i += rows.first;
      store(x, i, step(load<V>(x, i), i));
    });
  else
    for (index i = rows.first; i < rows.end(); ++i) x[i] = step(x[i], i);
}

}  // namespace ruv::RUV_LEVEL
