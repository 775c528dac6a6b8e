// Which way a matrix takes to its singular values.
#pragma once

#include "lapack/svd/svd.h"

namespace ruv {

// From which length on a matrix is compressed; and from which on the factors of a complex one are formed.
template <class T>
inline double compressed_from(double order) {
  return std::floor(is_complex<T> ? order * 17 / 9 : order * 11 / 6);
}
inline double formed_from(double order) { return std::floor(order * 5 / 3); }

// What is counted for the bidiagonal solver. It takes nothing of a complex work array, and for values alone 4 of the 7.
template <class T>
inline double solver_work(svd_job job, double order) {
  return is_complex<T> ? 0 : job == svd_job::none ? 7 * order : 3 * order * order + 4 * order;
}

}  // namespace ruv
