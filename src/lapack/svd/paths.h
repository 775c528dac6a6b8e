// Which way a matrix takes to its singular values.
#pragma once

#include "lapack/svd/svd.h"

namespace ruv {

// From which length on a matrix is compressed; and from which on the factors of a complex one are formed.
template <class T>
inline index compressed_from(index order) {
  return static_cast<index>(is_complex<T> ? order * 17.0 / 9 : order * 11.0 / 6);
}
inline index formed_from(index order) { return static_cast<index>(order * 5.0 / 3); }

// What the bidiagonal solver takes of the complex work array: nothing.
template <class T>
inline long long solver_work(svd_job job, long long order) {
  return is_complex<T> ? 0 : job == svd_job::none ? 7 * order : 3 * order * order + 4 * order;
}

}  // namespace ruv
