// B = U S V^T for a square bidiagonal matrix: small ones by iteration, larger ones by divide and conquer in each part
// that stands for itself.
#include <utility>

#include "core/blas.h"
#include "lapack/auxiliary/matrices.h"
#include "lapack/auxiliary/norms.h"
#include "lapack/auxiliary/rotations.h"
#include "lapack/auxiliary/tuning.h"
#include "lapack/svd/svd.h"

namespace ruv {
namespace {

struct whole {
  index n;
  double *d, *e;
  matrix<double> u, vt;
  bool vectors() const { return u.data; }
  void set_vector(index i) const {
    u(i, i) = with_sign(1, d[i]), vt(i, i) = 1;
    d[i] = std::fabs(d[i]);
  }
};

// Solves all parts between negligible elements of e.
int solve_parts(const whole& b, double* work, int* iwork) {
  const index n = b.n;
  double *const d = b.d, *const e = b.e;
  const double size = lanst(n, d, e), negligible = 0.9 * rounding;
  if (size == 0) return 0;
  lascl(size, 1, n, d);
  lascl(size, 1, n - 1, e);
  for (index i = 0; i < n; ++i)
    if (std::fabs(d[i]) < negligible) d[i] = with_sign(negligible, d[i]);
  for (index start = 0, i = 0; i < n - 1; ++i) {
    const bool apart = std::fabs(e[i]) < negligible, at_end = i == n - 2;
    if (!apart && !at_end) continue;
    const index order = (apart ? i + 1 : n) - start;
    if (apart && at_end) b.set_vector(n - 1);
    if (const int info =
            lasd0(order, false, d + start, e + start, b.u.block(start, start), b.vt.block(start, start), work, iwork))
      return info;
    start = i + 1;
  }
  lascl(1, size, n, d);
  return 0;
}

void sort(const whole& b, int* exchanged) {
  const index n = b.n;
  for (index i = 0; i < n - 1; ++i) {
    index largest = i;
    for (index j = i + 1; j < n; ++j)
      if (b.d[j] > b.d[largest]) largest = j;
    exchanged[i] = static_cast<int>(largest);
    if (largest == i) continue;
    std::swap(b.d[i], b.d[largest]);
    if (b.vectors()) swap(n, b.u.column(i), 1, b.u.column(largest), 1);
  }
  // Rows are exchanged column by column, as they lie in memory.
  if (b.vectors())
    for (index j = 0; j < n; ++j)
      for (index i = 0; i < n - 1; ++i) std::swap(b.vt(i, j), b.vt(exchanged[i], j));
}

}  // namespace

int bdsdc(uplo half, index n, double* d, double* e, matrix<double> u, matrix<double> vt, double* work, int* iwork) {
  const whole b{n, d, e, u, vt};
  if (n == 0) return 0;
  if (n == 1) {
    if (b.vectors()) b.set_vector(0);
    d[0] = std::fabs(d[0]);
    return 0;
  }
  double *const cosines = work, *const sines = work + n - 1;
  if (half == uplo::lower) {
    lower_to_upper(n, d, e, cosines, sines);
    for (index i = 0; i < n - 1; ++i) sines[i] = -sines[i];
    if (b.vectors()) work += 2 * (n - 1);
  }
  int info = 0;
  if (!b.vectors()) {
    info = lasdq(uplo::upper, false, n, d, e, {}, {}, {}, work);
  } else {
    laset<double>(part::full, n, n, 0, 1, u);
    laset<double>(part::full, n, n, 0, 1, vt);
    if (n <= leaf_order)
      info = lasdq(uplo::upper, false, n, d, e, {n, vt}, {n, u}, {}, work);
    else if (const int failed = solve_parts(b, work, iwork))
      return failed;
  }
  sort(b, iwork);
  if (half == uplo::lower && b.vectors()) lasr(side::left, false, n, n, cosines, sines, u);
  return info;
}

}  // namespace ruv
