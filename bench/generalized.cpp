// Eigenvalues of matrix pairs, in times of one general multiply of the same order that is measured next to them.
#include "lapack/generalized/generalized.h"

#include "in_multiplies.h"

namespace ruv::bench {
namespace {

template <class T, bool Vectors>
void ggev(benchmark::State& state) {
  const index n = state.range(0);
  const index size = static_cast<index>(ggev_work<T>(false, n).best);
  const std::vector<T> other = random_matrix<T>(2 * n * n);
  std::vector<T> space(size), vectors(n * n), b(n * n);
  std::vector<double> real_work(8 * n);
  std::vector<T> alpha(n), more(n), beta(n);
  const matrix<T> vr{vectors.data(), n};
  in_multiplies<T>(state, [&](index, matrix<T> a) {
    std::copy_n(other.data() + n * n, n * n, b.data());
    alpha_beta<T> w;
    if constexpr (is_complex<T>)
      w = {alpha.data(), beta.data()};
    else
      w = {alpha.data(), more.data(), beta.data()};
    ruv::ggev<T>(n, a, {b.data(), n}, w, nullptr, Vectors ? &vr : nullptr, {space.data(), size}, real_work.data());
  });
}

void gges(benchmark::State& state) {
  const index n = state.range(0);
  const index size = static_cast<index>(gges_work(true, n).best);
  const std::vector<double> other = random_matrix<double>(2 * n * n);
  std::vector<double> space(size), left(n * n), right(n * n), b(n * n), w(3 * n);
  const matrix<double> vsl{left.data(), n}, vsr{right.data(), n};
  in_multiplies<double>(state, [&](index, matrix<double> a) {
    std::copy_n(other.data() + n * n, n * n, b.data());
    int selected;
    ruv::gges(n, a, {b.data(), n}, {w.data(), w.data() + n, w.data() + 2 * n}, &vsl, &vsr, nullptr, nullptr, selected,
              {space.data(), size});
  });
}

BENCHMARK(ggev<double, false>)->Name("dggev/values")->Apply(orders);
BENCHMARK(ggev<double, true>)->Name("dggev/vectors")->Apply(orders);
BENCHMARK(ggev<cplx, false>)->Name("zggev/values")->Apply(orders);
BENCHMARK(ggev<cplx, true>)->Name("zggev/vectors")->Apply(orders);
BENCHMARK(gges)->Name("dgges")->Apply(orders);

}  // namespace
}  // namespace ruv::bench
