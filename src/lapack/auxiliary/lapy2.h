#pragma once

namespace ruv {

// The length of (x, y), without overflow on the way.
double lapy2(double x, double y);

}  // namespace ruv
