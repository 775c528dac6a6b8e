// One eigenvector of a Schur form: (T - w) x = 0 from the right, (T - w)^H x = 0 from the left.
#pragma once

#include "lapack/nonsymmetric/nonsymmetric.h"

namespace ruv {

// The rows beside a diagonal block that have a share in its vector.
inline range beside(range block, side which, index n) {
  return which == side::right ? range{0, block.first} : range{block.end(), n - block.end()};
}

// The vector of a block, in the columns of x: one, or the real and the imaginary part. There are two in any case.
// sums: of the columns of T above the diagonal.
template <class T>
void solve_eigenvector(side which, index n, matrix<T> t, double* sums, range block, matrix<T> x);

}  // namespace ruv
