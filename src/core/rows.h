// One element, or a vector of them, taking several terms at once: the orders in which rows are updated by a group of
// columns. A term is a product not yet rounded: a matrix element and the multiplier of its column.
#pragma once

#include "core/vec.h"

namespace ruv::RUV_LEVEL {

template <class A, class T>
struct term {
  A a;
  T t;
  // The multiplier in every lane of the element; a real element takes a complex one as it is.
  RUV_INLINE auto factor() const {
    if constexpr (std::is_constructible_v<A, T>)
      return A(t);
    else
      return t;
  }
};
template <class A, class T>
term(A, T) -> term<A, T>;

template <class A, class T>
RUV_INLINE auto product(term<A, T> p) {
  return mul(p.a, p.factor());
}

// ((y + p0) + p1) + ..; each step is madd, so fused where the level fuses.
template <class Y>
RUV_INLINE Y chain(Y y) {
  return y;
}
template <class Y, class A, class T, class... Terms>
RUV_INLINE Y chain(Y y, term<A, T> p, Terms... rest) {
  return chain(madd(p.a, p.factor(), y), rest...);
}

// (p0 + p1) + .., every product rounded.
template <class P, class... Terms>
RUV_INLINE auto sum_of(P first, Terms... rest) {
  auto s = product(first);
  ((s = s + product(rest)), ...);
  return s;
}

// y + ((p0 + p1) + ..)
template <class Y, class... Terms>
RUV_INLINE Y joined(Y y, Terms... terms) {
  return y + sum_of(terms...);
}

// The first half of the terms chained onto y, the second half summed among themselves, then the two added.
template <class Y, class P>
RUV_INLINE Y halves(Y y, P p0, P p1, P p2, P p3) {
  return chain(y, p0, p1) + sum_of(p2, p3);
}
template <class Y, class P>
RUV_INLINE Y halves(Y y, P p0, P p1, P p2, P p3, P p4, P p5, P p6, P p7) {
  return chain(y, p0, p1, p2, p3) + sum_of(p4, p5, p6, p7);
}

// ((y + p2) + p0) + (p3 + p1), p0 to p2 fused and p3 rounded first; without y, p2 is rounded in its place. Only levels
// that fuse have this order.
template <class Y, class P>
RUV_INLINE Y quad(Y y, P p0, P p1, P p2, P p3) {
  return chain(y, p2, p0) + chain(product(p3), p1);
}
template <class P>
RUV_INLINE auto quad(P p0, P p1, P p2, P p3) {
  return chain(product(p2), p0) + chain(product(p3), p1);
}

}  // namespace ruv::RUV_LEVEL
