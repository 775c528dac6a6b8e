#include "routine.h"

namespace ruv::bench {
namespace {

constexpr op transposed = op::conj_trans;
const char* letter(op trans) { return trans == op::none ? "N" : "T"; }

template <class T>
void add_all() {
  const auto measure = [](std::string name, double count, auto run) { add<T>(name, multiplies(count), 1000, run); };
  const std::string z = either<T>("d", "z"), he = either<T>("dsy", "zhe");

  measure(z + "gemm", 1,
          [](auto& o) { gemm(op::none, op::none, o.n, o.n, o.n, T(1), o.general, o.definite, T(0), o.c); });
  measure(he + "rk", 0.5, [](auto& o) { herk(uplo::lower, op::none, o.n, o.n, 1, o.general, 0, o.c); });
  measure(he + "r2k", 1, [](auto& o) { her2k(uplo::lower, op::none, o.n, o.n, T(1), o.general, o.definite, 0, o.c); });
  measure(he + "mm", 1,
          [](auto& o) { hemm(side::left, uplo::lower, o.n, o.n, T(1), o.general, o.definite, T(0), o.c); });
  measure(he + "mm/right", 1,
          [](auto& o) { hemm(side::right, uplo::upper, o.n, o.n, T(1), o.general, o.definite, T(0), o.c); });
  for (const op a : {op::none, transposed}) {
    for (const op b : {op::none, transposed})
      measure(z + "gemm/" + letter(a) + letter(b), 1,
              [=](auto& o) { gemm(a, b, o.n, o.n, o.n, T(1), o.general, o.definite, T(0), o.c); });
    for (const uplo half : {uplo::upper, uplo::lower})
      measure(he + "rk/" + (half == uplo::upper ? "upper/" : "lower/") + letter(a), 0.5,
              [=](auto& o) { herk(half, a, o.n, o.n, 1, o.general, 0, o.c); });
  }

  measure(z + "trmm", 0.5, [](auto& o) {
    trmm(side::left, uplo::upper, op::none, diag::non_unit, o.n, o.n, T(1), o.definite, o.copy(o.general));
  });
  measure(z + "trsm", 0.5, [](auto& o) {
    trsm(side::left, uplo::upper, op::none, diag::non_unit, o.n, o.n, T(1), o.definite, o.copy(o.general));
  });
  for (const side at : {side::left, side::right})
    for (const uplo half : {uplo::upper, uplo::lower})
      for (const op trans : {op::none, transposed}) {
        const std::string variant = std::string(at == side::left ? "/left" : "/right") +
                                    (half == uplo::upper ? "/upper/" : "/lower/") + letter(trans);
        measure(z + "trmm" + variant, 0.5,
                [=](auto& o) { trmm(at, half, trans, diag::non_unit, o.n, o.n, T(1), o.definite, o.copy(o.general)); });
        measure(z + "trsm" + variant, 0.5,
                [=](auto& o) { trsm(at, half, trans, diag::non_unit, o.n, o.n, T(1), o.definite, o.copy(o.general)); });
      }

  // Long and thin operands: the time goes into reading or writing one matrix. `bench levels thin` shows them.
  const auto thin = [=](const std::string& routine, const std::string& variant, auto run) {
    add<T>(z + routine + "/thin/" + variant, matrices(1), 1000, run);
  };
  for (const index few : {1, 3, 8}) {
    const std::string number = std::to_string(few);
    for (const op trans : {op::none, transposed}) {
      thin("gemm", number + "_rows/N" + letter(trans),
           [=](auto& o) { gemm(op::none, trans, few, o.n, o.n, T(1), o.definite, o.general, T(0), o.c); });
      thin("gemm", number + "_columns/" + letter(trans) + "N",
           [=](auto& o) { gemm(trans, op::none, o.n, few, o.n, T(1), o.general, o.definite, T(0), o.c); });
    }
    thin("gemm", number + "_terms",
         [=](auto& o) { gemm(op::none, op::none, o.n, o.n, few, T(1), o.general, o.definite, T(0), o.c); });
    thin("trsm", number + "_columns", [=](auto& o) {
      trsm(side::left, uplo::upper, op::none, diag::non_unit, o.n, few, T(1), o.definite, o.copy(o.general));
    });
  }
  thin("gemm", "8_by_8", [](auto& o) {
    const index rows = o.n * o.n / 16;
    gemm(transposed, op::none, 8, 8, rows, T(1), {o.general.data, rows}, {o.general.data + 8 * rows, rows}, T(0), o.c);
  });
}
const listed family(add_all<double>, add_all<cplx>);

}  // namespace
}  // namespace ruv::bench
