// Where the arrays of the reductions to tridiagonal form lie.
#pragma once

#include "core/sums.h"

namespace ruv::RUV_LEVEL {

// How many rows there are before the first that lies on a 16-byte boundary in both vectors and in all columns: 0, 1, or
// `all` if none does.
template <class T>
index rows_to_boundary(matrix<const T> a, const T* x, const T* y) {
  const index rows = lead<16>(a.data);
  const bool in_phase = rows == lead<16>(x) && rows == lead<16>(y) && a.ld * sizeof(T) % 16 == 0;
  return in_phase ? rows : all;
}

}  // namespace ruv::RUV_LEVEL
