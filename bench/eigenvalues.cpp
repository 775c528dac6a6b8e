// Eigenvalues and eigenvectors, in times of one general multiply of the same order that is measured next to them.
#include "in_multiplies.h"
#include "lapack/nonsymmetric/nonsymmetric.h"
#include "lapack/symmetric/symmetric.h"

namespace ruv::bench {
namespace {

template <class T, bool Vectors>
void heevd(benchmark::State& state) {
  const index n = state.range(0);
  const heevd_work sizes = heevd_sizes<T>(Vectors, uplo::lower, n);
  std::vector<T> space(sizes.best);
  std::vector<double> w(n), real_work(sizes.real);
  std::vector<int> integers(sizes.integers);
  in_multiplies<T>(state, [&](index, matrix<T> a) {
    ruv::heevd<T>(Vectors, uplo::lower, n, a, w.data(), {space.data(), sizes.best}, real_work.data(), integers.data());
  });
}

template <class T, bool Vectors>
void geev(benchmark::State& state) {
  const index n = state.range(0), length = n + schur_work<T>(Vectors, n) + 33 * n;
  std::vector<T> space(length), v(n * n);
  std::vector<double> scale(2 * n), re(n), im(n);
  std::vector<cplx> both(n);
  eigenvalues<T> w;
  if constexpr (is_complex<T>)
    w = {both.data()};
  else
    w = {re.data(), im.data()};
  const matrix<T> right{v.data(), n};
  in_multiplies<T>(state, [&](index, matrix<T> a) {
    ruv::geev<T>(n, a, w, nullptr, Vectors ? &right : nullptr, scale.data(), {space.data(), length});
  });
}

BENCHMARK(heevd<double, false>)->Name("dsyevd/values")->Apply(orders);
BENCHMARK(heevd<double, true>)->Name("dsyevd/vectors")->Apply(orders);
BENCHMARK(heevd<cplx, false>)->Name("zheevd/values")->Apply(orders);
BENCHMARK(heevd<cplx, true>)->Name("zheevd/vectors")->Apply(orders);
BENCHMARK(geev<double, false>)->Name("dgeev/values")->Apply(orders);
BENCHMARK(geev<double, true>)->Name("dgeev/right")->Apply(orders);
BENCHMARK(geev<cplx, false>)->Name("zgeev/values")->Apply(orders);
BENCHMARK(geev<cplx, true>)->Name("zgeev/right")->Apply(orders);

}  // namespace
}  // namespace ruv::bench
