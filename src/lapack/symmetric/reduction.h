// Symmetric and Hermitian matrices reduced to real tridiagonal form, Q^H A Q = T.
#pragma once

#include "lapack/auxiliary/work.h"

namespace ruv {

// Leaves the diagonal of T in d and what stands beside it in e. A, of which one triangle is given, holds the n - 1
// reflectors of Q, as factors of QL where it is the upper one and of QR where it is the lower one. work: at least one
// element.
template <class T>
void sytrd(uplo half, index n, matrix<T> a, double* d, double* e, T* tau, work<T> w);
template <class T>
index sytrd_work(uplo half, index n);

}  // namespace ruv
