// Selected eigenvalues come to the front of a real generalized Schur form.
#include "core/blas.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/generalized/generalized.h"
#include "lapack/nonsymmetric/cluster.h"

namespace ruv {

cluster tgsen(index n, matrix<double> a, matrix<double> b, alpha_beta<double> w, const matrix<double>* q,
              const matrix<double>* z, const int* selected, double* work) {
  const cluster found = bring_to_front<double>(
      n, a, selected, [&](index from, index to) { return tgexc(n, a, b, q, z, from, to, work); });
  range rows{0, 0};
  for (index k = 0; k < n; k = rows.end()) {
    rows = block_at(n, a, k);
    if (rows.count == 2) {
      const pair_eigenvalues pair = lag2(a.block(k, k), b.block(k, k), safe_minimum);
      w.alpha_r[k] = pair.first.re, w.alpha_i[k] = pair.im, w.beta[k] = pair.first.scale;
      w.alpha_r[k + 1] = pair.second.re, w.alpha_i[k + 1] = -pair.im, w.beta[k + 1] = pair.second.scale;
      continue;
    }
    if (b(k, k) < 0) {
      scal(n, -1.0, &a(k, 0), a.ld), scal(n, -1.0, &b(k, 0), b.ld);
      if (q) scal(n, -1.0, q->column(k), 1);
    }
    w.alpha_r[k] = a(k, k), w.alpha_i[k] = 0, w.beta[k] = b(k, k);
  }
  return found;
}

}  // namespace ruv
