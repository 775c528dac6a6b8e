#include <vector>

#include "core/blas.h"
#include "machine.h"
#include "ruvalis.h"

namespace ruv::bench {
namespace {

// Both vectors fit in the second-level cache. Each is counted once, also where it is written.
constexpr int doubles = 16000;

using routine = void (*)(int n, double* x, double* y);
void in_cache(benchmark::State& state, int vectors, routine call) {
  std::vector<double> x(doubles, 1.0), y(doubles, 1.0);
  share_of_reading(state, 8.0 * doubles * vectors, [&] { call(doubles, x.data(), y.data()); });
}
template <class T>
void use(T result) {
  benchmark::DoNotOptimize(result);
}
cplx* complex(double* x) { return reinterpret_cast<cplx*>(x); }
const cplx alpha(1, 1e-9);

BENCHMARK_CAPTURE(in_cache, ddot, 2, [](int n, double* x, double* y) { use(cblas_ddot(n, x, 1, y, 1)); });
BENCHMARK_CAPTURE(in_cache, daxpy, 2, [](int n, double* x, double* y) { cblas_daxpy(n, 1e-9, x, 1, y, 1); });
BENCHMARK_CAPTURE(in_cache, dcopy, 2, [](int n, double* x, double* y) { cblas_dcopy(n, x, 1, y, 1); });
BENCHMARK_CAPTURE(in_cache, dswap, 2, [](int n, double* x, double* y) { cblas_dswap(n, x, 1, y, 1); });
BENCHMARK_CAPTURE(in_cache, dscal, 1, [](int n, double* x, double*) { cblas_dscal(n, 1, x, 1); });
BENCHMARK_CAPTURE(in_cache, dasum, 1, [](int n, double* x, double*) { use(cblas_dasum(n, x, 1)); });
BENCHMARK_CAPTURE(in_cache, idamax, 1, [](int n, double* x, double*) { use(cblas_idamax(n, x, 1)); });
BENCHMARK_CAPTURE(in_cache, izamax, 1, [](int n, double* x, double*) { use(cblas_izamax(n / 2, x, 1)); });
BENCHMARK_CAPTURE(in_cache, zscal, 1, [](int n, double* x, double*) { cblas_zscal(n / 2, &alpha, x, 1); });
BENCHMARK_CAPTURE(in_cache, zaxpy, 2, [](int n, double* x, double* y) { cblas_zaxpy(n / 2, &alpha, x, 1, y, 1); });
BENCHMARK_CAPTURE(in_cache, zdotc, 2, [](int n, double* x, double* y) {
  cplx result;
  cblas_zdotc_sub(n / 2, x, 1, y, 1, &result);
  use(result);
});
BENCHMARK_CAPTURE(in_cache, dnrm2, 1, [](int n, double* x, double*) { use(cblas_dnrm2(n, x, 1)); });
BENCHMARK_CAPTURE(in_cache, drot, 2, [](int n, double* x, double* y) { cblas_drot(n, x, 1, y, 1, 0.8, 0.6); });
BENCHMARK_CAPTURE(in_cache, zdrot, 2,
                  [](int n, double* x, double* y) { rot(n / 2, complex(x), 1, complex(y), 1, 0.8, 0.6); });
BENCHMARK_CAPTURE(in_cache, zrot, 2,
                  [](int n, double* x, double* y) { rot(n / 2, complex(x), 1, complex(y), 1, 0.8, cplx(0.6)); });

// One element: the whole call, and the kernel behind it alone.
void one_element(benchmark::State& state, double (*call)(const double* x, const double* y)) {
  const double x = 1, y = 1;
  use(call(&x, &y));  // the first call chooses the kernels
  state.counters["ns"] = 1e9 * best_time(state, 1000, [&] { use(call(&x, &y)); });
}
BENCHMARK_CAPTURE(one_element, call, [](const double* x, const double* y) { return cblas_ddot(1, x, 1, y, 1); });
BENCHMARK_CAPTURE(one_element, kernel, [](const double* x, const double* y) { return ddot_slot(1, x, 1, y, 1); });

}  // namespace
}  // namespace ruv::bench
