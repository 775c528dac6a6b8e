// Norms of matrices and tridiagonal matrices. A NaN among the elements makes every norm NaN.
#pragma once

#include "core/view.h"

namespace ruv {

enum class norm { largest, one, frobenius };  // the largest magnitude; the largest sum of a column

template <class T>
double lange(norm what, index m, index n, matrix<const T> a);
// The Frobenius norm of an upper Hessenberg matrix.
template <class T>
double lanhs(index n, matrix<const T> a);
// The largest magnitude of a symmetric or Hermitian matrix, of which one triangle is given.
template <class T>
double lanhe(uplo half, index n, matrix<const T> a);
// The largest magnitude of a symmetric tridiagonal matrix.
double lanst(index n, const double* d, const double* e);

// Takes n numbers into a sum of squares, which is scale^2 sum.
template <class T>
void lassq(index n, const T* x, index incx, double& scale, double& sum);

}  // namespace ruv
