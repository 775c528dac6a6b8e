// Measures a LAPACK routine in times of one general multiply of the same order, next to it in the same run.
#pragma once

#include <algorithm>
#include <random>
#include <vector>

#include "core/blas.h"
#include "core/scalar.h"
#include "machine.h"

namespace ruv::bench {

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

// work(n, a) gets a fresh copy of the same random matrix each time.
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

inline void orders(benchmark::internal::Benchmark* b) {
  for (int n : {3, 10, 30, 100, 1000}) b->Arg(n);
}

}  // namespace ruv::bench
