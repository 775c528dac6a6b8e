#include "lapack/generalized/generalized.h"

#include "routine.h"

namespace ruv::bench {
namespace {

template <class T>
alpha_beta<T> room_for_eigenvalues(operands<T>& o) {
  if constexpr (is_complex<T>)
    return {o.c.data, o.c.data + o.n};
  else
    return {o.c.data, o.c.data + o.n, o.c.data + 2 * o.n};
}

template <class T>
void add_all() {
  for (const bool vectors : {true, false}) {
    const auto solve = [=](auto& o) {
      ggev<T>(o.n, o.copy(o.general), o.second_of_pair(), room_for_eigenvalues(o), {}, vectors ? o.d : matrix<T>{},
              o.space(ggev_work<T>(false, o.n).best), o.reals(8 * o.n));
    };
    add<T>(either<T>("dggev", "zggev") + (vectors ? "" : "/values"), multiplies(vectors ? 25 : 15), 300, solve,
           is_complex<T> ? 600 : 1000);
  }
}

void add_schur() {
  add<double>("dgges", multiplies(30), 300, [](auto& o) {
    int selected;
    work<double> space = o.space(gges_work(true, o.n).best + o.n * o.n);
    const matrix<double> left = space.take(o.n, o.n);
    gges(o.n, o.copy(o.general), o.second_of_pair(), room_for_eigenvalues(o), left, o.d, nullptr, nullptr, selected,
         space);
  });
}

const listed family(add_all<double>, add_all<cplx>, add_schur);

}  // namespace
}  // namespace ruv::bench
