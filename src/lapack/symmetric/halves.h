// Divide and conquer as such: T = (T1 0; 0 T2) + rho v v^T, halved until the parts are small and joined again in pairs.
#pragma once

#include <cmath>
#include <numeric>

#include "core/blas.h"

namespace ruv {

// Solves some rows of a tridiagonal matrix, which are halved so often that no part has more than `most`: solve(rows)
// and join(rows, half, rho) tell whether they succeeded. `order` lists the values of each part from the least on.
// Returns the part that failed, or none.
template <class Solve, class Join>
range conquer(range rows, index most, double* d, const double* e, int* order, const Solve& solve, const Join& join) {
  index cuts = 0;
  for (index largest = rows.count; largest > most; largest = (largest + 1) / 2) ++cuts;
  const auto whole = [&](const auto& self, range part, index cuts) -> range {
    if (cuts == 0) {
      std::iota(order + part.first, order + part.end(), 0);
      return solve(part) ? range{} : part;
    }
    const index half = part.count / 2, cut = part.first + half;
    const double rho = e[cut - 1];
    d[cut - 1] -= std::fabs(rho), d[cut] -= std::fabs(rho);
    for (const range p : {range{part.first, half}, range{cut, part.count - half}})
      if (const range failed = self(self, p, cuts - 1); failed.count > 0) return failed;
    return join(part, half, rho) ? range{} : part;
  };
  return whole(whole, rows, cuts);
}

// Puts n values and the columns that belong to them in order; scratch: n elements.
template <class T>
void put_in_order(index rows, index n, const int* order, double* d, matrix<const T> from, matrix<T> to,
                  double* scratch) {
  for (index i = 0; i < n; ++i) {
    scratch[i] = d[order[i]];
    copy(rows, from.column(order[i]), 1, to.column(i), 1);
  }
  copy(n, scratch, 1, d, 1);
}

}  // namespace ruv
