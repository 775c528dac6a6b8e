#include "lapack/orthogonal/orthogonal.h"

#include "routine.h"

namespace ruv::bench {
namespace {

template <class T>
void add_all() {
  const auto measure = [](std::string name, double count, auto run) { add<T>(name, multiplies(count), 1000, run); };
  const std::string z = either<T>("d", "z");

  measure(z + "geqrf", 2.0 / 3,
          [](auto& o) { geqrf(o.n, o.n, o.copy(o.general), o.x, o.space(geqrf_work<T>(o.n, o.n))); });
  measure(z + "gelqf", 2.0 / 3,
          [](auto& o) { gelqf(o.n, o.n, o.copy(o.general), o.x, o.space(gelqf_work<T>(o.n, o.n))); });
  measure(either<T>("dorglq", "zunglq"), 4.0 / 3, [](auto& o) {  // with the factorization
    const matrix<T> a = o.copy(o.general);
    gelqf(o.n, o.n, a, o.x, o.space(gelqf_work<T>(o.n, o.n)));
    orglq(o.n, o.n, o.n, a, o.x, o.space(orglq_work<T>(o.n, o.n, o.n)));
  });
  measure(z + "geqp3", 2.0 / 3, [](auto& o) {
    int* const column = o.integers(o.n);
    std::fill_n(column, o.n, 0);
    geqp3(o.n, o.n, o.copy(o.general), column, o.x, o.space(geqp3_work<T>(o.n, o.n)), o.reals(2 * o.n));
  });
}
const listed family(add_all<double>, add_all<cplx>);

}  // namespace
}  // namespace ruv::bench
