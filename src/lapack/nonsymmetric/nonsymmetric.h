// Eigenvalues of general matrices: A = Q T Q^H with a triangular T. A real T has blocks of order 2 for complex pairs,
// in the form (a b; c a) with b c < 0.
//
// Rows, columns and ranges count from 0; a range ends before its `end`.
#pragma once

#include "core/view.h"
#include "lapack/auxiliary/move_block.h"
#include "lapack/auxiliary/work.h"

namespace ruv {

// (a b; c d) in that form, in place: (c -s; s c)^T (a b; c d) (c -s; s c). Of a complex pair the first has the positive
// imaginary part.
struct standard_form {
  cplx first, second;
  double c, s;
};
standard_form lanv2(double& a, double& b, double& c, double& d);

// Balancing: B = D^-1 P^T A P D, in place. P brings eigenvalues that stand alone to both ends of the diagonal; D, of
// powers of 2, makes rows and columns first .. end - 1 alike in size.
enum class balancing { permute, scale, both };
// What is compared: sums of magnitudes beside the diagonal, or lengths with the diagonal. Eigenvectors need the latter:
// the former blows small elements up beside a large diagonal, and rounding errors with them.
enum class compared { sums, lengths };
struct balanced {
  index first, end;
  bool nan;  // a NaN was met, and the scaling stopped there
};
template <class T>
balanced gebal(balancing job, compared sizes, index n, matrix<T> a, double* scale);
// v := P D v for right vectors, P D^-1 v for left ones. v has n rows and m columns.
template <class T>
void gebak(balancing job, side vectors, index n, index first, index end, const double* scale, index m, matrix<T> v);

// Q^H A Q = H, upper Hessenberg, where A is triangular already outside rows first .. end - 1. The reflectors stay below
// the subdiagonal. Returns the length of work that it had use for; work: at least n elements.
template <class T>
index gehrd(index n, index first, index end, matrix<T> a, T* tau, work<T> w);
index gehrd_work(index n);
// Q in place of its reflectors. work: at least end - first - 1 elements.
template <class T>
void orghr(index n, index first, index end, matrix<T> a, const T* tau, work<T> w);
template <class T>
index orghr_work(index first, index end);

// Moves the diagonal block of T at row `from` to row `to`, and turns the n rows of q along unless q is empty.
template <class T>
moved trexc(index n, matrix<T> t, matrix<T> q, index from, index to);

}  // namespace ruv
