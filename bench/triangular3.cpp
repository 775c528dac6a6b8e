// Products and solves with a triangle as a share of the general multiply of the same order.
#include "share_of_gemm.h"

namespace ruv::bench {
namespace {

template <class T, bool Solve>
void triangular(benchmark::State& state, side at, uplo half, op trans) {
  share_of_gemm<T>(state, 0.5, [=](index n, operands<T>& o) {
    for (index i = 0; i < n; ++i) o.x[i * (n + 1)] = T(static_cast<double>(n));  // solutions stay in range
    if constexpr (Solve)
      ruv::trsm(at, half, trans, diag::non_unit, n, n, T(1), o.a(), o.c());
    else
      ruv::trmm(at, half, trans, diag::non_unit, n, n, T(1), o.a(), o.c());
  });
}

const int registered = [] {
  const auto add = [](std::string name, int n, auto run) {
    for (const side at : {side::left, side::right})
      for (const uplo half : {uplo::upper, uplo::lower})
        for (const op trans : {op::none, op::trans})
          benchmark::RegisterBenchmark((name + (at == side::left ? "/left" : "/right") +
                                        (half == uplo::upper ? "/upper" : "/lower") + (trans == op::none ? "/N" : "/T"))
                                           .c_str(),
                                       [=](benchmark::State& state) { run(state, at, half, trans); })
              ->Arg(n);
  };
  add("dtrmm", 2000, triangular<double, false>);
  add("dtrsm", 100, triangular<double, true>);
  add("dtrsm", 2000, triangular<double, true>);
  add("ztrmm", 1000, triangular<cplx, false>);
  add("ztrsm", 1000, triangular<cplx, true>);
  return 0;
}();

}  // namespace
}  // namespace ruv::bench
