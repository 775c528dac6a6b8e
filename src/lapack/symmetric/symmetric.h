// Eigenvalues and vectors of real symmetric tridiagonal matrices: d is the diagonal, e what stands beside it and is
// lost.
//
// The answer is 0, or tells that the iteration did not end: how many elements of e are left, or from `stedc` with
// vectors beyond order 25 which part of the matrix it was, rows i to j (from 1) as i (n + 1) + j.
#pragma once

#include "lapack/orthogonal/orthogonal.h"

namespace ruv {

// Eigenvalues alone, ascending.
int sterf(index n, double* d, double* e);

// The same with vectors Z: z becomes z Z. By implicit QL and QR; work: 2 (n - 1) elements where there are vectors.
template <class T>
int steqr(index n, double* d, double* e, matrix<T> z, double* work);

// By divide and conquer. z becomes z Z with `spare`, a matrix as large as z, and without it Z alone. work: stedc_work
// elements; integers: 5 n.
template <class T>
int stedc(index n, double* d, double* e, matrix<T> z, matrix<T> spare, double* work, int* integers);
template <class T>
constexpr double stedc_work(bool with_spare, double n) {
  const double matrices = !is_complex<T> ? 1 : with_spare ? 3 : 2;
  return 1 + (with_spare ? 5 : 4) * n + matrices * n * n;
}

// Its inner part, for a matrix that does not split and whose largest element is 1: multiplies the rows of q, which may
// be none, by the vectors. The work arrays are those of stedc with `spare`. Returns the rows of a block that failed, or
// none. No public caller: none has a matrix to multiply.
template <class T>
range laed0(index rows, index n, double* d, double* e, matrix<T> q, matrix<T> spare, double* work, int* integers);

// All eigenvalues of a matrix of which one triangle is given, ascending in w, and in place of it the vectors if they
// are wanted; otherwise the triangle is lost. The answer is that of sterf or stedc.
template <class T>
int heevd(bool vectors, uplo half, index n, matrix<T> a, double* w, work<T> space, double* real_work, int* integers);
// Its steps for n > 1, through a band with `width` elements on either side of the diagonal, or for 0 directly.
template <class T>
int heevd_through_band(index width, bool vectors, uplo half, index n, matrix<T> a, double* w, work<T> space,
                       double* real_work, int* integers);
// Lengths of its arrays: the least, what is best before anything is known of the triangle, and after the work is done.
struct heevd_work {
  double least, best, best_after, real, integers;
};
template <class T>
heevd_work heevd_sizes(bool vectors, uplo half, double n);

// Joins the solved halves of a tridiagonal matrix, the first of order n1. rho is the element of e between them.
// `by_value` lists the eigenvalues of each half from the least on, and in the end those of the whole. work: n (n + 4)
// elements; integers: 4 n. False if a root is not found.
bool laed1(index n, index n1, double* d, matrix<double> q, int* by_value, double rho, double* work, int* integers);

// The eigenvalues of (a b; b c), the larger in size first, and the vector (c s) of the first.
struct pair_of_values {
  double larger, smaller;
};
pair_of_values lae2(double a, double b, double c);
struct pair_of_vectors {
  pair_of_values values;
  double c, s;
};
pair_of_vectors laev2(double a, double b, double c);

// Sorts eigenvalues, and their vectors with them.
template <class T>
void sort_pairs(index n, double* d, matrix<T> z);

}  // namespace ruv
