// C := alpha op(A) op(B) + beta C for complex matrices, straight on those of the caller, without work space: for shapes
// too thin to pack, and for any shape when there is no memory.
#pragma once

#include "blas/level3/zgemm_dots.h"
#include "blas/level3/zgemm_updates.h"

namespace ruv::RUV_LEVEL {

inline void multiply_unpacked(const gemm_arguments<cplx>& g) {
  constexpr op N = op::none, T = op::trans, C = op::conj_trans;
  if (g.transa == N || (g.transa == T && g.transb == C)) {
    if (g.beta == cplx(0) && g.k > 0) return update(g);
    gemm_arguments<cplx> more = g;
    scale(part::full, g.m, g.n, g.c, g.beta);
    more.beta = cplx(1);
    update(more);
  } else if (g.n > 1 && g.m > 4 && !g.lower_half && comes_from_memory<cplx>(g.m * g.k)) {
    // A is read from memory once: a few rows of C, at least four, meet all columns of B.
    for (const range rows : blocks(g.m, at_least(1, 2048 / g.k) * 4))
      multiply_unpacked(subproduct(g, rows, {0, g.n}, {0, g.k}));
  } else {
    const auto add = [](const gemm_arguments<cplx>& g) { complex_dots{g}.add(); };
    loses_lines_of_b(g) ? multiply_well_spaced(g, add) : add(g);
  }
}

}  // namespace ruv::RUV_LEVEL
