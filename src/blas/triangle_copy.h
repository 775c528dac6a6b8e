// Which triangles are worth a copy whose columns do not collide, and what of them.
#pragma once

#include "blas/triangular_problem.h"
#include "core/well_spaced.h"

namespace ruv::RUV_LEVEL {

// How a triangle is read across its columns: by single rows; by a few rows at a time, which share their cache lines; or
// by single rows in blocks that are small enough for the stack.
enum class reading { rows, groups_of_rows, small_blocks };

// Free limits: a copy takes as long as a few columns of B beside the triangle, and pays where more of them read it, or
// where its own columns drive each other out even so. Then so many bytes lie between them that all elements of a row
// are in one or two sets of the first cache.
inline bool is_worth_a_copy(reading how, index order, index width, index bytes_apart) {
  if (!collide(order, bytes_apart)) return false;
  switch (how) {
    case reading::rows:
      return width >= 16 || (bytes_apart % 2048 == 0 && collide(order / 3, bytes_apart));
    case reading::groups_of_rows:
      return width >= 16 || (bytes_apart % 4096 == 0 && order + 2 * width > 48);
    default:
      return width > 4;
  }
}

// A real triangle: its copy, or the original where that will do.
inline well_spaced<const double> spaced_triangle(const triangular_problem<double>& p, bool across, reading how) {
  const bool copied = across && is_worth_a_copy(how, p.order, p.width, p.a.ld * sizeof(double));
  const outline unit(p.half == uplo::upper ? outline(0, 0, 0, 1) : outline(1, all, 1, 0));  // the diagonal is not read
  return {p.unit == diag::unit ? unit : part_of(p.half), p.order, p.order, p.a, copied ? largest_copy : 0};
}

}  // namespace ruv::RUV_LEVEL
