#include <vector>

#include "core/blas.h"
#include "machine.h"

namespace ruv::bench {

// Square products; the options are 0 for a matrix as it is and 1 for its transpose.
void dgemm(benchmark::State& state) {
  const index n = state.range(0);
  const op transa = state.range(1) ? op::trans : op::none, transb = state.range(2) ? op::trans : op::none;
  std::vector<double> a(n * n, 0.5), b(n * n, 0.25), c(n * n, 1.0);
  const auto multiply = [&] { gemm(transa, transb, n, n, n, 1.0, {a.data(), n}, {b.data(), n}, 0.5, {c.data(), n}); };
  share_of_peak(state, 2.0 * n * n * n, multiply);
  state.counters["%two lanes"] = state.counters["GF/s"] * 1e11 / two_lane_flops();
}
BENCHMARK(dgemm)->ArgsProduct({{32, 100, 256, 2000}, {0, 1}, {0, 1}});

}  // namespace ruv::bench
