// Singular values and vectors: A = Q B P^H with a bidiagonal B, and B = U S V^T by iteration or by divide and conquer.
#pragma once

#include "lapack/auxiliary/numbers.h"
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

// The eigenvalues of a qd array, q and e in turn, replace its first n numbers, in descending order. Behind 2n numbers
// follow what all q and e add up to, the sum of the eigenvalues, how many transforms it took, how many divisions for
// each element of the full matrix, and how many percent of the shifts were too large; of the first two only for order
// 2. False where it takes too long. z: 4n elements.
bool lasq2(index n, double* z);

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

// A = Q B P^H with a real bidiagonal matrix B: upper where m >= n, else lower. Q and P are left as reflectors in a.
// work: at least max(m, n) elements.
template <class T>
void gebrd(index m, index n, matrix<T> a, double* d, double* e, T* tauq, T* taup, work<T> w);

// c := op(F) c or c op(F) for F = Q or P of a reduced matrix that had k columns or rows. work as for ormqr and ormlq.
enum class factor { q, p };
template <class T>
void ormbr(factor which, side at, op trans, index m, index n, index k, matrix<const T> a, const T* tau, matrix<T> c,
           work<T> w);
// The m by n matrix Q or P^H in place of its reflectors. work: at least min(m, n) elements.
template <class T>
void orgbr(factor which, index m, index n, index k, matrix<T> a, const T* tau, work<T> w);

// B = U S V^T for an upper bidiagonal matrix that may have one more column, by divide and conquer. u and vt hold
// identities before. The order of the values is not said. work: 3m^2 + 2m for m columns; iwork: 8n.
int lasd0(index n, bool one_more, double* d, double* e, matrix<double> u, matrix<double> vt, double* work, int* iwork);

// B = U S V^T for a bidiagonal matrix, by divide and conquer: S replaces d, descending. Without u there are no vectors.
// Returns 0, or a positive number where a block did not converge. work: 3n^2 + 4n elements with vectors, 4n without;
// iwork: 8n.
int bdsdc(uplo half, index n, double* d, double* e, matrix<double> u, matrix<double> vt, double* work, int* iwork);

// A = U S V^H. All singular vectors, or as many as there are values; `overwrite` leaves those of the longer side in a.
enum class svd_job { all, some, overwrite, none };
// Returns 0, or a positive number where the bidiagonal matrix did not converge. iwork: 8 min(m, n). Real matrices need
// no real_work.
template <class T>
int gesdd(svd_job job, index m, index n, matrix<T> a, double* s, matrix<T> u, matrix<T> vt, work<T> w,
          double* real_work, int* iwork);
struct svd_work {
  double least, best;
};
template <class T>
svd_work gesdd_work(svd_job job, double m, double n);

// The least-squares problem for a bidiagonal matrix: b becomes the shortest x with the least |B x - b|, and d the
// singular values, descending. Those up to `limit` times the largest count as 0; a limit outside of (0, 1) stands for
// the rounding error.
int lalsd(uplo half, index n, index nrhs, double* d, double* e, matrix<double> b, double limit, int& rank,
          work<double> w, work<int> iw);

// The same for any matrix. b has max(m, n) rows; without equations, m = 0, they stay as they are. info is -4 or -6
// where a or b has a NaN.
struct least_squares {
  int info, rank;
};
least_squares gelsd(index m, index n, index nrhs, matrix<double> a, matrix<double> b, double* s, double limit,
                    work<double> w, work<int> iw);
struct least_squares_work {
  double least, best, integers;
};
least_squares_work gelsd_work(double m, double n, double nrhs);

}  // namespace ruv
