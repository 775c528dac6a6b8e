// Singular values and least squares, in times of one general multiply of the same order that is measured next to them.
#include "lapack/svd/svd.h"

#include "in_multiplies.h"
#include "lapack/generalized/ggsvd.h"

namespace ruv::bench {
namespace {

template <class T, svd_job Job>
void gesdd(benchmark::State& state) {
  const index n = state.range(0);
  const index size = gesdd_work<T>(Job, n, n).best;
  std::vector<T> u(n * n), vt(n * n), w(size);
  std::vector<double> s(n), real_work(is_complex<T> ? 5 * n * (n + 1) : 1);
  std::vector<int> integers(8 * n);
  in_multiplies<T>(state, [&](index, matrix<T> a) {
    ruv::gesdd<T>(Job, n, n, a, s.data(), {u.data(), n}, {vt.data(), n}, {w.data(), size}, real_work.data(),
                  integers.data());
  });
}

void gelsd(benchmark::State& state) {
  const index n = state.range(0);
  const least_squares_work sizes = gelsd_work(n, n, 1);
  std::vector<double> b(n, 1), s(n), w(sizes.best);
  std::vector<int> integers(sizes.integers);
  in_multiplies<double>(state, [&](index, matrix<double> a) {
    std::fill(b.begin(), b.end(), 1);
    ruv::gelsd(n, n, 1, a, {b.data(), n}, s.data(), 1e-12, {w.data(), static_cast<index>(sizes.best)},
               {integers.data(), static_cast<index>(sizes.integers)});
  });
}

// A pair with all three factors.
template <class T>
void ggsvd(benchmark::State& state) {
  const index n = state.range(0);
  const std::vector<T> other = random_matrix<T>(n * n + n);
  std::vector<T> b(n * n), u(n * n), v(n * n), q(n * n), w(4 * n);
  std::vector<double> alpha(n), beta(n), real_work(4 * n);
  std::vector<int> places(n);
  constexpr factor_wanted wanted = factor_wanted::onto_given;
  const pair_factors<T> factors{{wanted, {u.data(), n}}, {wanted, {v.data(), n}}, {wanted, {q.data(), n}}};
  in_multiplies<T>(state, [&](index, matrix<T> a) {
    std::copy_n(other.begin() + n, n * n, b.begin());
    pair_ranks ranks;
    ruv::ggsvd<T>(n, n, n, ranks, a, {b.data(), n}, alpha.data(), beta.data(), factors, w.data(), real_work.data(),
                  places.data());
  });
}

BENCHMARK(gesdd<double, svd_job::none>)->Name("dgesdd/values")->Apply(orders);
BENCHMARK(gesdd<double, svd_job::some>)->Name("dgesdd/S")->Apply(orders);
BENCHMARK(gesdd<cplx, svd_job::none>)->Name("zgesdd/values")->Apply(orders);
BENCHMARK(gesdd<cplx, svd_job::some>)->Name("zgesdd/S")->Apply(orders);
BENCHMARK(gelsd)->Name("dgelsd/1")->Apply(orders);
BENCHMARK(ggsvd<double>)->Name("dggsvd")->Arg(10)->Arg(100);
BENCHMARK(ggsvd<cplx>)->Name("zggsvd")->Arg(10)->Arg(100);

}  // namespace
}  // namespace ruv::bench
