// Orthogonal factorizations, in times of one general multiply of the same order that is measured next to them.
#include "lapack/orthogonal/orthogonal.h"

#include "in_multiplies.h"

namespace ruv::bench {
namespace {

enum class task { lq, lq_and_q, qr, pivoted };

template <class T, task Task>
void factor(benchmark::State& state) {
  const index n = state.range(0);
  std::vector<T> tau(n), space(std::max({gelqf_work<T>(n, n), orglq_work<T>(n, n, n), geqrf_work<T>(n, n),
                                         geqp3_work<T>(n, n), 3 * n + 1}));
  std::vector<double> real_work(2 * n);
  std::vector<int> column(n);
  const work<T> w{space.data(), static_cast<index>(space.size())};
  in_multiplies<T>(state, [&](index, matrix<T> a) {
    if (Task == task::lq || Task == task::lq_and_q) gelqf(n, n, a, tau.data(), w);
    if (Task == task::lq_and_q) orglq(n, n, n, a, tau.data(), w);
    if (Task == task::qr) geqrf(n, n, a, tau.data(), w);
    if (Task == task::pivoted) {
      std::fill(column.begin(), column.end(), 0);
      geqp3(n, n, a, column.data(), tau.data(), w, real_work.data());
    }
  });
}

BENCHMARK(factor<double, task::lq>)->Name("dgelqf")->Apply(orders);
BENCHMARK(factor<cplx, task::lq>)->Name("zgelqf")->Apply(orders);
BENCHMARK(factor<double, task::lq_and_q>)->Name("dgelqf+dorglq")->Apply(orders);
BENCHMARK(factor<cplx, task::lq_and_q>)->Name("zgelqf+zunglq")->Apply(orders);
BENCHMARK(factor<double, task::qr>)->Name("dgeqrf")->Apply(orders);
BENCHMARK(factor<cplx, task::qr>)->Name("zgeqrf")->Apply(orders);
BENCHMARK(factor<double, task::pivoted>)->Name("dgeqp3")->Apply(orders);
BENCHMARK(factor<cplx, task::pivoted>)->Name("zgeqp3")->Apply(orders);

}  // namespace
}  // namespace ruv::bench
