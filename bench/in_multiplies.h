// Measures a LAPACK routine in times of one general multiply of the same order, next to it in the same run.
#pragma once

#include <random>
#include <utility>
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
  const matrix<const T> factor{source.data(), n};
  bool fresh;
  const auto general = [&] { gemm(op::none, op::none, n, n, n, T(1), factor, factor, T(0), {product.data(), n}); };
  const auto one = [&] {
    if (!std::exchange(fresh, false)) a = source;
    work(n, matrix<T>{a.data(), n});
  };
  double multiply = 1e300, own = 1e300;
  for (auto _ : state) {
    multiply = std::min(multiply, seconds(repeats, general));
    a = source, fresh = true;  // the first run is measured without the copy
    own = std::min(own, seconds(repeats, one));
  }
  state.counters["multiplies"] = own / multiply;
  state.counters["us"] = own * 1e6;
}

inline void orders(benchmark::internal::Benchmark* b) {
  for (int n : {3, 10, 30, 100, 1000}) b->Arg(n);
}

}  // namespace ruv::bench
