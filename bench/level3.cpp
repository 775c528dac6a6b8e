#include <vector>

#include "core/blas.h"
#include "machine.h"

namespace ruv::bench {

// Square products; the options are 0 for a matrix as it is and 1 for its transpose.
template <class T>
void multiply(benchmark::State& state) {
  const index n = state.range(0);
  const op transa = state.range(1) ? op::trans : op::none, transb = state.range(2) ? op::trans : op::none;
  std::vector<T> a(n * n, T(0.5)), b(n * n, T(0.25)), c(n * n, T(1));
  const auto run = [&] { gemm(transa, transb, n, n, n, T(1), {a.data(), n}, {b.data(), n}, T(0.5), {c.data(), n}); };
  share_of_peak(state, (std::is_same_v<T, cplx> ? 8.0 : 2.0) * n * n * n, run);
  state.counters["%two lanes"] = state.counters["GF/s"] * 1e11 / two_lane_flops();
}
BENCHMARK(multiply<double>)->Name("dgemm")->ArgsProduct({{32, 100, 256, 2000}, {0, 1}, {0, 1}});
BENCHMARK(multiply<cplx>)->Name("zgemm")->ArgsProduct({{8, 32, 101, 256, 1000}, {0, 1}, {0, 1}});

}  // namespace ruv::bench
