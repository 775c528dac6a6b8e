// Eigenvalues of general matrices: A = Q T Q^H with a triangular T. A real T has blocks of order 2 for complex pairs,
// in the form (a b; c a) with b c < 0.
//
// Rows, columns and ranges count from 0; a range ends before its `end`.
#pragma once

#include "core/view.h"
#include "lapack/auxiliary/work.h"

namespace ruv {

// (a b; c d) in that form, in place: (c -s; s c)^T (a b; c d) (c -s; s c). Of a complex pair the first has the positive
// imaginary part.
struct standard_form {
  cplx first, second;
  double c, s;
};
standard_form lanv2(double& a, double& b, double& c, double& d);

}  // namespace ruv
