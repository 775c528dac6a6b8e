// Singular values and least squares, in times of one general multiply of the same order that is measured next to them.
#include "lapack/svd/svd.h"

#include <algorithm>
#include <random>
#include <vector>

#include "core/blas.h"
#include "machine.h"

namespace ruv::bench {
namespace {

template <class T>
std::vector<T> random_matrix(index elements) {
  std::mt19937 engine(1);
  std::uniform_real_distribution<double> numbers(-1, 1);
  std::vector<T> a(elements);
  for (T& x : a)
    if constexpr (is_complex<T>)
      x = T(numbers(engine), numbers(engine));
    else
      x = numbers(engine);
  return a;
}

template <class T, class Work>
void in_multiplies(benchmark::State& state, Work work) {
  const index n = state.range(0);
  const std::vector<T> source = random_matrix<T>(n * n);
  std::vector<T> a = source, product(n * n);
  const int repeats = n < 50 ? 1000 : n < 500 ? 10 : 1;
  const auto time = [&](auto run) {
    a = source;  // a single run is measured without the copy
    const auto start = std::chrono::steady_clock::now();
    run(false);
    for (int r = 1; r < repeats; ++r) run(true);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count() / repeats;
  };
  double multiply = 1e300, own = 1e300;
  for (auto _ : state) {
    multiply = std::min(multiply, time([&](bool) {
                          gemm(op::none, op::none, n, n, n, T(1), matrix<const T>{source.data(), n},
                               matrix<const T>{source.data(), n}, T(0), matrix<T>{product.data(), n});
                        }));
    own = std::min(own, time([&](bool again) {
                     if (again) a = source;
                     work(n, matrix<T>{a.data(), n});
                   }));
  }
  state.counters["multiplies"] = own / multiply;
  state.counters["us"] = own * 1e6;
}

template <class T, svd_job Job>
void gesdd(benchmark::State& state) {
  const index n = state.range(0);
  const index size = gesdd_work<T>(Job, n, n).best;
  std::vector<T> u(n * n), vt(n * n), w(size);
  std::vector<double> s(n), real_work(is_complex<T> ? 5 * n * (n + 1) : 1);
  std::vector<int> integers(8 * n);
  in_multiplies<T>(state, [&](index, matrix<T> a) {
    ruv::gesdd<T>(Job, n, n, a, s.data(), {u.data(), n}, {vt.data(), n}, {w.data(), size}, real_work.data(),
                  integers.data());
  });
}

void gelsd(benchmark::State& state) {
  const index n = state.range(0);
  const least_squares_work sizes = gelsd_work(n, n, 1);
  std::vector<double> b(n, 1), s(n), w(sizes.best);
  std::vector<int> integers(sizes.integers);
  in_multiplies<double>(state, [&](index, matrix<double> a) {
    std::fill(b.begin(), b.end(), 1);
    ruv::gelsd(n, n, 1, a, {b.data(), n}, s.data(), 1e-12, {w.data(), static_cast<index>(sizes.best)},
               {integers.data(), static_cast<index>(sizes.integers)});
  });
}

void orders(benchmark::internal::Benchmark* b) {
  for (int n : {3, 10, 30, 100, 1000}) b->Arg(n);
}
BENCHMARK(gesdd<double, svd_job::none>)->Name("dgesdd/values")->Apply(orders);
BENCHMARK(gesdd<double, svd_job::some>)->Name("dgesdd/S")->Apply(orders);
BENCHMARK(gesdd<cplx, svd_job::none>)->Name("zgesdd/values")->Apply(orders);
BENCHMARK(gesdd<cplx, svd_job::some>)->Name("zgesdd/S")->Apply(orders);
BENCHMARK(gelsd)->Name("dgelsd/1")->Apply(orders);

}  // namespace
}  // namespace ruv::bench
