// Which triangles are worth a copy whose columns do not collide.
#pragma once

#include "blas/triangular_problem.h"
#include "core/well_spaced.h"

namespace ruv::RUV_LEVEL {

// How large a copy may be for who reads the triangle row by row, across its columns. With little beside it one pays
// only where these lie 2 KB apart, and are three times as many as the first cache can bear.
inline index copy_for_rows(const triangular_problem<double>& p) {
  const bool crowded = p.a.ld % 256 == 0 && collide(p.order / 3, p.a.ld * sizeof(double));
  return p.width >= 16 || crowded ? largest_copy : 0;
}

}  // namespace ruv::RUV_LEVEL
