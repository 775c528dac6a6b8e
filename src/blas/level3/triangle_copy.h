// Which triangles are worth a copy whose columns do not collide.
#pragma once

#include "blas/triangular_problem.h"
#include "core/well_spaced.h"

namespace ruv::RUV_LEVEL {

// How large a copy may be for who reads the triangle row by row, across its columns. Few columns of B are worth one
// only where three times as many rows collide as a cache can bear, and these lie 2 KB apart. Not inline: the loops of
// who asks would stand elsewhere, and at some levels take a third longer.
[[gnu::noinline]] inline index copy_for_rows(const triangular_problem<double>& p) {
  const bool crowded = p.a.ld % 256 == 0 && collide(p.order / 3, p.a.ld * sizeof(double));
  return p.width >= 16 || crowded ? largest_copy : 0;
}

}  // namespace ruv::RUV_LEVEL
