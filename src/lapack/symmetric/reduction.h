// Symmetric and Hermitian matrices reduced to real tridiagonal form, Q^H A Q = T: the diagonal of T goes to d, and what
// stands beside it to e.
#pragma once

#include "core/scalar.h"
#include "lapack/auxiliary/work.h"
#include "lapack/symmetric/symmetric.h"

namespace ruv {

// A, of which one triangle is given, comes to hold the n - 1 reflectors of Q, as factors of QL where it is the upper
// one and of QR where it is the lower one. work: at least one element.
template <class T>
void sytrd(uplo half, index n, matrix<T> a, double* d, double* e, T* tau, work<T> w);
template <class T>
double sytrd_work(uplo half, double n);
// c := op(Q) c or c op(Q) for an m by n matrix and what sytrd has left in that triangle. work: as for ormqr.
template <class T>
void ormtr(side at, uplo half, op trans, index m, index n, matrix<const T> a, const T* tau, matrix<T> c, work<T> w);

// Symmetric to band, and on to tridiagonal: the same through a band with `width` elements on either side of the
// diagonal, 0 < width < n - 1. A is lost, and z becomes z Q; where z is A itself, it becomes Q. work: at least
// (2 width + 1) n elements, and n, or without Q the width, more.
template <class T>
void sytob(uplo half, index n, index width, matrix<T> a, double* d, double* e, T* tau, matrix<T> z, work<T> w);
template <class T>
double sytob_work(bool with_q, double n, double width);

// Band to tridiagonal (sbtrd), the second half of it. The band storage has width - 1 more rows, above an upper band and
// below a lower one. work: at least n elements, or without Q the width.
template <class T>
void sbtot(uplo half, index n, index width, matrix<T> band, double* d, double* e, matrix<T> z, work<T> w);

// Where A becomes A - v w^H - w v^H, the share of v in w.
inline double minus_half(double tau, double dot) { return -(0.5 * tau * dot); }
inline cplx minus_half(cplx tau, cplx dot) { return cmul(cmul(cplx(-0.5), tau), dot); }

}  // namespace ruv
