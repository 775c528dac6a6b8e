// C := beta C over a block or a triangle.
#pragma once

#include "core/sweep.h"

namespace ruv::RUV_LEVEL {

// beta = 0 stores +0 and reads nothing; any other beta multiplies, 1 as well, which shows with infinities.
template <class T>
void scale_always(part which, index m, index n, matrix<T> c, T beta) {
  for (index j = 0; j < n; ++j) {
    const range rows = stored(which, j, m, n);
    T* column = c.column(j);
    if (beta == T(0))
      for (index i = rows.first; i < rows.end(); ++i) column[i] = T(0);
    else
      each_row<T>(column, rows, [=]<class V>(V x, index) { return mul(x, V(beta)); });
  }
}

// The same, but beta = 1 leaves C untouched.
template <class T>
void scale(part which, index m, index n, matrix<T> c, T beta) {
  if (!(beta == T(1))) scale_always(which, m, n, c, beta);
}

}  // namespace ruv::RUV_LEVEL
