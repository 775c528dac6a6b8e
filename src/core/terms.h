// One element, or a vector of them, taking several terms at once: the orders in which rows are updated by a group of
// columns. A term is a product not yet rounded: a matrix element and the multiplier of its column. Four of them are
// added as
//
//   chain(y, ..)   (((y + p0) + p1) + p2) + p3, each step a madd, so fused where the level fuses
//   joined(y, ..)  y + (((p0 + p1) + p2) + p3), every product rounded
//   halves(y, ..)  ((y + p0) + p1) + (p2 + p3), the first half as a chain, the second as a sum of its own
//   quad(y, ..)    ((y + p2) + p0) + (p3 + p1), two chains; the second starts with p3, rounded. Only levels that fuse
//                  have this order
#pragma once

#include "core/vec.h"

namespace ruv::RUV_LEVEL {

template <class A, class T>
struct term {
  A element;
  T multiplier;
  // The multiplier in every lane of the element's type. Beside a real element a complex multiplier stays as it is.
  RUV_INLINE auto factor() const {
    if constexpr (std::is_constructible_v<A, T>)
      return A(multiplier);
    else
      return multiplier;
  }
};
template <class A, class T>
term(A, T) -> term<A, T>;

// The factor that leads a complex product, that of A or that of B, is taken apart into its parts, as the first argument
// of mul() is. Which one leads shows where products are fused, and in signs of NaN, which are frozen up to sse3.
enum class leader : unsigned char { led_by_b, led_by_a };
using enum leader;

// load() for the factor of a product. A complex one stays in a register, as it is used twice.
template <class V, class X>
RUV_INLINE V load_factor(const X& x, index i) {
  const V factor = load<V>(x, i);
  if constexpr (is_complex<element_of<V>>) return in_register(factor);
  return factor;
}

// An element a and the factor t of its column, which serves many rows. Products that are not fused are the same
// whichever leads, but for the signs of NaN. So there t is taken apart, or has a sign changed, once for all rows.
template <class V>
RUV_INLINE term<V, V> column_term(V a, V t) {
  constexpr bool a_leads = fused || level_real_part == real_part::add_negated;
  return a_leads ? term<V, V>{a, t} : term<V, V>{t, a};
}

// An element of a vector x, or several in lanes, by which elements of A are multiplied. If x leads it is taken apart,
// otherwise its parts are exchanged: once for all columns. im_sign is 0, or -0 for products with conjugates of A, so
// that one loop serves both. Where the level does not fuse either factor may lead, and x does.
template <class V, bool XLeads = !fused>
struct vector_factor {
  V re_half, im_half;  // what x brings into the halves of a product, as cmul() has them
  RUV_INLINE vector_factor(V x, [[maybe_unused]] double im_sign) {
    if constexpr (!is_complex<element_of<V>>) {
      re_half = x;
    } else if constexpr (XLeads) {
      re_half = with_im_sign(of_parts<0, 0>(x), im_sign);
      im_half = with_signs(of_parts<1, 1>(x), V(cplx(-im_sign, 0.0)));
    } else {
      re_half = x;
      im_half = with_signs(exchanged(x), V(cplx(-im_sign, im_sign)));
    }
  }
  RUV_INLINE V times(V a) const {
    if constexpr (!is_complex<element_of<V>>)
      return a * re_half;
    else if constexpr (XLeads)
      return madd_parts(re_half, a, V(im_half.v * exchanged(a).v));
    else
      return madd_parts(of_parts<0, 0>(a), re_half, V(of_parts<1, 1>(a).v * im_half.v));
  }
};

template <class A, class T>
RUV_INLINE auto product(term<A, T> p) {
  return mul(p.element, p.factor());
}

template <class Y, class... Terms>
RUV_INLINE Y chain(Y y, Terms... terms) {
  ((y = madd(terms.element, terms.factor(), y)), ...);
  return y;
}

// (p0 + p1) + .., every product rounded.
template <class... Terms>
RUV_INLINE auto sum_of(Terms... terms) {
  return (... + product(terms));
}
template <class Y, class... Terms>
RUV_INLINE Y joined(Y y, Terms... terms) {
  return y + sum_of(terms...);
}

template <class Y, class P>
RUV_INLINE Y halves(Y y, P p0, P p1, P p2, P p3) {
  return chain(y, p0, p1) + sum_of(p2, p3);
}
template <class Y, class P>
RUV_INLINE Y halves(Y y, P p0, P p1, P p2, P p3, P p4, P p5, P p6, P p7) {
  return chain(y, p0, p1, p2, p3) + sum_of(p4, p5, p6, p7);
}

template <class Y, class P>
RUV_INLINE Y quad(Y y, P p0, P p1, P p2, P p3) {
  return chain(y, p2, p0) + chain(product(p3), p1);
}
// Without y: (p2 + p0) + (p3 + p1), where p2 is rounded, too.
template <class P>
RUV_INLINE auto quad(P p0, P p1, P p2, P p3) {
  return chain(product(p2), p0) + chain(product(p3), p1);
}

}  // namespace ruv::RUV_LEVEL
