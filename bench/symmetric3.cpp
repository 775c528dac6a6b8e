// Rank updates and symmetric products as a share of the general multiply of the same order, measured in the same run.
#include "share_of_gemm.h"

namespace ruv::bench {
namespace {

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
