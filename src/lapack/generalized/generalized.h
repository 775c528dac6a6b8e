// Eigenvalues and Schur forms of matrix pairs, A x = lambda B x.
#pragma once

#include <utility>

#include "core/view.h"
#include "lapack/nonsymmetric/nonsymmetric.h"
#include "lapack/orthogonal/orthogonal.h"

namespace ruv {

// Q^H A Z = H, upper Hessenberg, and Q^H B Z = T, upper triangular, in place of A and B. B is upper triangular; what
// stands below its diagonal is set to 0. Only the columns from `first` to `end` are reduced: A is upper triangular
// outside of them.
template <class T>
void gghrd(factor_wanted want_q, factor_wanted want_z, index n, index first, index end, matrix<T> a, matrix<T> b,
           matrix<T> q, matrix<T> z);

// The eigenvalues alpha / beta of a complex pair (H, T) as gghrd leaves it, and with `schur` the triangular form of
// both, the diagonal of T real and not negative. Returns 0, or how many eigenvalues are missing at the front; Q and Z
// fit what has become of H and T then, too. 2 n + 1: no block was found to work on, which takes NaN.
int hgeqz(bool schur, factor_wanted want_q, factor_wanted want_z, index n, index first, index end, matrix<cplx> h,
          matrix<cplx> t, cplx* alpha, cplx* beta, matrix<cplx> q, matrix<cplx> z);
// A real pair keeps blocks of order 2 in H for complex eigenvalues, (alpha_r + i alpha_i) / beta and its conjugate.
int hgeqz(bool schur, factor_wanted want_q, factor_wanted want_z, index n, index first, index end, matrix<double> h,
          matrix<double> t, double* alpha_r, double* alpha_i, double* beta, matrix<double> q, matrix<double> z);

// The eigenvalues re / scale of a real pair of order 2 with a triangular B, or (re + i im) / scale and its conjugate.
// least: the smallest number that is safe to use.
struct pair_eigenvalues {
  struct value {
    double re, scale;
  } first, second;
  double im;
};
pair_eigenvalues lag2(matrix<const double> a, matrix<const double> b, double least);

// Left and right eigenvectors of such a triangular form, y^H S beta = y^H P alpha and S x beta = P x alpha: those of
// the m selected eigenvalues side by side, or all, or all multiplied onto the Q and Z that stand in their place. The
// largest element of each is 1. work: 2 n elements, real_work: 2 n.
void tgevc(which_vectors which, const int* selected, index m, index n, matrix<const cplx> s, matrix<const cplx> p,
           const matrix<cplx>* vl, const matrix<cplx>* vr, cplx* work, double* real_work);

// Moves the eigenvalue at place `from` of a complex Schur form (A, B) to place `to`, and turns the factors with it that
// are given. `to` becomes the first row of the last exchange: after a move down that is one less than asked for.
// Returns 1 if an exchange was refused as too inaccurate; those before it stand.
int tgexc(index n, matrix<cplx> a, matrix<cplx> b, const matrix<cplx>* q, const matrix<cplx>* z, index from, index& to);
// The same for a block of a real form. work: 4 n + 16 elements.
moved tgexc(index n, matrix<double> a, matrix<double> b, const matrix<double>* q, const matrix<double>* z, index from,
            index to, double* work);

// Permutes a pair until it is triangular but for the rows and columns from the first to the second of the numbers that
// it returns; `rows` and `columns` tell what each place was exchanged with. ggbak turns eigenvectors back: left ones
// with `rows`, right ones with `columns`.
template <class T>
std::pair<index, index> ggbal(index n, matrix<T> a, matrix<T> b, double* rows, double* columns);
template <class T>
void ggbak(index n, index first, index end, const double* exchanged, matrix<T> v);

// The eigenvalues alpha / beta of any complex pair, and the eigenvectors that have a place. Returns 0, or how many
// eigenvalues are missing at the front. work: at least 2 n elements, n (1 + ggev_block) wanted; real_work: 8 n.
int ggev(index n, matrix<cplx> a, matrix<cplx> b, cplx* alpha, cplx* beta, const matrix<cplx>* vl,
         const matrix<cplx>* vr, work<cplx> w, double* real_work);
template <class T>
index ggev_block(bool left, index n);

}  // namespace ruv
