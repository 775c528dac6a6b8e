#include <vector>

#include "core/blas.h"
#include "machine.h"

namespace ruv::bench {
namespace {

// Each reads the triangle once. Full storage holds a unit triangle that leaves x small.
template <class T, auto Routine, op Trans>
void full(benchmark::State& state) {
  const index n = state.range(0);
  const std::vector<T> a(n * n, T(1e-9));
  std::vector<T> x(n, T(1.0));
  share_of_reading(state, sizeof(T) * 0.5 * n * n, [&] {
    Routine(uplo::upper, Trans, diag::unit, n, matrix<const T>{a.data(), n}, x.data(), 1);
  });
}
template <class T, auto Routine, uplo Half, op Trans>
void packed(benchmark::State& state) {
  const index n = state.range(0);
  const std::vector<T> a(n * (n + 1) / 2, T(1e-9));
  std::vector<T> x(n, T(1.0));
  share_of_reading(state, sizeof(T) * 0.5 * n * n, [&] { Routine(Half, Trans, diag::unit, n, a.data(), x.data(), 1); });
}

template <class T>
constexpr auto trmv = [](auto... a) { ruv::trmv(a...); };
template <class T>
constexpr auto trsv = [](auto... a) { ruv::trsv(a...); };
template <class T>
constexpr auto tpmv = [](auto... a) { ruv::tpmv(a...); };
template <class T>
constexpr auto tpsv = [](auto... a) { ruv::tpsv(a...); };

BENCHMARK(full<double, trmv<double>, op::none>)->Name("dtrmv/N")->Arg(50)->Arg(2000);
BENCHMARK(full<double, trmv<double>, op::trans>)->Name("dtrmv/T")->Arg(50)->Arg(2000);
BENCHMARK(full<double, trsv<double>, op::none>)->Name("dtrsv/N")->Arg(50)->Arg(2000);
BENCHMARK(full<double, trsv<double>, op::trans>)->Name("dtrsv/T")->Arg(50)->Arg(2000);
BENCHMARK(packed<double, tpmv<double>, uplo::upper, op::none>)->Name("dtpmv/upper/N")->Arg(50)->Arg(2000);
BENCHMARK(packed<double, tpmv<double>, uplo::lower, op::trans>)->Name("dtpmv/lower/T")->Arg(50)->Arg(2000);
BENCHMARK(packed<double, tpsv<double>, uplo::upper, op::none>)->Name("dtpsv/upper/N")->Arg(50)->Arg(2000);
BENCHMARK(packed<double, tpsv<double>, uplo::upper, op::trans>)->Name("dtpsv/upper/T")->Arg(50)->Arg(2000);
BENCHMARK(packed<double, tpsv<double>, uplo::lower, op::trans>)->Name("dtpsv/lower/T")->Arg(50)->Arg(2000);
BENCHMARK(packed<cplx, tpsv<cplx>, uplo::upper, op::none>)->Name("ztpsv/upper/N")->Arg(50)->Arg(1400);
BENCHMARK(packed<cplx, tpsv<cplx>, uplo::upper, op::conj_trans>)->Name("ztpsv/upper/C")->Arg(50)->Arg(1400);
BENCHMARK(packed<cplx, tpsv<cplx>, uplo::lower, op::conj_trans>)->Name("ztpsv/lower/C")->Arg(50)->Arg(1400);

}  // namespace
}  // namespace ruv::bench
