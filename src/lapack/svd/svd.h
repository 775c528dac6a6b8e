// Singular values and vectors: A = Q B P^H with a bidiagonal B, and B = U S V^T by iteration or by divide and conquer.
#pragma once

#include "lapack/auxiliary/scalar.h"
#include "lapack/auxiliary/work.h"

namespace ruv {

// The singular values of (f g; 0 h).
struct triangle_values {
  double smallest, largest;
};
triangle_values las2(double f, double g, double h);

// The singular values of an upper bidiagonal matrix of order 2 or more replace d, in descending order. False where they
// take too long; then d and e are what they were. work: 4n elements.
bool lasq1(index n, double* d, const double* e, double* work);

// Turns a lower bidiagonal matrix into an upper one by n - 1 rotations of its rows.
void lower_to_upper(index n, double* d, double* e, double* c, double* s);

// The rows or columns of a matrix, which rotations mix; `length` may be 0.
struct lines {
  index length = 0;
  matrix<double> a{};
};

// B = Q S P^T for a bidiagonal matrix of order n: d becomes S, descending, vt becomes P^T vt, u becomes u Q, and c
// becomes Q^T c. Returns how many elements of e are left, if any could not be removed. work: 4n elements.
int bdsqr(uplo half, index n, double* d, double* e, lines vt, lines u, lines c, double* work);

// The same in ascending order for a matrix that may have one more column (upper) or row (lower), whose element is the
// last of e; vt, or u and c, then have one more line, too.
int lasdq(uplo half, bool one_more, index n, double* d, double* e, lines vt, lines u, lines c, double* work);

}  // namespace ruv
