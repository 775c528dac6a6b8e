// A x = lambda B x for a complex pair: scale, permute, reduce, iterate, carry the vectors back.
#include "lapack/auxiliary/matrices.h"
#include "lapack/auxiliary/norms.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/generalized/generalized.h"
#include "lapack/orthogonal/orthogonal.h"

namespace ruv {
namespace {

constexpr double smallest = 0x1p-459, largest = 0x1p459;  // what the iteration is at ease with

// The largest element of each column becomes 1, unless it is next to nothing.
void normalize(index n, matrix<cplx> v) {
  for (index j = 0; j < n; ++j) {
    double size = 0;
    for (index i = 0; i < n; ++i)
      if (const double here = magnitude(v(i, j)); here > size) size = here;
    if (size < smallest) continue;
    for (index i = 0; i < n; ++i) v(i, j) = mul(1 / size, v(i, j));
  }
}

}  // namespace

template <class T>
index ggev_block(bool left, index n) {
  const index width = at_least(block_geqrf(n, 1), block_ormqr<T>(n, 1));
  return left ? at_least(width, block_orgqr<T>(n, 1, n)) : width;
}
template index ggev_block<cplx>(bool, index);

int ggev(index n, matrix<cplx> a, matrix<cplx> b, cplx* alpha, cplx* beta, const matrix<cplx>* vl,
         const matrix<cplx>* vr, work<cplx> w, double* real_work) {
  const scaling of_a(lange<cplx>(norm::largest, n, n, a), smallest, largest),
      of_b(lange<cplx>(norm::largest, n, n, b), smallest, largest);
  of_a.apply(n, n, a), of_b.apply(n, n, b);
  double *const rows = real_work, *const columns = real_work + n;
  const auto [first, end] = ggbal(n, a, b, rows, columns);
  const index order = end - first, reached = vl || vr ? n - first : order;
  const matrix<cplx> active_a = a.block(first, first), active_b = b.block(first, first);

  work<cplx> rest = w;
  cplx* const tau = rest.take(order);
  geqrf<cplx>(order, reached, active_b, tau, rest);
  ormqr<cplx>(side::left, op::conj_trans, order, reached, order, active_b, tau, active_a, rest);
  if (vl) {
    laset(part::full, n, n, cplx(0), cplx(1), *vl);
    if (order > 1)
      lacpy<cplx, cplx>(part::lower, order - 1, order - 1, active_b.block(1, 0), vl->block(first + 1, first));
    orgqr<cplx>(order, order, order, vl->block(first, first), tau, rest);
  }
  if (vr) laset(part::full, n, n, cplx(0), cplx(1), *vr);

  const matrix<cplx> none{nullptr, 1}, q = vl ? *vl : none, z = vr ? *vr : none;
  const factor_wanted want_q = vl ? factor_wanted::onto_given : factor_wanted::no,
                      want_z = vr ? factor_wanted::onto_given : factor_wanted::no;
  if (vl || vr)
    gghrd(want_q, want_z, n, first, end, a, b, q, z);
  else
    gghrd(want_q, want_z, order, 0, order, active_a, active_b, q, z);
  const int info = hgeqz(vl || vr, want_q, want_z, n, first, end, a, b, alpha, beta, q, z);
  if (info == 0 && (vl || vr)) {
    tgevc(which_vectors::carried_back, nullptr, n, n, a, b, vl, vr, w.data, real_work + 2 * n);
    if (vl) ggbak(n, first, end, rows, *vl), normalize(n, *vl);
    if (vr) ggbak(n, first, end, columns, *vr), normalize(n, *vr);
  }
  of_a.undo<cplx>(n, 1, {alpha, n}), of_b.undo<cplx>(n, 1, {beta, n});
  return info;
}

}  // namespace ruv
