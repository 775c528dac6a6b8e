// Loops over vectors whose elements do not depend on each other.
#pragma once

#include "core/vec.h"

namespace ruv::RUV_LEVEL {

// step(V(), i) for the elements from i on, as many as V has lanes: full vectors, then single elements.
template <class T, class Step>
RUV_INLINE void sweep(index n, Step step) {
  constexpr int W = lanes * sizeof(double) / sizeof(T);
  index i = 0;
  for (; n - i >= 4 * W; i += 4 * W)
    for (int v = 0; v < 4; ++v) step(vec<T, W>(), i + v * W);
  for (; n - i >= W; i += W) step(vec<T, W>(), i);
  for (; i < n; ++i) step(T(), i);
}

}  // namespace ruv::RUV_LEVEL
