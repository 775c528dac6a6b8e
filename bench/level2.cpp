#include "routine.h"

namespace ruv::bench {
namespace {

// Each reads its matrix or triangle once.
template <class T>
void add_all() {
  const auto whole = [](std::string name, auto run) { add<T>(name, matrices(1), 1000, run); };
  const auto half = [](std::string name, auto run) { add<T>(name, matrices(0.5), 1000, run); };
  const std::string z = either<T>("d", "z"), he = either<T>("dsy", "zhe");
  constexpr uplo upper = uplo::upper, lower = uplo::lower;
  constexpr op transposed = op::conj_trans;

  whole(z + "gemv", [](auto& o) { gemv(op::none, o.n, o.n, T(1), o.general, o.x, 1, T(0), o.y, 1); });
  whole(z + "gemv/T", [](auto& o) { gemv(transposed, o.n, o.n, T(1), o.general, o.x, 1, T(0), o.y, 1); });
  whole(either<T>("dger", "zgerc"), [](auto& o) { gerc(o.n, o.n, T(1e-9), o.x, 1, o.y, 1, o.d); });

  half(he + "mv", [](auto& o) { hemv(lower, o.n, T(1), o.general, o.x, 1, T(0), o.y, 1); });
  half(he + "mv/upper", [](auto& o) { hemv(upper, o.n, T(1), o.general, o.x, 1, T(0), o.y, 1); });
  half(he + "r", [](auto& o) { her(lower, o.n, 1e-9, o.x, 1, o.d); });
  half(he + "r2", [](auto& o) { her2(lower, o.n, T(1e-9), o.x, 1, o.y, 1, o.d); });
  // The products and updates of the reductions to tridiagonal form.
  half(he + "mv_lapack", [](auto& o) { hemv_lapack(lower, o.n, o.n, T(1), o.general, o.x, T(0), o.y); });
  half(he + "mv_lapack/upper", [](auto& o) { hemv_lapack(upper, o.n, o.n, T(1), o.general, o.x, T(0), o.y); });
  half(he + "r2_lapack", [](auto& o) { her2_lapack(lower, o.n, o.n, T(1e-9), o.x, o.y, o.d); });
  half(he + "r2_lapack/upper", [](auto& o) { her2_lapack(upper, o.n, o.n, T(1e-9), o.x, o.y, o.d); });

  half(z + "trmv", [](auto& o) { trmv(upper, op::none, diag::non_unit, o.n, o.definite, o.copy_of_vector(), 1); });
  half(z + "trmv/T", [](auto& o) { trmv(upper, transposed, diag::non_unit, o.n, o.definite, o.copy_of_vector(), 1); });
  half(z + "trsv", [](auto& o) { trsv(upper, op::none, diag::non_unit, o.n, o.definite, o.copy_of_vector(), 1); });
  half(z + "trsv/T", [](auto& o) { trsv(upper, transposed, diag::non_unit, o.n, o.definite, o.copy_of_vector(), 1); });
  for (const uplo part : {upper, lower})
    for (const op trans : {op::none, transposed}) {
      const std::string variant = std::string(part == upper ? "/upper" : "/lower") + (trans == op::none ? "/N" : "/T");
      half(z + "tpmv" + variant,
           [=](auto& o) { tpmv(part, trans, diag::unit, o.n, o.general.data, o.copy_of_vector(), 1); });
      half(z + "tpsv" + variant,
           [=](auto& o) { tpsv(part, trans, diag::unit, o.n, o.general.data, o.copy_of_vector(), 1); });
    }
}
const listed family(add_all<double>, add_all<cplx>);

}  // namespace
}  // namespace ruv::bench
