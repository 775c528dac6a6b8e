// Symmetric eigenvalues, in times of one general multiply of the same order that is measured next to them.
#include <algorithm>
#include <random>
#include <vector>

#include "core/blas.h"
#include "lapack/symmetric/symmetric.h"
#include "machine.h"

namespace ruv::bench {
namespace {

template <class T, bool Vectors>
void heevd(benchmark::State& state) {
  const index n = state.range(0);
  std::mt19937 engine(1);
  std::uniform_real_distribution<double> numbers(-1, 1);
  std::vector<T> source(n * n), a, product(n * n);
  for (T& x : source) x = T(numbers(engine));
  const heevd_work sizes = heevd_sizes<T>(Vectors, uplo::lower, n);
  std::vector<T> space(sizes.best);
  std::vector<double> w(n), real_work(sizes.real);
  std::vector<int> integers(sizes.integers);
  const int repeats = n < 50 ? 1000 : n < 500 ? 10 : 1;
  const auto time = [&](auto run) {
    const auto start = std::chrono::steady_clock::now();
    for (int r = 0; r < repeats; ++r) run();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() / repeats;
  };
  double multiply = 1e300, own = 1e300;
  for (auto _ : state) {
    const matrix<const T> factor{source.data(), n};
    multiply = std::min(multiply, time([&] {
                          gemm(op::none, op::none, n, n, n, T(1), factor, factor, T(0), matrix<T>{product.data(), n});
                        }));
    own = std::min(own, time([&] {
                     a = source;
                     ruv::heevd<T>(Vectors, uplo::lower, n, {a.data(), n}, w.data(), {space.data(), sizes.best},
                                   real_work.data(), integers.data());
                   }));
  }
  state.counters["multiplies"] = own / multiply;
  state.counters["us"] = own * 1e6;
}

void orders(benchmark::internal::Benchmark* b) {
  for (int n : {3, 10, 30, 100, 1000}) b->Arg(n);
}
BENCHMARK(heevd<double, false>)->Name("dsyevd/values")->Apply(orders);
BENCHMARK(heevd<double, true>)->Name("dsyevd/vectors")->Apply(orders);
BENCHMARK(heevd<cplx, false>)->Name("zheevd/values")->Apply(orders);
BENCHMARK(heevd<cplx, true>)->Name("zheevd/vectors")->Apply(orders);

}  // namespace
}  // namespace ruv::bench
