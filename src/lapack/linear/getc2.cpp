// P A Q = L U with complete pivoting, for the small systems inside the generalized Sylvester equation.
#include <cmath>

#include "core/blas.h"
#include "lapack/auxiliary/scalar.h"
#include "lapack/linear/linear.h"

namespace ruv {

int getc2(index n, matrix<double> a, int* row_pivots, int* column_pivots) {
  int info = 0;
  double least = 0;
  const auto keep_away_from_zero = [&](index i) {
    if (std::fabs(a(i, i)) < least) {
      info = static_cast<int>(i + 1);
      a(i, i) = least;
    }
  };
  for (index i = 0; i + 1 < n; ++i) {
    double largest = 0;
    index row = i, column = i;
    for (index j = i; j < n; ++j)
      for (index r = i; r < n; ++r)
        if (std::fabs(a(r, j)) >= largest) largest = std::fabs(a(r, j)), row = r, column = j;
    if (i == 0) least = std::fmax(precision * largest, safe_minimum / precision);

    if (row != i) swap(n, &a(row, 0), a.ld, &a(i, 0), a.ld);
    if (column != i) swap(n, a.column(column), 1, a.column(i), 1);
    row_pivots[i] = static_cast<int>(row + 1);
    column_pivots[i] = static_cast<int>(column + 1);
    keep_away_from_zero(i);
    for (index r = i + 1; r < n; ++r) a(r, i) /= a(i, i);
    gerc(n - i - 1, n - i - 1, -1.0, &a(i + 1, i), 1, &a(i, i + 1), a.ld, a.block(i + 1, i + 1));
  }
  if (n > 0) {
    keep_away_from_zero(n - 1);
    row_pivots[n - 1] = column_pivots[n - 1] = static_cast<int>(n);
  }
  return info;
}

}  // namespace ruv
