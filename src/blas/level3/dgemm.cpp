// C := alpha op(A) op(B) + beta C
#include "blas/level3/dgemm_lower.h"
#include "blas/level3/dgemm_upper.h"
#include "blas/sse41.h"
#include "core/kernels.h"

namespace ruv::RUV_LEVEL {

void multiply(gemm_arguments<double>& g) {
  if constexpr (!upper_levels) {
    multiply_by_tiles<level_tiling>(g);
  } else {
    if constexpr (asks_for_sse41)
      if (!svc_sse41_allowed()) return multiply_by_lanes<without_sse41>(g);
    multiply_by_lanes<level_packing>(g);
  }
}

void dgemm(op transa, op transb, index m, index n, index k, double alpha, matrix<const double> a,
           matrix<const double> b, double beta, matrix<double> c) {
  if (m <= 0 || n <= 0) return;
  if (alpha == 0) return scale(part::full, m, n, c, beta);
  gemm_arguments<double> g{transa, transb, m, n, k, alpha, a, b, beta, c};
  multiply(g);
}

}  // namespace ruv::RUV_LEVEL
