/* Ruvalis: dense linear algebra in double precision, real and complex.
 *
 * Matrices and vectors stay in the caller's storage and results are written in place. What a call writes must not
 * overlap its other arrays. An array of which nothing is used, since a size is 0 or an option says so, may be null. A
 * complex number is two doubles, the real part first; complex arguments are pointers to such pairs. Any number of
 * threads may call at once. */
#ifndef RUVALIS_H
#define RUVALIS_H

#include <stddef.h>

#if defined(_WIN32)
#define RUV_API
#define RUV_CALL __cdecl /* whatever the program's default is */
#elif defined(__GNUC__)
#define RUV_API __attribute__((visibility("default")))
#define RUV_CALL
#else
#define RUV_API
#define RUV_CALL
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* Memory. Buffers are aligned to 64 bytes, or to a higher power of two that is asked for; a null pointer means that
 * there was no memory, or that the size was 0. For its own work the library keeps up to five buffers for each thread
 * that called it, until the thread ends. RUV_Free_Buffers gives back the idle ones of all threads,
 * RUV_Thread_Free_Buffers those of the calling one. */
RUV_API void* RUV_CALL RUV_malloc(size_t size, int alignment);
RUV_API void RUV_CALL RUV_free(void* buffer);
RUV_API void RUV_CALL RUV_Free_Buffers(void);
RUV_API void RUV_CALL RUV_Thread_Free_Buffers(void);

/* Options of the CBLAS functions. */
typedef enum CBLAS_ORDER { CblasRowMajor = 101, CblasColMajor = 102 } CBLAS_ORDER;
typedef enum CBLAS_TRANSPOSE { CblasNoTrans = 111, CblasTrans = 112, CblasConjTrans = 113 } CBLAS_TRANSPOSE;
typedef enum CBLAS_UPLO { CblasUpper = 121, CblasLower = 122 } CBLAS_UPLO;
typedef enum CBLAS_DIAG { CblasNonUnit = 131, CblasUnit = 132 } CBLAS_DIAG;
typedef enum CBLAS_SIDE { CblasLeft = 141, CblasRight = 142 } CBLAS_SIDE;
typedef CBLAS_ORDER CBLAS_LAYOUT;

/* Level 1: vectors of N elements, incX apart. With a negative increment the vector starts at the far end of its array.
 * asum: the sum of the magnitudes (complex: |Re| + |Im|); nrm2: the Euclidean length; dot and dotu: x^T y; dotc: x^H y;
 * copy: y := x; scal: x := alpha x; axpy: y := alpha x + y. */
RUV_API double RUV_CALL cblas_dasum(int N, const double* X, int incX);
RUV_API double RUV_CALL cblas_dzasum(int N, const void* X, int incX);
RUV_API double RUV_CALL cblas_dnrm2(int N, const double* X, int incX);
RUV_API double RUV_CALL cblas_dznrm2(int N, const void* X, int incX);
RUV_API double RUV_CALL cblas_ddot(int N, const double* X, int incX, const double* Y, int incY);
RUV_API void RUV_CALL cblas_zdotc_sub(int N, const void* X, int incX, const void* Y, int incY, void* dotc);
RUV_API void RUV_CALL cblas_zdotu_sub(int N, const void* X, int incX, const void* Y, int incY, void* dotu);
RUV_API void RUV_CALL cblas_dcopy(int N, const double* X, int incX, double* Y, int incY);
RUV_API void RUV_CALL cblas_zcopy(int N, const void* X, int incX, void* Y, int incY);
RUV_API void RUV_CALL cblas_dswap(int N, double* X, int incX, double* Y, int incY);
RUV_API void RUV_CALL cblas_zswap(int N, void* X, int incX, void* Y, int incY);
RUV_API void RUV_CALL cblas_dscal(int N, double alpha, double* X, int incX);
RUV_API void RUV_CALL cblas_zscal(int N, const void* alpha, void* X, int incX);
RUV_API void RUV_CALL cblas_daxpy(int N, double alpha, const double* X, int incX, double* Y, int incY);
RUV_API void RUV_CALL cblas_zaxpy(int N, const void* alpha, const void* X, int incX, void* Y, int incY);

/* The position, from 0, of the first element of largest or smallest magnitude (complex: |Re| + |Im|); 0 when N or incX
 * is not positive. */
RUV_API int RUV_CALL cblas_idamax(int N, const double* X, int incX);
RUV_API int RUV_CALL cblas_idamin(int N, const double* X, int incX);
RUV_API int RUV_CALL cblas_izamax(int N, const void* X, int incX);
RUV_API int RUV_CALL cblas_izamin(int N, const void* X, int incX);

/* Plane rotations: x := c x + s y, y := c y - s x. rotg makes the c and s that turn (a, b) into (r, 0), and a := r.
 * What drotg puts into b is for programs that store a rotation as one number. Of a complex rotation s is complex, and
 * its conjugate stands in the second row. */
RUV_API void RUV_CALL cblas_drot(int N, double* X, int incX, double* Y, int incY, double c, double s);
RUV_API void RUV_CALL cblas_drotg(double* a, double* b, double* c, double* s);
RUV_API void RUV_CALL zdrot(const int* N, void* ZX, const int* incX, void* ZY, const int* incY, const double* c,
                            const double* s);
RUV_API void RUV_CALL zrotg_(void* ca, const void* cb, double* c, void* s);

/* Modified rotations: (x, y) := H (x, y). P has five elements: a flag, h11, h21, h12, h22. Flag -1: H is as it stands
 * there; 0: h11 and h22 are 1; 1: h12 is 1 and h21 is -1; -2: H is the identity. Implied elements are neither read nor
 * written. For a vector (b1 sqrt(d1), b2 sqrt(d2)) rotmg makes the H that turns its second element into 0, and updates
 * the others. */
RUV_API void RUV_CALL cblas_drotm(int N, double* X, int incX, double* Y, int incY, const double* P);
RUV_API void RUV_CALL cblas_drotmg(double* d1, double* d2, double* b1, double b2, double* P);

/* Levels 2 and 3. The first argument tells whether a matrix is stored by rows or by columns; the leading dimension
 * (lda, ldb, ldc) is the distance between them: at least their length, and at least 1. op(A) is A, its transpose or its
 * conjugate transpose, as TransA says. x' stands for the conjugate transpose in the Hermitian functions and in zgerc,
 * for the transpose in all others.
 *
 * Of a symmetric, Hermitian or triangular matrix only the triangle that Uplo names is read or written; its diagonal is
 * not read where Diag says that it is 1, nor are the imaginary parts of a Hermitian diagonal. Where beta is 0 the old
 * contents of the result are not read.
 *
 * A wrong argument is reported on the standard output by its position, counted from 1, and nothing is computed. The
 * same goes for a lack of memory in level 2, where complex matrices by rows may need some. */

/* y := alpha op(A) x + beta y, A of M by N; where M or N is 0, y stays as it is */
RUV_API void RUV_CALL cblas_dgemv(CBLAS_LAYOUT layout, CBLAS_TRANSPOSE TransA, int M, int N, double alpha,
                                  const double* A, int lda, const double* X, int incX, double beta, double* Y,
                                  int incY);
RUV_API void RUV_CALL cblas_zgemv(CBLAS_LAYOUT layout, CBLAS_TRANSPOSE TransA, int M, int N, const void* alpha,
                                  const void* A, int lda, const void* X, int incX, const void* beta, void* Y, int incY);

/* y := alpha A x + beta y, A symmetric or Hermitian */
RUV_API void RUV_CALL cblas_dsymv(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, int N, double alpha, const double* A, int lda,
                                  const double* X, int incX, double beta, double* Y, int incY);
RUV_API void RUV_CALL cblas_zhemv(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, int N, const void* alpha, const void* A,
                                  int lda, const void* X, int incX, const void* beta, void* Y, int incY);

/* A := alpha x y' + A, A of M by N */
RUV_API void RUV_CALL cblas_dger(CBLAS_LAYOUT layout, int M, int N, double alpha, const double* X, int incX,
                                 const double* Y, int incY, double* A, int lda);
RUV_API void RUV_CALL cblas_zgeru(CBLAS_LAYOUT layout, int M, int N, const void* alpha, const void* X, int incX,
                                  const void* Y, int incY, void* A, int lda);
RUV_API void RUV_CALL cblas_zgerc(CBLAS_LAYOUT layout, int M, int N, const void* alpha, const void* X, int incX,
                                  const void* Y, int incY, void* A, int lda);

/* A := alpha x x' + A, A symmetric or Hermitian */
RUV_API void RUV_CALL cblas_dsyr(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, int N, double alpha, const double* X, int incX,
                                 double* A, int lda);
RUV_API void RUV_CALL cblas_zher(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, int N, double alpha, const void* X, int incX,
                                 void* A, int lda);

/* A := alpha x y' + alpha y x' + A, A symmetric or, with the conjugate of the second alpha, Hermitian */
RUV_API void RUV_CALL cblas_dsyr2(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, int N, double alpha, const double* X, int incX,
                                  const double* Y, int incY, double* A, int lda);
RUV_API void RUV_CALL cblas_zher2(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, int N, const void* alpha, const void* X,
                                  int incX, const void* Y, int incY, void* A, int lda);

/* x := op(A) x, A triangular */
RUV_API void RUV_CALL cblas_dtrmv(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE TransA, CBLAS_DIAG Diag, int N,
                                  const double* A, int lda, double* X, int incX);
RUV_API void RUV_CALL cblas_ztrmv(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE TransA, CBLAS_DIAG Diag, int N,
                                  const void* A, int lda, void* X, int incX);

/* Solves op(A) z = x, A triangular, and puts z in the place of x. A zero on the diagonal is not looked for. */
RUV_API void RUV_CALL cblas_dtrsv(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE TransA, CBLAS_DIAG Diag, int N,
                                  const double* A, int lda, double* X, int incX);
RUV_API void RUV_CALL cblas_ztrsv(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE TransA, CBLAS_DIAG Diag, int N,
                                  const void* A, int lda, void* X, int incX);

/* C := alpha op(A) op(B) + beta C, C of M by N; K is the length of the sums */
RUV_API void RUV_CALL cblas_dgemm(CBLAS_LAYOUT layout, CBLAS_TRANSPOSE TransA, CBLAS_TRANSPOSE TransB, int M, int N,
                                  int K, double alpha, const double* A, int lda, const double* B, int ldb, double beta,
                                  double* C, int ldc);
RUV_API void RUV_CALL cblas_zgemm(CBLAS_LAYOUT layout, CBLAS_TRANSPOSE TransA, CBLAS_TRANSPOSE TransB, int M, int N,
                                  int K, const void* alpha, const void* A, int lda, const void* B, int ldb,
                                  const void* beta, void* C, int ldc);

/* C := alpha A B + beta C or, with A on the right, alpha B A + beta C; A symmetric or Hermitian, C of M by N */
RUV_API void RUV_CALL cblas_dsymm(CBLAS_LAYOUT layout, CBLAS_SIDE Side, CBLAS_UPLO Uplo, int M, int N, double alpha,
                                  const double* A, int lda, const double* B, int ldb, double beta, double* C, int ldc);
RUV_API void RUV_CALL cblas_zsymm(CBLAS_LAYOUT layout, CBLAS_SIDE Side, CBLAS_UPLO Uplo, int M, int N,
                                  const void* alpha, const void* A, int lda, const void* B, int ldb, const void* beta,
                                  void* C, int ldc);
RUV_API void RUV_CALL cblas_zhemm(CBLAS_LAYOUT layout, CBLAS_SIDE Side, CBLAS_UPLO Uplo, int M, int N,
                                  const void* alpha, const void* A, int lda, const void* B, int ldb, const void* beta,
                                  void* C, int ldc);

/* C := alpha A A' + beta C or, with Trans, alpha A' A + beta C; C symmetric or Hermitian, of order N; K is the length
 * of the sums. zsyrk and zsyr2k refuse CblasConjTrans, zherk and zher2k refuse CblasTrans. */
RUV_API void RUV_CALL cblas_dsyrk(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE Trans, int N, int K,
                                  double alpha, const double* A, int lda, double beta, double* C, int ldc);
RUV_API void RUV_CALL cblas_zsyrk(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE Trans, int N, int K,
                                  const void* alpha, const void* A, int lda, const void* beta, void* C, int ldc);
RUV_API void RUV_CALL cblas_zherk(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE Trans, int N, int K,
                                  double alpha, const void* A, int lda, double beta, void* C, int ldc);

/* C := alpha A B' + alpha B A' + beta C or, with Trans, alpha A' B + alpha B' A + beta C; in the Hermitian case the
 * second alpha is conjugated */
RUV_API void RUV_CALL cblas_dsyr2k(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE Trans, int N, int K,
                                   double alpha, const double* A, int lda, const double* B, int ldb, double beta,
                                   double* C, int ldc);
RUV_API void RUV_CALL cblas_zsyr2k(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE Trans, int N, int K,
                                   const void* alpha, const void* A, int lda, const void* B, int ldb, const void* beta,
                                   void* C, int ldc);
RUV_API void RUV_CALL cblas_zher2k(CBLAS_LAYOUT layout, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE Trans, int N, int K,
                                   const void* alpha, const void* A, int lda, const void* B, int ldb, double beta,
                                   void* C, int ldc);

/* B := alpha op(A) B or, with A on the right, alpha B op(A); A triangular, B of M by N */
RUV_API void RUV_CALL cblas_dtrmm(CBLAS_LAYOUT layout, CBLAS_SIDE Side, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE TransA,
                                  CBLAS_DIAG Diag, int M, int N, double alpha, const double* A, int lda, double* B,
                                  int ldb);
RUV_API void RUV_CALL cblas_ztrmm(CBLAS_LAYOUT layout, CBLAS_SIDE Side, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE TransA,
                                  CBLAS_DIAG Diag, int M, int N, const void* alpha, const void* A, int lda, void* B,
                                  int ldb);

/* Solves op(A) X = alpha B or, with A on the right, X op(A) = alpha B, A triangular, and puts X in the place of B. A
 * zero on the diagonal is not looked for. */
RUV_API void RUV_CALL cblas_dtrsm(CBLAS_LAYOUT layout, CBLAS_SIDE Side, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE TransA,
                                  CBLAS_DIAG Diag, int M, int N, double alpha, const double* A, int lda, double* B,
                                  int ldb);
RUV_API void RUV_CALL cblas_ztrsm(CBLAS_LAYOUT layout, CBLAS_SIDE Side, CBLAS_UPLO Uplo, CBLAS_TRANSPOSE TransA,
                                  CBLAS_DIAG Diag, int M, int N, const void* alpha, const void* A, int lda, void* B,
                                  int ldb);

/* LAPACK. Everything is passed by reference, matrices are stored by columns, and options are letters of either case.
 * Rows and columns are counted from 1: A(I, J) is A[I - 1 + (J - 1) * LDA]. A leading dimension is at least the number
 * of rows, and at least 1. A^H is the conjugate transpose; for real matrices, the transpose.
 *
 * *INFO is 0, or minus the position of a wrong argument, which is also reported on the standard output, or positive:
 * for linear systems the first column without a usable pivot, so that nothing is solved or inverted; else as said
 * below.
 *
 * Work arrays belong to the caller. LWORK is the length of WORK; -1 asks for the best one, which comes in WORK[0], and
 * nothing else is done. Where a least length is given below, that much will do, or 1 if it is 0. The length bears on
 * speed and on the last digits. */

/* General matrices. getrf: A = P L U; L, without its diagonal of ones, and U take the place of A, and row I has changed
 * places with row IPIV(I), for I = 1, 2, .. min(M, N) in this order. gesv factors, too, and replaces the NRHS columns
 * of B by the solution of A X = B. getri: the inverse from the factors. LWORK: at least N.
 *
 * To solve with the factors again, exchange the rows of B in the same order and call cblas_dtrsm with L and with U. */
RUV_API void RUV_CALL dgesv(const int* N, const int* NRHS, double* A, const int* LDA, int* IPIV, double* B,
                            const int* LDB, int* INFO);
RUV_API void RUV_CALL zgesv(const int* N, const int* NRHS, void* A, const int* LDA, int* IPIV, void* B, const int* LDB,
                            int* INFO);
RUV_API void RUV_CALL dgetrf(const int* M, const int* N, double* A, const int* LDA, int* IPIV, int* INFO);
RUV_API void RUV_CALL zgetrf(const int* M, const int* N, void* A, const int* LDA, int* IPIV, int* INFO);
RUV_API void RUV_CALL dgetri(const int* N, double* A, const int* LDA, const int* IPIV, double* WORK, const int* LWORK,
                             int* INFO);
RUV_API void RUV_CALL zgetri(const int* N, void* A, const int* LDA, const int* IPIV, void* WORK, const int* LWORK,
                             int* INFO);

/* Positive definite matrices, of which one triangle is read and written: UPLO = 'U' or 'L'. potrf: A = U^H U or L L^H;
 * posv: the solution of A X = B, too; potri: the inverse from the factor. */
RUV_API void RUV_CALL dposv(const char* UPLO, const int* N, const int* NRHS, double* A, const int* LDA, double* B,
                            const int* LDB, int* INFO);
RUV_API void RUV_CALL zposv(const char* UPLO, const int* N, const int* NRHS, void* A, const int* LDA, void* B,
                            const int* LDB, int* INFO);
RUV_API void RUV_CALL dpotrf(const char* UPLO, const int* N, double* A, const int* LDA, int* INFO);
RUV_API void RUV_CALL zpotrf(const char* UPLO, const int* N, void* A, const int* LDA, int* INFO);
RUV_API void RUV_CALL dpotri(const char* UPLO, const int* N, double* A, const int* LDA, int* INFO);
RUV_API void RUV_CALL zpotri(const char* UPLO, const int* N, void* A, const int* LDA, int* INFO);

/* The same with a packed triangle, its columns one behind the other; pptrs solves with the factor. */
RUV_API void RUV_CALL dpptrf(const char* UPLO, const int* N, double* AP, int* INFO);
RUV_API void RUV_CALL zpptrf(const char* UPLO, const int* N, void* AP, int* INFO);
RUV_API void RUV_CALL dpptri(const char* UPLO, const int* N, double* AP, int* INFO);
RUV_API void RUV_CALL zpptri(const char* UPLO, const int* N, void* AP, int* INFO);
RUV_API void RUV_CALL dpptrs(const char* UPLO, const int* N, const int* NRHS, const double* AP, double* B,
                             const int* LDB, int* INFO);
RUV_API void RUV_CALL zpptrs(const char* UPLO, const int* N, const int* NRHS, const void* AP, void* B, const int* LDB,
                             int* INFO);

/* Triangles: the inverse, and the solution of op(A) X = B with a packed one. TRANS: 'N', 'T' or 'C', the conjugate
 * transpose. DIAG = 'U': the diagonal is 1 and not read; else 'N'. */
RUV_API void RUV_CALL dtrtri(const char* UPLO, const char* DIAG, const int* N, double* A, const int* LDA, int* INFO);
RUV_API void RUV_CALL ztrtri(const char* UPLO, const char* DIAG, const int* N, void* A, const int* LDA, int* INFO);
RUV_API void RUV_CALL dtptri(const char* UPLO, const char* DIAG, const int* N, double* AP, int* INFO);
RUV_API void RUV_CALL ztptri(const char* UPLO, const char* DIAG, const int* N, void* AP, int* INFO);
RUV_API void RUV_CALL dtptrs(const char* UPLO, const char* TRANS, const char* DIAG, const int* N, const int* NRHS,
                             const double* AP, double* B, const int* LDB, int* INFO);
RUV_API void RUV_CALL ztptrs(const char* UPLO, const char* TRANS, const char* DIAG, const int* N, const int* NRHS,
                             const void* AP, void* B, const int* LDB, int* INFO);

/* A X = B for a band of KL diagonals below the main one and KU above. A(I, J) stands in row KL + KU + 1 + I - J of
 * column J of AB. Its first KL rows are room for the factors, which take the place of A; LDAB: at least
 * 2 KL + KU + 1. */
RUV_API void RUV_CALL dgbsv(const int* N, const int* KL, const int* KU, const int* NRHS, double* AB, const int* LDAB,
                            int* IPIV, double* B, const int* LDB, int* INFO);
RUV_API void RUV_CALL zgbsv(const int* N, const int* KL, const int* KU, const int* NRHS, void* AB, const int* LDAB,
                            int* IPIV, void* B, const int* LDB, int* INFO);

/* Tridiagonal matrices: the factors, in place of the diagonals DL (N - 1 elements), D (N) and DU (N - 1), with DU2
 * (N - 2) and IPIV (N); and the solution of op(A) X = B with them. */
RUV_API void RUV_CALL dgttrf(const int* N, double* DL, double* D, double* DU, double* DU2, int* IPIV, int* INFO);
RUV_API void RUV_CALL dgttrs(const char* TRANS, const int* N, const int* NRHS, const double* DL, const double* D,
                             const double* DU, const double* DU2, const int* IPIV, double* B, const int* LDB,
                             int* INFO);

/* Orthogonal factorizations. gelqf: A = L Q; geqp3: A P = Q R with pivoting. The triangle takes its place in A, and Q
 * is left as min(M, N) reflectors, their vectors in the rest of A and their factors in TAU. Columns J with JPVT(J)
 * other than 0 come first, in their order (so with all of them there is no pivoting); then JPVT(J) tells which column
 * of A stands in place J. LWORK: at least M; for dgeqp3 3 N + 1, for zgeqp3 N + 1. RWORK: 2 N elements. */
RUV_API void RUV_CALL dgelqf(const int* M, const int* N, double* A, const int* LDA, double* TAU, double* WORK,
                             const int* LWORK, int* INFO);
RUV_API void RUV_CALL zgelqf(const int* M, const int* N, void* A, const int* LDA, void* TAU, void* WORK,
                             const int* LWORK, int* INFO);
RUV_API void RUV_CALL dgeqp3(const int* M, const int* N, double* A, const int* LDA, int* JPVT, double* TAU,
                             double* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL zgeqp3(const int* M, const int* N, void* A, const int* LDA, int* JPVT, void* TAU, void* WORK,
                             const int* LWORK, double* RWORK, int* INFO);

/* Q from K reflectors, in their place in A: its first N columns after a QR factorization, K <= N <= M, or its first M
 * rows after an LQ one, K <= M <= N. LWORK: at least N, or M. */
RUV_API void RUV_CALL dorgqr(const int* M, const int* N, const int* K, double* A, const int* LDA, const double* TAU,
                             double* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL zungqr(const int* M, const int* N, const int* K, void* A, const int* LDA, const void* TAU,
                             void* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL dorglq(const int* M, const int* N, const int* K, double* A, const int* LDA, const double* TAU,
                             double* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL zunglq(const int* M, const int* N, const int* K, void* A, const int* LDA, const void* TAU,
                             void* WORK, const int* LWORK, int* INFO);

/* Eigenvalues of symmetric and Hermitian matrices, ascending in W, from the triangle UPLO. JOBZ = 'V' leaves the
 * vectors in the columns of A, 'N' only destroys the triangle. -1 as the length of any work array asks for all of them,
 * each in its first element. INFO > 0: no convergence. */
RUV_API void RUV_CALL dsyevd(const char* JOBZ, const char* UPLO, const int* N, double* A, const int* LDA, double* W,
                             double* WORK, const int* LWORK, int* IWORK, const int* LIWORK, int* INFO);
RUV_API void RUV_CALL zheevd(const char* JOBZ, const char* UPLO, const int* N, void* A, const int* LDA, double* W,
                             void* WORK, const int* LWORK, double* RWORK, const int* LRWORK, int* IWORK,
                             const int* LIWORK, int* INFO);

/* A = U S V^H, the singular values descending in S, and V^H in VT. With k = min(M, N) and l = max(M, N), JOBZ = 'A':
 * all columns of U and all rows of V^H; 'S': the first k; 'N': none; 'O': as 'S', but A takes those of U if M >= N,
 * else those of V^H. Otherwise A is destroyed. IWORK: 8 k elements; RWORK: 5 k for 'N', else the larger of 5 k (k + 1)
 * and k (2 l + 2 k + 1). INFO > 0: no convergence. */
RUV_API void RUV_CALL dgesdd(const char* JOBZ, const int* M, const int* N, double* A, const int* LDA, double* S,
                             double* U, const int* LDU, double* VT, const int* LDVT, double* WORK, const int* LWORK,
                             int* IWORK, int* INFO);
RUV_API void RUV_CALL zgesdd(const char* JOBZ, const int* M, const int* N, void* A, const int* LDA, double* S, void* U,
                             const int* LDU, void* VT, const int* LDVT, void* WORK, const int* LWORK, double* RWORK,
                             int* IWORK, int* INFO);

/* Least squares: the shortest X with the least |A X - B|, for A of any rank. X takes the place of B, so B has room for
 * max(M, N) rows. S: the singular values, descending; those up to RCOND times the first count as 0, and RANK counts the
 * others. RCOND outside 0 .. 1 means the machine precision. A is destroyed. LWORK = -1 gets the length of IWORK, too,
 * in IWORK[0]. INFO > 0: no convergence; -4: A has a NaN. */
RUV_API void RUV_CALL dgelsd(const int* M, const int* N, const int* NRHS, double* A, const int* LDA, double* B,
                             const int* LDB, double* S, const double* RCOND, int* RANK, double* WORK, const int* LWORK,
                             int* IWORK, int* INFO);

/* The generalized singular value decomposition of A, M by N, and B, P by N: U^H A Q = D1 (0 R) and V^H B Q = D2 (0 R).
 * R is upper triangular of order K + L and replaces the last columns of A; rows that A lacks are the last of the L rows
 * of B. ALPHA and BETA are the diagonals, 1 and 0 for the first K; the squares of each pair sum up to 1. JOBU, JOBV and
 * JOBQ: 'U', 'V' and 'Q' form that factor, 'N' does not. Exchanging ALPHA(I) with ALPHA(IWORK(I)), I = K + 1 ..
 * min(M, K + L), sorts them. WORK has max(3 N, M, P) + N elements, RWORK 2 N and IWORK N. INFO = 1: no convergence. */
RUV_API void RUV_CALL dggsvd(const char* JOBU, const char* JOBV, const char* JOBQ, const int* M, const int* N,
                             const int* P, int* K, int* L, double* A, const int* LDA, double* B, const int* LDB,
                             double* ALPHA, double* BETA, double* U, const int* LDU, double* V, const int* LDV,
                             double* Q, const int* LDQ, double* WORK, int* IWORK, int* INFO);
RUV_API void RUV_CALL zggsvd(const char* JOBU, const char* JOBV, const char* JOBQ, const int* M, const int* N,
                             const int* P, int* K, int* L, void* A, const int* LDA, void* B, const int* LDB,
                             double* ALPHA, double* BETA, void* U, const int* LDU, void* V, const int* LDV, void* Q,
                             const int* LDQ, void* WORK, double* RWORK, int* IWORK, int* INFO);

/* The eigenvalues ALPHA / BETA of a pair, which solve A v = lambda B v, u^H A = lambda u^H B; BETA may be 0. JOBVL and
 * JOBVR: 'V' the left and right eigenvectors, too, in the columns of VL and VR, else 'N'. The largest |Re| + |Im| in
 * each is 1. Real data have (ALPHAR + i ALPHAI) / BETA; of a complex pair the first has ALPHAI > 0, and its vector
 * fills two columns, the real and the imaginary part. A and B are destroyed. LWORK: at least 2 N, for real data 8 N.
 * RWORK: 8 N. INFO from 1 to N: so many eigenvalues at the front were not found, and no vectors; N + 2: no vectors. */
RUV_API void RUV_CALL dggev(const char* JOBVL, const char* JOBVR, const int* N, double* A, const int* LDA, double* B,
                            const int* LDB, double* ALPHAR, double* ALPHAI, double* BETA, double* VL, const int* LDVL,
                            double* VR, const int* LDVR, double* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL zggev(const char* JOBVL, const char* JOBVR, const int* N, void* A, const int* LDA, void* B,
                            const int* LDB, void* ALPHA, void* BETA, void* VL, const int* LDVL, void* VR,
                            const int* LDVR, void* WORK, const int* LWORK, double* RWORK, int* INFO);

/* The Schur form of a pair, A = VSL S VSR^T and B = VSL T VSR^T, with S and T in place of A and B. JOBVSL, JOBVSR: 'V'
 * the factors, too, else 'N'. SORT = 'S': the SDIM eigenvalues for which SELCTG does not return 0 come first; of a pair
 * one will do. 'N' reads neither SELCTG nor BWORK, which else has N elements. LWORK: at least 8 N and 6 N + 16. INFO
 * from 1 to N: so many eigenvalues at the front were not found; N + 2: in its new place SELCTG judges an eigenvalue
 * differently; N + 3: two eigenvalues were too close to change places. */
RUV_API void RUV_CALL dgges(const char* JOBVSL, const char* JOBVSR, const char* SORT,
                            int(RUV_CALL* SELCTG)(const double* ALPHAR, const double* ALPHAI, const double* BETA),
                            const int* N, double* A, const int* LDA, double* B, const int* LDB, int* SDIM,
                            double* ALPHAR, double* ALPHAI, double* BETA, double* VSL, const int* LDVSL, double* VSR,
                            const int* LDVSR, double* WORK, const int* LWORK, int* BWORK, int* INFO);

/* Matrix pairs: Q^H A Z = H, upper Hessenberg, and Q^H B Z = T, upper triangular, for an upper triangular B. COMPQ and
 * COMPZ: 'N' no such factor, 'I' the factor, 'V' the factor multiplied onto the matrix given. Outside rows and columns
 * ILO to IHI, here and in the functions below, A is triangular already; 1 and N are always right. */
RUV_API void RUV_CALL dgghrd(const char* COMPQ, const char* COMPZ, const int* N, const int* ILO, const int* IHI,
                             double* A, const int* LDA, double* B, const int* LDB, double* Q, const int* LDQ, double* Z,
                             const int* LDZ, int* INFO);
RUV_API void RUV_CALL zgghrd(const char* COMPQ, const char* COMPZ, const int* N, const int* ILO, const int* IHI,
                             void* A, const int* LDA, void* B, const int* LDB, void* Q, const int* LDQ, void* Z,
                             const int* LDZ, int* INFO);

/* The eigenvalues ALPHA / BETA of a pair (H, T) as the function above leaves it. JOB = 'S' brings it to triangular
 * form, too, 'E' destroys it: H = Q S Z^H, T = Q P Z^H, where P has a real diagonal; a real S keeps blocks of order 2
 * for the complex eigenvalues (ALPHAR + i ALPHAI) / BETA. LWORK: at least N. RWORK: N. INFO > 0: so many eigenvalues at
 * the front were not found. */
RUV_API void RUV_CALL dhgeqz(const char* JOB, const char* COMPQ, const char* COMPZ, const int* N, const int* ILO,
                             const int* IHI, double* H, const int* LDH, double* T, const int* LDT, double* ALPHAR,
                             double* ALPHAI, double* BETA, double* Q, const int* LDQ, double* Z, const int* LDZ,
                             double* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL zhgeqz(const char* JOB, const char* COMPQ, const char* COMPZ, const int* N, const int* ILO,
                             const int* IHI, void* H, const int* LDH, void* T, const int* LDT, void* ALPHA, void* BETA,
                             void* Q, const int* LDQ, void* Z, const int* LDZ, void* WORK, const int* LWORK,
                             double* RWORK, int* INFO);

/* Eigenvectors of the triangular form (S, P): SIDE 'R', 'L' or 'B', both; HOWMNY 'A' all, 'B' all, multiplied onto the
 * Q and Z in VL and VR, 'S' those with SELECT(J) other than 0, side by side. They look like those of ggev. MM:
 * how many columns there are; M: how many are used. WORK: 2 N elements, for real data 6 N; RWORK: 2 N. INFO > 0: the
 * block of order 2 in that row has real eigenvalues. */
RUV_API void RUV_CALL dtgevc(const char* SIDE, const char* HOWMNY, const int* SELECT, const int* N, const double* S,
                             const int* LDS, const double* P, const int* LDP, double* VL, const int* LDVL, double* VR,
                             const int* LDVR, const int* MM, int* M, double* WORK, int* INFO);
RUV_API void RUV_CALL ztgevc(const char* SIDE, const char* HOWMNY, const int* SELECT, const int* N, const void* S,
                             const int* LDS, const void* P, const int* LDP, void* VL, const int* LDVL, void* VR,
                             const int* LDVR, const int* MM, int* M, void* WORK, double* RWORK, int* INFO);

/* Moves the eigenvalue in row IFST of a Schur form (A, B) to row ILST. Q and Z follow where WANTQ and WANTZ are not 0.
 * A pair of rows with complex eigenvalues moves as one; IFST and ILST become its first row, before and after. ILST of a
 * complex form becomes the upper row of the last exchange. LWORK: at least 4 N + 16. INFO = 1: an exchange was refused
 * as too inaccurate, and the form is left as far as it came. */
RUV_API void RUV_CALL dtgexc(const int* WANTQ, const int* WANTZ, const int* N, double* A, const int* LDA, double* B,
                             const int* LDB, double* Q, const int* LDQ, double* Z, const int* LDZ, int* IFST, int* ILST,
                             double* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL ztgexc(const int* WANTQ, const int* WANTZ, const int* N, void* A, const int* LDA, void* B,
                             const int* LDB, void* Q, const int* LDQ, void* Z, const int* LDZ, const int* IFST,
                             int* ILST, int* INFO);

/* Balancing of a general matrix before its eigenvalues are computed, and the way back for its eigenvectors, the M
 * columns of V. JOB: 'N' nothing, 'P' rows and columns change places, 'S' they are scaled by powers of 2, 'B' both.
 * Rows ILO to IHI are left to work on. SCALE: N elements. SIDE: 'R' right vectors, 'L' left ones. INFO = -3: the matrix
 * has a NaN. */
RUV_API void RUV_CALL dgebal(const char* JOB, const int* N, double* A, const int* LDA, int* ILO, int* IHI,
                             double* SCALE, int* INFO);
RUV_API void RUV_CALL zgebal(const char* JOB, const int* N, void* A, const int* LDA, int* ILO, int* IHI, double* SCALE,
                             int* INFO);
RUV_API void RUV_CALL dgebak(const char* JOB, const char* SIDE, const int* N, const int* ILO, const int* IHI,
                             const double* SCALE, const int* M, double* V, const int* LDV, int* INFO);
RUV_API void RUV_CALL zgebak(const char* JOB, const char* SIDE, const int* N, const int* ILO, const int* IHI,
                             const double* SCALE, const int* M, void* V, const int* LDV, int* INFO);

/* gehrd: Q^H A Q = H, upper Hessenberg, for a matrix that is triangular outside rows ILO to IHI. H takes its place in
 * A. orghr: Q from the reflectors that this leaves in the rest of A and in TAU (N - 1 elements), in place of A. LWORK:
 * at least N, and IHI - ILO for Q. */
RUV_API void RUV_CALL dgehrd(const int* N, const int* ILO, const int* IHI, double* A, const int* LDA, double* TAU,
                             double* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL zgehrd(const int* N, const int* ILO, const int* IHI, void* A, const int* LDA, void* TAU,
                             void* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL dorghr(const int* N, const int* ILO, const int* IHI, double* A, const int* LDA, const double* TAU,
                             double* WORK, const int* LWORK, int* INFO);
RUV_API void RUV_CALL zunghr(const int* N, const int* ILO, const int* IHI, void* A, const int* LDA, const void* TAU,
                             void* WORK, const int* LWORK, int* INFO);

/* Eigenvalues of a general matrix, and with JOBVR = 'V' its vectors A v = w v, with JOBVL = 'V' those with u^H A = w
 * u^H, else 'N'. Each has length 1 and a real largest element. Real: WR + i WI; a pair takes two columns, for the real
 * and the imaginary part of the vector of its first member, which has WI > 0. A is destroyed. INFO > 0: eigenvalues up
 * to that one were not found, but for some in front, and there are no vectors. LWORK: at least 3 N, with vectors 4 N,
 * complex 2 N. RWORK: 2 N. */
RUV_API void RUV_CALL dgeev(const char* JOBVL, const char* JOBVR, const int* N, double* A, const int* LDA, double* WR,
                            double* WI, double* VL, const int* LDVL, double* VR, const int* LDVR, double* WORK,
                            const int* LWORK, int* INFO);
RUV_API void RUV_CALL zgeev(const char* JOBVL, const char* JOBVR, const int* N, void* A, const int* LDA, void* W,
                            void* VL, const int* LDVL, void* VR, const int* LDVR, void* WORK, const int* LWORK,
                            double* RWORK, int* INFO);

/* The Schur form of a general matrix, A = Q T Q^H, in place of it, and with JOBVS = 'V' Q in VS, else 'N'. A real T has
 * blocks (a b; c a) with b c < 0 for the pairs WR + i WI. With SORT = 'S' the SDIM eigenvalues for which SELECT does
 * not answer 0 come first; of a pair either member will do. 'N' reads neither SELECT nor BWORK. INFO = N + 1: two
 * blocks were too close to change places; N + 2: after that SELECT gave another answer. Up to N: as above. LWORK: at
 * least 3 N, complex 2 N. BWORK, RWORK: N. */
RUV_API void RUV_CALL dgees(const char* JOBVS, const char* SORT,
                            int(RUV_CALL* SELECT)(const double* WR, const double* WI), const int* N, double* A,
                            const int* LDA, int* SDIM, double* WR, double* WI, double* VS, const int* LDVS,
                            double* WORK, const int* LWORK, int* BWORK, int* INFO);
RUV_API void RUV_CALL zgees(const char* JOBVS, const char* SORT, int(RUV_CALL* SELECT)(const void* W), const int* N,
                            void* A, const int* LDA, int* SDIM, void* W, void* VS, const int* LDVS, void* WORK,
                            const int* LWORK, double* RWORK, int* BWORK, int* INFO);

/* Moves the eigenvalue, or the block of order 2, in row IFST of a Schur form T to row ILST; Q follows with COMPQ = 'V',
 * not with 'N'. Real: IFST and ILST become the first rows of the block, before and after. WORK: N elements. INFO = 1:
 * two blocks were too close to change places, and the form is left as far as it came. */
RUV_API void RUV_CALL dtrexc(const char* COMPQ, const int* N, double* T, const int* LDT, double* Q, const int* LDQ,
                             int* IFST, int* ILST, double* WORK, int* INFO);
RUV_API void RUV_CALL ztrexc(const char* COMPQ, const int* N, void* T, const int* LDT, void* Q, const int* LDQ,
                             const int* IFST, const int* ILST, int* INFO);

/* op(A) X + ISGN X op(B) = SCALE C for matrices A (M by M) and B (N by N) of Schur form, with X in place of C. TRANA
 * and TRANB: 'N' or 'C', for real matrices 'T', too. ISGN is 1 or -1, SCALE at most 1. INFO = 1: A and -ISGN B have
 * common or very close eigenvalues, and others took their place. */
RUV_API void RUV_CALL dtrsyl(const char* TRANA, const char* TRANB, const int* ISGN, const int* M, const int* N,
                             const double* A, const int* LDA, const double* B, const int* LDB, double* C,
                             const int* LDC, double* SCALE, int* INFO);
RUV_API void RUV_CALL ztrsyl(const char* TRANA, const char* TRANB, const int* ISGN, const int* M, const int* N,
                             const void* A, const int* LDA, const void* B, const int* LDB, void* C, const int* LDC,
                             double* SCALE, int* INFO);

/* The length of (X, Y), without overflow on the way. */
RUV_API double RUV_CALL dlapy2(const double* X, const double* Y);

#ifdef __cplusplus
}
#endif

#endif
