// The generalized singular value decomposition of a pair, U^H A Q = D1 (0 R) and V^H B Q = D2 (0 R): what A and B have
// in common is R, and D1^2 + D2^2 = 1.
#pragma once

#include "lapack/auxiliary/rotations.h"
#include "lapack/generalized/generalized.h"

namespace ruv {

// The unitary factors: U of order m, V of order p and Q of order n.
template <class T>
struct pair_factors {
  matrix<T> u, v, q;
};

// R is of order k + l, and l is the rank of B.
struct pair_ranks {
  index k, l;
};

// A is m by n, B is p by n. R is upper triangular in the last columns of A; where A has too few rows, the last rows of
// B hold the rest. alpha and beta are the n diagonal elements of D1 and D2; places[k + i] tells, from 1, which of the
// alphas to exchange with number k + i so that they descend. Returns 1 if the iteration did not end; alpha and beta are
// then unset. work: max(3n, m, p) + n elements. In real_work, 2n elements, the sorted alphas are left; for real data it
// is the start of work.
template <class T>
int ggsvd(index m, index n, index p, pair_ranks& ranks, matrix<T> a, matrix<T> b, double* alpha, double* beta,
          const pair_factors<T>& factors, T* work, double* real_work, int* places);

// The second step, for A = (0 A12 A13; 0 0 A23) with k and l columns behind the zeros and B = (0 0 B13): rotations make
// the rows of the triangles A23 and B13 parallel, up to the tolerance. Returns how many sweeps that took, or one more
// than there may be. work: 2 l elements.
inline constexpr int most_sweeps = 40;
template <class T>
int tgsja(index m, index n, index p, pair_ranks ranks, matrix<T> a, matrix<T> b, double tolerance, double* alpha,
          double* beta, const pair_factors<T>& factors, T* work);

// (first beside; 0 last), or its transpose with `beside` below the diagonal.
template <class T>
struct small_triangle {
  double first;
  T beside;
  double last;
};
// Rotations that take `beside` away from U^H A Q and V^H B Q at once.
template <class T>
struct pair_turns {
  rotation<T> u, v, q;
};
template <class T>
pair_turns<T> lags2(bool upper, small_triangle<T> a, small_triangle<T> b);

}  // namespace ruv
