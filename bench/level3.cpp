#include <vector>

#include "core/blas.h"
#include "machine.h"

namespace ruv::bench {
namespace {

template <class T>
void multiply(benchmark::State& state, op transa, op transb, index m, index n, index k) {
  std::vector<T> a(m * k, T(0.5)), b(k * n, T(0.25)), c(m * n, T(1));
  const index lda = transa == op::none ? m : k, ldb = transb == op::none ? k : n;
  const auto run = [&] {
    gemm(transa, transb, m, n, k, T(1), {a.data(), lda}, {b.data(), ldb}, T(0.5), {c.data(), m});
  };
  share_of_peak(state, (std::is_same_v<T, cplx> ? 8.0 : 2.0) * m * n * k, run);
  state.counters["%two lanes"] = state.counters["GF/s"] * 1e11 / two_lane_flops();
}

// Square products; the options are 0 for a matrix as it is and 1 for its transpose.
template <class T>
void multiply(benchmark::State& state) {
  const index n = state.range(0);
  multiply<T>(state, state.range(1) ? op::trans : op::none, state.range(2) ? op::trans : op::none, n, n, n);
}
BENCHMARK(multiply<double>)->Name("dgemm")->ArgsProduct({{8, 16, 32, 33, 100, 256, 2000}, {0, 1}, {0, 1}});
BENCHMARK(multiply<cplx>)->Name("zgemm")->ArgsProduct({{8, 32, 101, 256, 1000}, {0, 1}, {0, 1}});

// Few rows, few columns, and A^T B with few columns of great length.
void few_rows(benchmark::State& state) { multiply<double>(state, op::none, op::none, state.range(0), 1000, 1000); }
void few_columns(benchmark::State& state) { multiply<double>(state, op::none, op::none, 10000, state.range(0), 100); }
void few_columns_transposed(benchmark::State& state) {
  multiply<double>(state, op::trans, op::none, state.range(0), state.range(0), 10000);
}
BENCHMARK(few_rows)->Name("dgemm/few rows")->Arg(1)->Arg(3);
BENCHMARK(few_columns)->Name("dgemm/few columns")->Arg(5)->Arg(8);
BENCHMARK(few_columns_transposed)->Name("dgemm/few columns, transposed")->Arg(5)->Arg(8)->Arg(16);

}  // namespace
}  // namespace ruv::bench
