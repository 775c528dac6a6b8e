// The CBLAS functions of level 3. A row-major matrix, read by columns, is the transposed matrix: a row-major call
// becomes the column-major call of the transposed problem, on the same arrays.
#include <utility>

#include "core/scalar.h"
#include "interface/entries.h"

namespace ruv {
namespace {

// C' = op(B)' op(A)'
template <class T>
void multiply(const char* name, const entry::gemm<T>& routine, CBLAS_LAYOUT layout, CBLAS_TRANSPOSE transa,
              CBLAS_TRANSPOSE transb, int m, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb, T beta,
              T* c, int ldc) {
  if (routine.check(checks(layout), letter(transa), letter(transb), m, n, k, lda, ldb, ldc).failed(name)) return;
  if (layout == CblasRowMajor) std::swap(transa, transb), std::swap(m, n), std::swap(a, b), std::swap(lda, ldb);
  routine(letter(transa), letter(transb), m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

// C' = B' A', and A' has its other triangle stored.
template <class T>
void multiply(const char* name, const entry::symm<T>& routine, CBLAS_LAYOUT layout, CBLAS_SIDE at, CBLAS_UPLO half,
              int m, int n, T alpha, const T* a, int lda, const T* b, int ldb, T beta, T* c, int ldc) {
  if (routine.check(checks(layout), letter(at), letter(half), m, n, lda, ldb, ldc).failed(name)) return;
  if (layout == CblasRowMajor) std::swap(m, n), at = other(at), half = other(half);
  routine(letter(at), letter(half), m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}

// Rank k: A is read transposed, and so is C.
template <class T, class Scalar>
void update(const char* name, const entry::syrk<T, Scalar>& routine, CBLAS_LAYOUT layout, CBLAS_UPLO half,
            CBLAS_TRANSPOSE trans, int n, int k, Scalar alpha, const T* a, int lda, Scalar beta, T* c, int ldc) {
  if (routine.check(checks(layout), letter(half), letter(trans), n, k, lda, ldc).failed(name)) return;
  if (layout == CblasRowMajor) half = other(half), trans = other(trans, routine.hermitian);
  routine(letter(half), letter(trans), n, k, alpha, a, lda, beta, c, ldc);
}

// Rank 2k
template <class T, class Beta>
void update(const char* name, const entry::syr2k<T, Beta>& routine, CBLAS_LAYOUT layout, CBLAS_UPLO half,
            CBLAS_TRANSPOSE trans, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb, Beta beta, T* c,
            int ldc) {
  if (routine.check(checks(layout), letter(half), letter(trans), n, k, lda, ldb, ldc).failed(name)) return;
  if (layout == CblasRowMajor) {
    half = other(half), trans = other(trans, routine.hermitian);
    if (routine.hermitian) alpha = conj(alpha);
  }
  routine(letter(half), letter(trans), n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

// B' = B' op(A)': A is read transposed, so op stays.
template <class T>
void triangular(const char* name, const entry::trmm<T>& routine, CBLAS_LAYOUT layout, CBLAS_SIDE at, CBLAS_UPLO half,
                CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int m, int n, T alpha, const T* a, int lda, T* b, int ldb) {
  const char op = letter(trans), diagonal = letter(unit);
  if (routine.check(checks(layout), letter(at), letter(half), op, diagonal, m, n, lda, ldb).failed(name)) return;
  if (layout == CblasRowMajor) std::swap(m, n), at = other(at), half = other(half);
  routine(letter(at), letter(half), op, diagonal, m, n, alpha, a, lda, b, ldb);
}

}  // namespace
}  // namespace ruv

using namespace ruv;

void cblas_dgemm(CBLAS_LAYOUT layout, CBLAS_TRANSPOSE transa, CBLAS_TRANSPOSE transb, int m, int n, int k, double alpha,
                 const double* a, int lda, const double* b, int ldb, double beta, double* c, int ldc) {
  multiply(__func__, entry::dgemm, layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}
void cblas_zgemm(CBLAS_LAYOUT layout, CBLAS_TRANSPOSE transa, CBLAS_TRANSPOSE transb, int m, int n, int k,
                 const void* alpha, const void* a, int lda, const void* b, int ldb, const void* beta, void* c,
                 int ldc) {
  multiply(__func__, entry::zgemm, layout, transa, transb, m, n, k, *z(alpha), z(a), lda, z(b), ldb, *z(beta), z(c),
           ldc);
}

void cblas_dsymm(CBLAS_LAYOUT layout, CBLAS_SIDE at, CBLAS_UPLO half, int m, int n, double alpha, const double* a,
                 int lda, const double* b, int ldb, double beta, double* c, int ldc) {
  multiply(__func__, entry::dsymm, layout, at, half, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
}
void cblas_zsymm(CBLAS_LAYOUT layout, CBLAS_SIDE at, CBLAS_UPLO half, int m, int n, const void* alpha, const void* a,
                 int lda, const void* b, int ldb, const void* beta, void* c, int ldc) {
  multiply(__func__, entry::zsymm, layout, at, half, m, n, *z(alpha), z(a), lda, z(b), ldb, *z(beta), z(c), ldc);
}
void cblas_zhemm(CBLAS_LAYOUT layout, CBLAS_SIDE at, CBLAS_UPLO half, int m, int n, const void* alpha, const void* a,
                 int lda, const void* b, int ldb, const void* beta, void* c, int ldc) {
  multiply(__func__, entry::zhemm, layout, at, half, m, n, *z(alpha), z(a), lda, z(b), ldb, *z(beta), z(c), ldc);
}

void cblas_dsyrk(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, int n, int k, double alpha,
                 const double* a, int lda, double beta, double* c, int ldc) {
  update(__func__, entry::dsyrk, layout, half, trans, n, k, alpha, a, lda, beta, c, ldc);
}
void cblas_zsyrk(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, int n, int k, const void* alpha,
                 const void* a, int lda, const void* beta, void* c, int ldc) {
  update(__func__, entry::zsyrk, layout, half, trans, n, k, *z(alpha), z(a), lda, *z(beta), z(c), ldc);
}
void cblas_zherk(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, int n, int k, double alpha, const void* a,
                 int lda, double beta, void* c, int ldc) {
  update(__func__, entry::zherk, layout, half, trans, n, k, alpha, z(a), lda, beta, z(c), ldc);
}

void cblas_dsyr2k(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, int n, int k, double alpha,
                  const double* a, int lda, const double* b, int ldb, double beta, double* c, int ldc) {
  update(__func__, entry::dsyr2k, layout, half, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}
void cblas_zsyr2k(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, int n, int k, const void* alpha,
                  const void* a, int lda, const void* b, int ldb, const void* beta, void* c, int ldc) {
  update(__func__, entry::zsyr2k, layout, half, trans, n, k, *z(alpha), z(a), lda, z(b), ldb, *z(beta), z(c), ldc);
}
void cblas_zher2k(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, int n, int k, const void* alpha,
                  const void* a, int lda, const void* b, int ldb, double beta, void* c, int ldc) {
  update(__func__, entry::zher2k, layout, half, trans, n, k, *z(alpha), z(a), lda, z(b), ldb, beta, z(c), ldc);
}

void cblas_dtrmm(CBLAS_LAYOUT layout, CBLAS_SIDE at, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int m,
                 int n, double alpha, const double* a, int lda, double* b, int ldb) {
  triangular(__func__, entry::dtrmm, layout, at, half, trans, unit, m, n, alpha, a, lda, b, ldb);
}
void cblas_ztrmm(CBLAS_LAYOUT layout, CBLAS_SIDE at, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int m,
                 int n, const void* alpha, const void* a, int lda, void* b, int ldb) {
  triangular(__func__, entry::ztrmm, layout, at, half, trans, unit, m, n, *z(alpha), z(a), lda, z(b), ldb);
}
void cblas_dtrsm(CBLAS_LAYOUT layout, CBLAS_SIDE at, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int m,
                 int n, double alpha, const double* a, int lda, double* b, int ldb) {
  triangular(__func__, entry::dtrsm, layout, at, half, trans, unit, m, n, alpha, a, lda, b, ldb);
}
void cblas_ztrsm(CBLAS_LAYOUT layout, CBLAS_SIDE at, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int m,
                 int n, const void* alpha, const void* a, int lda, void* b, int ldb) {
  triangular(__func__, entry::ztrsm, layout, at, half, trans, unit, m, n, *z(alpha), z(a), lda, z(b), ldb);
}
