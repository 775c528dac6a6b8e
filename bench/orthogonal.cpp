#include "lapack/orthogonal/orthogonal.h"

#include "routine.h"

namespace ruv::bench {
namespace {

template <class T>
matrix<T> factor_with_pivots(operands<T>& o, index rows, index columns) {
  const matrix<T> a{o.copy(o.general).data, rows};
  int* const column = o.integers(columns);
  std::fill_n(column, columns, 0);
  geqp3(rows, columns, a, column, o.x, o.space(geqp3_work<T>(rows, columns)), o.reals(2 * columns));
  return a;
}

template <class T>
void add_all() {
  const auto measure = [](std::string name, double count, auto run) { add<T>(name, multiplies(count), 1000, run); };
  const std::string z = either<T>("d", "z");

  measure(z + "geqrf", 2.0 / 3,
          [](auto& o) { geqrf(o.n, o.n, o.copy(o.general), o.x, o.space(geqrf_work(o.n, o.n))); });
  measure(z + "gelqf", 2.0 / 3,
          [](auto& o) { gelqf(o.n, o.n, o.copy(o.general), o.x, o.space(gelqf_work(o.n, o.n))); });
  measure(either<T>("dorglq", "zunglq"), 4.0 / 3, [](auto& o) {  // with the factorization
    const matrix<T> a = o.copy(o.general);
    gelqf(o.n, o.n, a, o.x, o.space(gelqf_work(o.n, o.n)));
    orglq(o.n, o.n, o.n, a, o.x, o.space(orglq_work<T>(o.n, o.n, o.n)));
  });
  measure(z + "geqp3", 2.0 / 3, [](auto& o) { factor_with_pivots(o, o.n, o.n); });
  // A hundred times as many rows as columns.
  measure(z + "geqp3/tall", 0.1, [](auto& o) { factor_with_pivots(o, 10 * o.n, o.n / 10); });
  measure(either<T>("dorgqr/tall", "zungqr/tall"), 0.2, [](auto& o) {  // with the factorization
    const index rows = 10 * o.n, columns = o.n / 10;
    const matrix<T> a = factor_with_pivots(o, rows, columns);
    orgqr(rows, columns, columns, a, o.x, o.space(orgqr_work<T>(rows, columns, columns)));
  });
}
const listed family(add_all<double>, add_all<cplx>);

}  // namespace
}  // namespace ruv::bench
