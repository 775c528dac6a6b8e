// Squares of a matrix, as many rows and columns as a vector has lanes, and their mirror images: a triangle meets the
// other one by `sweep_squares`.
#pragma once

#include "blas/panels.h"

namespace ruv::RUV_LEVEL {

template <class V>
struct square {
  V column[lanes_of<V>];

  template <class T>
  RUV_INLINE square(matrix<T> a, index i, index j) {
    for (int q = 0; q < lanes_of<V>; ++q) column[q] = load<V>(a.column(j + q), i);
  }
  template <class T>
  RUV_INLINE void put(matrix<T> a, index i, index j) const {
    for (int q = 0; q < lanes_of<V>; ++q) store(a.column(j + q), i, column[q]);
  }
  template <class F>
  RUV_INLINE square each(F f) const {
    square r = *this;
    for (V& x : r.column) x = f(x);
    return r;
  }
  template <bool Conjugated = false>
  RUV_INLINE square mirrored() const {
    square r = *this;
    transpose(r.column);
    for (V& x : r.column) x = conj_if<Conjugated>(x);
    return r;
  }
  RUV_INLINE friend square operator+(square a, const square& b) {
    for (int q = 0; q < lanes_of<V>; ++q) a.column[q] = a.column[q] + b.column[q];
    return a;
  }
};

}  // namespace ruv::RUV_LEVEL
