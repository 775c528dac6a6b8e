#include "lapack/auxiliary/lapy2.h"

#include <cmath>

namespace ruv {

double lapy2(double x, double y) {
  x = std::fabs(x), y = std::fabs(y);
  if (std::isnan(x)) return x;
  const double larger = y < x ? x : y, smaller = y > x ? x : y;
  if (smaller == 0) return larger;
  const double ratio = smaller / larger;
  return larger * std::sqrt(1 + ratio * ratio);
}

}  // namespace ruv
