// The magnitudes of a vector's elements, |x| or |re| + |im|, as a view for sums and searches.
#pragma once

#include "core/vec.h"

namespace ruv::RUV_LEVEL {

template <class X>
struct magnitudes {
  X x;
  RUV_INLINE double operator[](index i) const { return magnitude(x[i]); }
};
template <class X>
magnitudes(X) -> magnitudes<X>;

// Real elements next to each other take one load.
template <class V>
RUV_INLINE V load(const magnitudes<const double*>& terms, index i) {
  return magnitude(load<V>(terms.x, i));
}

}  // namespace ruv::RUV_LEVEL
