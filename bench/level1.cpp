#include <vector>

#include "machine.h"
#include "ruvalis.h"

namespace ruv::bench {

// Vectors in the second-level cache.
void axpy(benchmark::State& state) {
  const int n = state.range(0);
  std::vector<double> x(n, 1.0), y(n, 1.0);
  share_of_reading(state, 16.0 * n, [&] { cblas_daxpy(n, 0.5, x.data(), 1, y.data(), 1); });
}
BENCHMARK(axpy)->Arg(1)->Arg(16000);

}  // namespace ruv::bench
