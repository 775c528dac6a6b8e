#include <vector>

#include "core/blas.h"
#include "machine.h"
#include "ruvalis.h"

namespace ruv::bench {

// Vectors in the second-level cache; both are read and written.
template <class T, class S>
void rotation(benchmark::State& state, S s) {
  const int n = 16000 / sizeof(T) * sizeof(double);
  std::vector<T> x(n, T(1.0)), y(n, T(1.0));
  share_of_reading(state, 32.0 * 16000, [&] { rot(n, x.data(), 1, y.data(), 1, 0.8, s); });
}
void drot(benchmark::State& state) { rotation<double>(state, 0.6); }
void zdrot(benchmark::State& state) { rotation<cplx>(state, 0.6); }
void zrot(benchmark::State& state) { rotation<cplx>(state, cplx(0.6)); }
BENCHMARK(drot);
BENCHMARK(zdrot);
BENCHMARK(zrot);

void norm(benchmark::State& state) {
  const std::vector<double> x(16000, 1.0);
  share_of_reading(state, 8.0 * 16000, [&] { benchmark::DoNotOptimize(cblas_dnrm2(16000, x.data(), 1)); });
}
BENCHMARK(norm);

}  // namespace ruv::bench
