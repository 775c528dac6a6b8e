// The orders in which the levels form one long real sum; asum and dot say which level uses which.
#pragma once

#include "core/sums.h"

namespace ruv::RUV_LEVEL {

enum class summation {
  in_turn,      // one term after the other
  two_lanes,    // even and odd terms
  by_8,         // four accumulators of two lanes, the rest in turn
  by_16,        // four accumulators of four lanes, the rest in turn
  chunks,       // four accumulators of two lanes that take the rest as well
  chunks_left,  // the same, joined from the left
  paired        // pairs in groups of 32, apart from a first term ahead of them
};

// A leading term if one is `ahead`, then pairs: those of a group go to four accumulators, those that fill no group to
// the first. `in_phase` says that all operands lie on a 16-byte boundary after the leading term; otherwise the pairs
// are spread unevenly, and the last two to five terms stay out of them.
template <class Step>
double paired_sum(index n, Step step, index ahead, bool in_phase) {
  double sum = ahead == 1 ? step(-0.0, 0) : 0.0;  // -0 + x is x, also where x is -0
  index i = ahead;
  if (n - i >= (in_phase ? 1 : 6)) {
    partial_sums<double, 2, 4> s(0.0);
    if (in_phase) {
      i = s.template add<0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3>(i, n, step);
      i = s.template add<0>(i, n, step);
    } else {
      i = s.template add<0, 1, 2, 3, 0, 1, 2, 2, 0, 1, 2, 2, 0, 1, 2, 2>(i, n - 2, step);
      i = s.template add<0, 1>(i, n - 2, step);
    }
    sum = sum + s.total();
  }
  for (; i < n; ++i) sum = step(sum, i);
  return sum;
}

// The terms 0 .. n-1, n > 0; the first `ahead` of them come before the groups.
template <summation O, class Step>
double real_sum(index n, Step step, index ahead = 0, bool in_phase = true) {
  if constexpr (O == summation::in_turn) return lane_sum<>(0.0, n, step);
  if constexpr (O == summation::by_8) return lane_sum<grouped<2, 0, 1, 2, 3>>(0.0, n, step, ahead);
  if constexpr (O == summation::by_16) return lane_sum<grouped<4, 0, 1, 2, 3>>(0.0, n, step, ahead);
  if constexpr (O == summation::paired) return paired_sum(n, step, ahead, in_phase);

  constexpr joining how = O == summation::chunks_left ? joining::left : joining::pairs;
  partial_sums<double, 2, 4> s(ahead == 1 ? step(0.0, 0) : 0.0);
  index i = ahead;
  if constexpr (O != summation::two_lanes) {
    i = s.template add<0, 1, 2, 3>(i, n, step);
    i = s.template add<0, 1>(i, n, step);
  }
  s.template add_all<0>(i, n, step);
  return s.template total<how>();
}

}  // namespace ruv::RUV_LEVEL
