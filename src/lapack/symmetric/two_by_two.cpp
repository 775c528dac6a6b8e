// Eigenvalues and vectors of (a b; b c).
#include <cmath>

#include "lapack/symmetric/symmetric.h"

namespace ruv {
namespace {

// The distance of the two eigenvalues.
double distance(double apart, double twice) {
  if (apart > twice) return apart * std::sqrt(1 + (twice / apart) * (twice / apart));
  if (apart < twice) return twice * std::sqrt(1 + (apart / twice) * (apart / twice));
  return twice * 1.4142135623730951;
}

}  // namespace

pair_of_values lae2(double a, double b, double c) {
  const double sum = a + c, between = distance(std::fabs(a - c), std::fabs(b + b));
  if (std::isnan(sum)) return {sum, sum};
  if (sum == 0) return {0.5 * between, -0.5 * between};
  const bool first = std::fabs(a) > std::fabs(c);
  const double larger = 0.5 * (sum < 0 ? sum - between : sum + between);
  return {larger, (first ? a : c) / larger * (first ? c : a) - b / larger * b};
}

pair_of_vectors laev2(double a, double b, double c) {
  const double apart = a - c, twice = b + b, between = distance(std::fabs(apart), std::fabs(twice));
  const bool same_sign = (a + c < 0) == !(apart >= 0);
  // The vector lies along (to, twice) with the same sign, else at right angles to it.
  const double to = apart >= 0 ? apart + between : apart - between;
  double c1 = 1, s1 = 0;
  if (std::fabs(to) > std::fabs(twice)) {
    const double cotangent = -twice / to;
    s1 = 1 / std::sqrt(1 + cotangent * cotangent), c1 = cotangent * s1;
  } else if (twice != 0) {
    const double tangent = -to / twice;
    c1 = 1 / std::sqrt(1 + tangent * tangent), s1 = tangent * c1;
  }
  return same_sign ? pair_of_vectors{lae2(a, b, c), -s1, c1} : pair_of_vectors{lae2(a, b, c), c1, s1};
}

}  // namespace ruv
