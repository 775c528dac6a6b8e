#include <vector>

#include "core/blas.h"
#include "machine.h"

namespace ruv::bench {
namespace {

// The matrix is read once, from the last-level cache (n = 1000) or from memory (n = 4000).
template <class T, op Trans>
void gemv(benchmark::State& state) {
  const index n = state.range(0);
  const std::vector<T> a(n * n, T(1.0)), x(n, T(1.0));
  std::vector<T> y(n, T(1.0));
  share_of_reading(state, sizeof(T) * 1.0 * n * n, [&] {
    ruv::gemv(Trans, n, n, T(0.5), matrix<const T>{a.data(), n}, x.data(), 1, T(1.0), y.data(), 1);
  });
}
BENCHMARK(gemv<double, op::none>)->Name("dgemv/N")->Arg(1000)->Arg(4000);
BENCHMARK(gemv<double, op::trans>)->Name("dgemv/T")->Arg(1000)->Arg(4000);
BENCHMARK(gemv<cplx, op::none>)->Name("zgemv/N")->Arg(700)->Arg(2800);
BENCHMARK(gemv<cplx, op::trans>)->Name("zgemv/T")->Arg(700)->Arg(2800);
BENCHMARK(gemv<cplx, op::conj_trans>)->Name("zgemv/C")->Arg(700)->Arg(2800);

}  // namespace
}  // namespace ruv::bench
