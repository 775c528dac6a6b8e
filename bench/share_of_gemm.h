// Measures a routine of level 3 next to the general multiply of the same order, in the same run.
#pragma once

#include <vector>

#include "core/blas.h"
#include "machine.h"

namespace ruv::bench {

template <class T>
struct operands {
  int n;
  std::vector<T> x, y, z;
  explicit operands(int n) : n(n), x(n * n, T(0.5)), y(n * n, T(0.25)), z(n * n, T(1)) {}
  matrix<const T> a() { return {x.data(), n}; }
  matrix<const T> b() { return {y.data(), n}; }
  matrix<T> c() { return {z.data(), n}; }
};

// `parts` is the share of the general product's operations.
template <class T, class Work>
void share_of_gemm(benchmark::State& state, double parts, Work work) {
  operands<T> o(state.range(0));
  const index n = o.n;
  double gemm_time = 1e300, best = 1e300;
  const auto general = [&] { gemm(op::none, op::none, n, n, n, T(1e-9), o.a(), o.b(), T(1), o.c()); };
  for (auto _ : state) {
    gemm_time = std::min(gemm_time, seconds(1, general));
    best = std::min(best, seconds(1, [&] { work(n, o); }));
  }
  state.counters["%gemm"] = 100 * parts * gemm_time / best;
}

}  // namespace ruv::bench
