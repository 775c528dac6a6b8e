#include <vector>

#include "core/blas.h"
#include "machine.h"

namespace ruv::bench {
namespace {

// The triangle is read once, or read and written; vectors stay in the first-level cache.
template <class T>
struct operands {
  index n;
  std::vector<T> a, x, y;
  explicit operands(index n) : n(n), a(n * n, T(1.0)), x(n, T(1e-3)), y(n, T(1e-3)) {}
  matrix<T> full() { return {a.data(), n}; }
  double bytes() const { return sizeof(T) * 0.5 * n * (n + 1); }
};

// Percent of the rate at which the triangle itself can be read where it lies.
template <class T>
void as_share_of_triangle(benchmark::State& state, uplo half) {
  const double rate = triangle_reading_rate(half == uplo::upper, state.range(0), sizeof(T));
  state.counters["%triangle"] = 1e11 * state.counters["GB/s"] / rate;
}

template <class T, uplo half>
void hemv(benchmark::State& state) {
  operands<T> o(state.range(0));
  share_of_reading(state, o.bytes(), [&] {
    ruv::hemv(half, o.n, T(0.5), matrix<const T>(o.full()), o.x.data(), 1, T(0.0), o.y.data(), 1);
  });
  as_share_of_triangle<T>(state, half);
}
BENCHMARK(hemv<double, uplo::upper>)->Name("dsymv/upper")->Arg(100)->Arg(2000);
BENCHMARK(hemv<double, uplo::lower>)->Name("dsymv/lower")->Arg(100)->Arg(2000);
BENCHMARK(hemv<cplx, uplo::lower>)->Name("zhemv/lower")->Arg(100)->Arg(1400);

template <class T>
void her(benchmark::State& state) {
  operands<T> o(state.range(0));
  share_of_reading(state, o.bytes(), [&] { ruv::her(uplo::lower, o.n, 0.5, o.x.data(), 1, o.full()); });
}
BENCHMARK(her<double>)->Name("dsyr")->Arg(100)->Arg(2000);
BENCHMARK(her<cplx>)->Name("zher")->Arg(100)->Arg(1400);

template <class T>
void her2(benchmark::State& state) {
  operands<T> o(state.range(0));
  share_of_reading(state, o.bytes(),
                   [&] { ruv::her2(uplo::lower, o.n, T(0.5), o.x.data(), 1, o.y.data(), 1, o.full()); });
}
BENCHMARK(her2<double>)->Name("dsyr2")->Arg(100)->Arg(2000);
BENCHMARK(her2<cplx>)->Name("zher2")->Arg(100)->Arg(1400);

// The products and updates of the reductions to tridiagonal form.
template <class T, uplo half>
void hemv_lapack(benchmark::State& state) {
  operands<T> o(state.range(0));
  share_of_reading(state, o.bytes(), [&] {
    ruv::hemv_lapack(half, o.n, o.n, T(0.5), matrix<const T>(o.full()), o.x.data(), T(0.0), o.y.data());
  });
  as_share_of_triangle<T>(state, half);
}
BENCHMARK(hemv_lapack<double, uplo::upper>)->Name("dsymv_lapack/upper")->Arg(100)->Arg(1000)->Arg(2000);
BENCHMARK(hemv_lapack<double, uplo::lower>)->Name("dsymv_lapack/lower")->Arg(100)->Arg(1000)->Arg(2000);
BENCHMARK(hemv_lapack<cplx, uplo::upper>)->Name("zhemv_lapack/upper")->Arg(100)->Arg(1400);
BENCHMARK(hemv_lapack<cplx, uplo::lower>)->Name("zhemv_lapack/lower")->Arg(100)->Arg(1400);

template <class T, uplo half>
void her2_lapack(benchmark::State& state) {
  operands<T> o(state.range(0));
  share_of_reading(state, o.bytes(),
                   [&] { ruv::her2_lapack(half, o.n, o.n, T(-1.0), o.x.data(), o.y.data(), o.full()); });
  as_share_of_triangle<T>(state, half);
}
BENCHMARK(her2_lapack<double, uplo::upper>)->Name("dsyr2_lapack/upper")->Arg(30)->Arg(100)->Arg(200);
BENCHMARK(her2_lapack<double, uplo::lower>)->Name("dsyr2_lapack/lower")->Arg(30)->Arg(100)->Arg(200);
BENCHMARK(her2_lapack<cplx, uplo::lower>)->Name("zher2_lapack/lower")->Arg(30)->Arg(100);

}  // namespace
}  // namespace ruv::bench
