// A complex triangle beside B, several right-hand sides at a time: the columns of B, or its rows if the triangle stands
// on the right. Lanes belong to different sides, so each is computed as if it were alone.
#pragma once

#include "blas/triangle_beside.h"

namespace ruv::RUV_LEVEL {

// The same element of each side, real and imaginary parts apart: products need no shuffles.
struct sides {
  using part = real_row;
  part re, im;
  sides() = default;
  RUV_INLINE sides(part re, part im) : re(re), im(im) {}
  RUV_INLINE friend sides operator+(sides a, sides b) { return {a.re + b.re, a.im + b.im}; }
  RUV_INLINE friend sides operator-(sides a, sides b) { return {a.re - b.re, a.im - b.im}; }
};

// The product of a factor with an element of B. Which of them leads shows in the imaginary part, where it is fused.
enum class lead_by { element, factor };
RUV_INLINE sides times(const cplx* factor, sides x, lead_by first) {
  const auto re = spread<sides::part>(&factor->re), im = spread<sides::part>(&factor->im);
  return {madd(re, x.re, -(im * x.im)),
          first == lead_by::factor ? madd(re, x.im, im * x.re) : madd(x.re, im, x.im * re)};
}

template <>
struct accumulator<sides, 1> : lone_accumulator<sides> {};

// How a sum deals its terms: to two sums in turn, at first only while groups of eight last; to four; or in runs of four
// to three sums. s and the terms 0 .. n-1.
enum class dealt { singly, twos, eights, eights_twos, fours, runs };
inline constexpr dealt usual_deal = lanes == 4 ? dealt::twos : dealt::singly;
template <class S, class Step>
RUV_INLINE S dealt_sum(dealt how, S s, index n, Step step) {
  using twos = deal<1, 0, 1>;
  using eights = deal<1, 0, 1, 0, 1, 0, 1, 0, 1>;
  switch (how) {
    case dealt::twos:
      return lane_sum<twos>(s, n, step);
    case dealt::eights:
      return lane_sum<eights>(s, n, step);
    case dealt::eights_twos:
      return lane_sum<eights, twos>(s, n, step);
    case dealt::fours:
      return lane_sum<deal<1, 0, 2, 1, 3>>(s, n, step);  // joined as the lanes of a vector are
    case dealt::runs:
      return lane_sum<deal<1, 0, 1, 2, 1>>(s, n, step);
    default:
      return lane_sum<>(s, n, step);
  }
}

// The same for products, of which the last of an odd number can be led by another factor than the rest.
struct leads {
  lead_by rest = lead_by::element, odd = rest;
};
RUV_INLINE sides sum_of_products(dealt how, sides s, index n, const cplx* factors, const sides* x, leads by) {
  const auto step_led_by = [=](lead_by first) {
    return [=](sides s, index k) { return s + times(factors + k, x[k], first); };
  };
  if constexpr (!fused) return dealt_sum(how, s, n, step_led_by(lead_by::element));
  const index even = n / 2 * 2;
  if (by.rest == lead_by::element)
    s = dealt_sum(how, s, even, step_led_by(lead_by::element));
  else
    s = dealt_sum(how, s, even, step_led_by(lead_by::factor));
  return even < n ? step_led_by(by.odd)(s, even) : s;
}

// Moves the lines of some sides into lanes and back, from the first line to the last or the other way round. Lanes
// without a side are 0.
RUV_INLINE void gather(const beside<cplx>& p, range of, bool forward, sides* x) {
  const op_matrix<cplx> b(p.part_of_b(0, of.first), p.at == side::left ? op::none : op::trans);
  for (index i = 0; i < p.lines; ++i) {
    x[i] = {};
    for (index s = 0; s < of.count; ++s) {
      const cplx e = *b.at(forward ? i : p.lines - 1 - i, s);
      x[i].re.set(s, e.re), x[i].im.set(s, e.im);
    }
  }
}
RUV_INLINE void scatter(const beside<cplx>& p, range of, bool forward, const sides* x) {
  const op_matrix<cplx> b(p.part_of_b(0, of.first), p.at == side::left ? op::none : op::trans);
  for (index i = 0; i < p.lines; ++i)
    for (index s = 0; s < of.count; ++s) *b.at(forward ? i : p.lines - 1 - i, s) = {x[i].re[s], x[i].im[s]};
}

}  // namespace ruv::RUV_LEVEL
