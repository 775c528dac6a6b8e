// Q^H A Z = H, Q^H B Z = T. Rotations of rows k - 1 and k take column j of A from the bottom up to its subdiagonal.
// Each of them leaves one element below the diagonal of B, which a rotation of columns k and k - 1 takes away at once.
#include "core/blas.h"
#include "lapack/auxiliary/matrices.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/generalized/generalized.h"

namespace ruv {

template <class T>
void gghrd(factor_wanted want_q, factor_wanted want_z, index n, index first, index end, matrix<T> a, matrix<T> b,
           matrix<T> q, matrix<T> z) {
  if (want_q == factor_wanted::alone) laset<T>(part::full, n, n, T(0), T(1), q);
  if (want_z == factor_wanted::alone) laset<T>(part::full, n, n, T(0), T(1), z);
  if (n <= 1) return;
  laset<T>(part::lower, n - 1, n - 1, T(0), T(0), b.block(1, 0));

  for (index j = first; j < end - 2; ++j)
    for (index k = end - 1; k > j + 1; --k) {
      const rotation<T> rows = lartg(a(k - 1, j), a(k, j));
      a(k - 1, j) = rows.r, a(k, j) = T(0);
      rot(n - 1 - j, &a(k - 1, j + 1), a.ld, &a(k, j + 1), a.ld, rows.c, rows.s);
      rot(n + 1 - k, &b(k - 1, k - 1), b.ld, &b(k, k - 1), b.ld, rows.c, rows.s);
      if (want_q != factor_wanted::no) rot(n, q.column(k - 1), 1, q.column(k), 1, rows.c, conj(rows.s));

      const rotation<T> columns = lartg(b(k, k), b(k, k - 1));
      b(k, k) = columns.r, b(k, k - 1) = T(0);
      rot(end, a.column(k), 1, a.column(k - 1), 1, columns.c, columns.s);
      rot(k, b.column(k), 1, b.column(k - 1), 1, columns.c, columns.s);
      if (want_z != factor_wanted::no) rot(n, z.column(k), 1, z.column(k - 1), 1, columns.c, columns.s);
    }
}
template void gghrd(factor_wanted, factor_wanted, index, index, index, matrix<double>, matrix<double>, matrix<double>,
                    matrix<double>);
template void gghrd(factor_wanted, factor_wanted, index, index, index, matrix<cplx>, matrix<cplx>, matrix<cplx>,
                    matrix<cplx>);

}  // namespace ruv
