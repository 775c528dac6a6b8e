// Rank updates and symmetric products as a share of the general multiply of the same order, measured in the same run.
#include <vector>

#include "core/blas.h"
#include "machine.h"

namespace ruv::bench {
namespace {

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
  for (auto _ : state) {
    const auto time = [](auto run) {
      const auto start = std::chrono::steady_clock::now();
      run();
      return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    const double general = time([&] { gemm(op::none, op::none, n, n, n, T(1e-9), o.a(), o.b(), T(1), o.c()); });
    const double own = time([&] { work(n, o); });
    if (general < gemm_time) gemm_time = general;
    if (own < best) best = own;
  }
  state.counters["%gemm"] = 100 * parts * gemm_time / best;
}

template <op Trans, uplo Half, class T>
void herk(benchmark::State& state) {
  share_of_gemm<T>(state, 0.5, [](index n, auto& o) { ruv::herk(Half, Trans, n, n, 1e-9, o.a(), 1, o.c()); });
}
template <class T>
void her2k(benchmark::State& state) {
  share_of_gemm<T>(state, 1,
                   [](index n, auto& o) { ruv::her2k(uplo::lower, op::none, n, n, T(1e-9), o.a(), o.b(), 1, o.c()); });
}
template <side At, uplo Half, class T>
void hemm(benchmark::State& state) {
  share_of_gemm<T>(state, 1, [](index n, auto& o) { ruv::hemm(At, Half, n, n, T(1e-9), o.a(), o.b(), T(1), o.c()); });
}

BENCHMARK(herk<op::none, uplo::lower, double>)->Name("dsyrk/N/lower")->Arg(200)->Arg(2000);
BENCHMARK(herk<op::none, uplo::upper, double>)->Name("dsyrk/N/upper")->Arg(2000);
BENCHMARK(herk<op::trans, uplo::lower, double>)->Name("dsyrk/T/lower")->Arg(2000);
BENCHMARK(herk<op::trans, uplo::upper, double>)->Name("dsyrk/T/upper")->Arg(2000);
BENCHMARK(her2k<double>)->Name("dsyr2k")->Arg(2000);
BENCHMARK(hemm<side::left, uplo::lower, double>)->Name("dsymm/left")->Arg(2000);
BENCHMARK(hemm<side::right, uplo::upper, double>)->Name("dsymm/right")->Arg(2000);
BENCHMARK(herk<op::none, uplo::lower, cplx>)->Name("zherk/N/lower")->Arg(1000);
BENCHMARK(herk<op::conj_trans, uplo::upper, cplx>)->Name("zherk/C/upper")->Arg(1000);
BENCHMARK(her2k<cplx>)->Name("zher2k")->Arg(1000);
BENCHMARK(hemm<side::left, uplo::lower, cplx>)->Name("zhemm/left")->Arg(1000);

}  // namespace
}  // namespace ruv::bench
