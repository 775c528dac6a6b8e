// Symmetric eigenvalues, in times of one general multiply of the same order that is measured next to them.
#include "in_multiplies.h"
#include "lapack/symmetric/symmetric.h"

namespace ruv::bench {
namespace {

template <class T, bool Vectors>
void heevd(benchmark::State& state) {
  const index n = state.range(0);
  const heevd_work sizes = heevd_sizes<T>(Vectors, uplo::lower, n);
  std::vector<T> space(sizes.best);
  std::vector<double> w(n), real_work(sizes.real);
  std::vector<int> integers(sizes.integers);
  in_multiplies<T>(state, [&](index, matrix<T> a) {
    ruv::heevd<T>(Vectors, uplo::lower, n, a, w.data(), {space.data(), sizes.best}, real_work.data(), integers.data());
  });
}

BENCHMARK(heevd<double, false>)->Name("dsyevd/values")->Apply(orders);
BENCHMARK(heevd<double, true>)->Name("dsyevd/vectors")->Apply(orders);
BENCHMARK(heevd<cplx, false>)->Name("zheevd/values")->Apply(orders);
BENCHMARK(heevd<cplx, true>)->Name("zheevd/vectors")->Apply(orders);

}  // namespace
}  // namespace ruv::bench
