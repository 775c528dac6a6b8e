// Solves tridiagonal systems with the factors of gttrf.
#include "core/kernels.h"
#include "core/scalar.h"
#include "core/workspace.h"

namespace ruv::RUV_LEVEL {
namespace {

struct factors {
  index n;
  const double *dl, *d, *du, *du2;
  const int* pivots;
};

// K columns at once, each on its own; `over` divides by an element of the diagonal.
template <int K, class Over>
void solve(op trans, const factors& f, matrix<double> b, Over over) {
  const index n = f.n;
  const auto row = [=](index i, auto change) {
    for (int k = 0; k < K; ++k) {
      double* x = b.column(k);
      change(x, i);
    }
  };
  if (trans == op::none) {
    for (index i = 0; i + 1 < n; ++i) {
      const bool stays = f.pivots[i] == i + 1;
      row(i, [&](double* x, index i) {
        const double upper = stays ? x[i] : x[i + 1], lower = stays ? x[i + 1] : x[i];
        x[i] = upper;
        x[i + 1] = msub(f.dl[i], upper, lower);
      });
    }
    for (index i = n - 1; i >= 0; --i)
      row(i, [&](double* x, index i) {
        double s = x[i];
        if (i + 1 < n) s = msub(f.du[i], x[i + 1], s);
        if (i + 2 < n) s = msub(f.du2[i], x[i + 2], s);
        x[i] = over(s, i);
      });
  } else {
    for (index i = 0; i < n; ++i)
      row(i, [&](double* x, index i) {
        double s = x[i];
        if (i >= 1) s = msub(f.du[i - 1], x[i - 1], s);
        if (i >= 2) s = msub(f.du2[i - 2], x[i - 2], s);
        x[i] = over(s, i);
      });
    for (index i = n - 2; i >= 0; --i) {
      const bool stays = f.pivots[i] == i + 1;
      row(i, [&](double* x, index i) {
        const double next = x[i + 1], changed = msub(f.dl[i], next, x[i]);
        x[i] = stays ? changed : next;
        x[i + 1] = stays ? next : changed;
      });
    }
  }
}

template <class Over>
void solve_all(op trans, const factors& f, index nrhs, matrix<double> b, Over over) {
  index j = 0;
  for (; j + 4 <= nrhs; j += 4) solve<4>(trans, f, b.block(0, j), over);
  for (; j < nrhs; ++j) solve<1>(trans, f, b.block(0, j), over);
}

}  // namespace

void dgtts2(op trans, index n, index nrhs, const double* dl, const double* d, const double* du, const double* du2,
            const int* pivots, matrix<double> b) {
  const factors f{n, dl, d, du, du2, pivots};
  if (nrhs >= 4)
    if (workspace<double> reciprocals(n); reciprocals) {
      for (index i = 0; i < n; ++i) reciprocals[i] = 1 / d[i];
      const double* r = reciprocals;
      return solve_all(trans, f, nrhs, b, [=](double x, index i) { return x * r[i]; });
    }
  solve_all(trans, f, nrhs, b, [=](double x, index i) { return x / d[i]; });
}

}  // namespace ruv::RUV_LEVEL
