// The Fortran-style entries of BLAS levels 2 and 3: arguments by reference, options as letters. An entry checks its
// arguments, reads the letters and calls the kernel. Each type below is a group of routines with the same arguments;
// its check also serves their CBLAS functions. In the formulas x' is the transpose, and for Hermitian matrices the
// conjugate transpose; alpha' is alpha, or then its conjugate.
#pragma once

#include "core/blas.h"
#include "interface/arguments.h"

namespace ruv::entry {

// y := alpha op(A) x + beta y
template <class T>
struct gemv {
  const char* name;
  void (*kernel)(op, index, index, T, matrix<const T>, const T*, index, T, T*, index);

  static checks check(checks c, char trans, int m, int n, int lda, int incx, int incy) {
    return c.layout()
        .option(2, trans, "NTC")
        .size(3, m)
        .size(4, n)
        .leading(7, lda, m, n)
        .increment(9, incx)
        .increment(12, incy);
  }
  void operator()(const char& trans, const int& m, const int& n, const T& alpha, const T* a, const int& lda, const T* x,
                  const int& incx, const T& beta, T* y, const int& incy) const {
    if (check({}, trans, m, n, lda, incx, incy).failed(name)) return;
    kernel(option<op>(trans), m, n, alpha, {a, lda}, x, incx, beta, y, incy);
  }
};
inline constexpr gemv<double> dgemv{"DGEMV ", ruv::gemv};
inline constexpr gemv<cplx> zgemv{"ZGEMV ", ruv::gemv};

// A := alpha x y' + A
template <class T>
struct ger {
  const char* name;
  void (*kernel)(index, index, T, const T*, index, const T*, index, matrix<T>);

  static checks check(checks c, int m, int n, int incx, int incy, int lda) {
    return c.layout().size(2, m).size(3, n).leading(10, lda, m, n).increment(6, incx).increment(8, incy);
  }
  void operator()(const int& m, const int& n, const T& alpha, const T* x, const int& incx, const T* y, const int& incy,
                  T* a, const int& lda) const {
    if (check({}, m, n, incx, incy, lda).failed(name)) return;
    kernel(m, n, alpha, x, incx, y, incy, {a, lda});
  }
};
inline constexpr ger<double> dger{"DGER  ", ruv::gerc};
inline constexpr ger<cplx> zgerc{"ZGERC ", ruv::gerc};
inline constexpr ger<cplx> zgeru{"ZGERU ", ruv::geru};

// y := alpha A x + beta y, A symmetric or Hermitian
template <class T>
struct symv {
  const char* name;
  void (*kernel)(uplo, index, T, matrix<const T>, const T*, index, T, T*, index);

  static checks check(checks c, char half, int n, int lda, int incx, int incy) {
    return c.layout().option(2, half, "UL").size(3, n).leading(6, lda, n, n).increment(8, incx).increment(11, incy);
  }
  void operator()(const char& half, const int& n, const T& alpha, const T* a, const int& lda, const T* x,
                  const int& incx, const T& beta, T* y, const int& incy) const {
    if (check({}, half, n, lda, incx, incy).failed(name)) return;
    kernel(option<uplo>(half), n, alpha, {a, lda}, x, incx, beta, y, incy);
  }
};
inline constexpr symv<double> dsymv{"DSYMV ", ruv::hemv};
inline constexpr symv<cplx> zhemv{"ZHEMV ", ruv::hemv};

// A := alpha x x' + A
template <class T>
struct syr {
  const char* name;
  void (*kernel)(uplo, index, double, const T*, index, matrix<T>);

  static checks check(checks c, char half, int n, int incx, int lda) {
    return c.layout().option(2, half, "UL").size(3, n).leading(8, lda, n, n).increment(6, incx);
  }
  void operator()(const char& half, const int& n, const double& alpha, const T* x, const int& incx, T* a,
                  const int& lda) const {
    if (check({}, half, n, incx, lda).failed(name)) return;
    kernel(option<uplo>(half), n, alpha, x, incx, {a, lda});
  }
};
inline constexpr syr<double> dsyr{"DSYR  ", ruv::her};
inline constexpr syr<cplx> zher{"ZHER  ", ruv::her};

// A := alpha x y' + alpha' y x' + A
template <class T>
struct syr2 {
  const char* name;
  void (*kernel)(uplo, index, T, const T*, index, const T*, index, matrix<T>);

  static checks check(checks c, char half, int n, int incx, int incy, int lda) {
    return c.layout().option(2, half, "UL").size(3, n).leading(10, lda, n, n).increment(6, incx).increment(8, incy);
  }
  void operator()(const char& half, const int& n, const T& alpha, const T* x, const int& incx, const T* y,
                  const int& incy, T* a, const int& lda) const {
    if (check({}, half, n, incx, incy, lda).failed(name)) return;
    kernel(option<uplo>(half), n, alpha, x, incx, y, incy, {a, lda});
  }
};
inline constexpr syr2<double> dsyr2{"DSYR2 ", ruv::her2};
inline constexpr syr2<cplx> zher2{"ZHER2 ", ruv::her2};

// x := op(A) x, or the solution of op(A) z = x, A triangular
template <class T>
struct trmv {
  const char* name;
  void (*kernel)(uplo, op, diag, index, matrix<const T>, T*, index);

  static checks check(checks c, char half, char trans, char unit, int n, int lda, int incx) {
    return c.layout()
        .option(2, half, "UL")
        .option(3, trans, "NTC")
        .option(4, unit, "NU")
        .size(5, n)
        .leading(7, lda, n, n)
        .increment(9, incx);
  }
  void operator()(const char& half, const char& trans, const char& unit, const int& n, const T* a, const int& lda, T* x,
                  const int& incx) const {
    if (check({}, half, trans, unit, n, lda, incx).failed(name)) return;
    kernel(option<uplo>(half), option<op>(trans), option<diag>(unit), n, {a, lda}, x, incx);
  }
};
inline constexpr trmv<double> dtrmv{"DTRMV ", ruv::trmv}, dtrsv{"DTRSV ", ruv::trsv};
inline constexpr trmv<cplx> ztrmv{"ZTRMV ", ruv::trmv}, ztrsv{"ZTRSV ", ruv::trsv};

// C := alpha op(A) op(B) + beta C
template <class T>
struct gemm {
  const char* name;
  void (*kernel)(op, op, index, index, index, T, matrix<const T>, matrix<const T>, T, matrix<T>);

  static checks check(checks c, char transa, char transb, int m, int n, int k, int lda, int ldb, int ldc) {
    const bool a = lsame(&transa, "N"), b = lsame(&transb, "N");
    return c.option(2, transa, "NTC")
        .option(3, transb, "NTC")
        .size(4, m)
        .size(5, n)
        .size(6, k)
        .layout()
        .leading(9, lda, a ? m : k, a ? k : m)
        .leading(11, ldb, b ? k : n, b ? n : k)
        .leading(14, ldc, m, n);
  }
  void operator()(const char& transa, const char& transb, const int& m, const int& n, const int& k, const T& alpha,
                  const T* a, const int& lda, const T* b, const int& ldb, const T& beta, T* c, const int& ldc) const {
    if (check({}, transa, transb, m, n, k, lda, ldb, ldc).failed(name)) return;
    kernel(option<op>(transa), option<op>(transb), m, n, k, alpha, {a, lda}, {b, ldb}, beta, {c, ldc});
  }
};
inline constexpr gemm<double> dgemm{"DGEMM ", ruv::gemm};
inline constexpr gemm<cplx> zgemm{"ZGEMM ", ruv::gemm};

// C := alpha A B + beta C or alpha B A + beta C, A symmetric or Hermitian
template <class T>
struct symm {
  const char* name;
  void (*kernel)(side, uplo, index, index, T, matrix<const T>, matrix<const T>, T, matrix<T>);

  static checks check(checks c, char at, char half, int m, int n, int lda, int ldb, int ldc) {
    const int order = lsame(&at, "L") ? m : n;
    return c.option(2, at, "LR")
        .option(3, half, "UL")
        .size(4, m)
        .size(5, n)
        .layout()
        .leading(8, lda, order, order)
        .leading(10, ldb, m, n)
        .leading(13, ldc, m, n);
  }
  void operator()(const char& at, const char& half, const int& m, const int& n, const T& alpha, const T* a,
                  const int& lda, const T* b, const int& ldb, const T& beta, T* c, const int& ldc) const {
    if (check({}, at, half, m, n, lda, ldb, ldc).failed(name)) return;
    kernel(option<side>(at), option<uplo>(half), m, n, alpha, {a, lda}, {b, ldb}, beta, {c, ldc});
  }
};
inline constexpr symm<double> dsymm{"DSYMM ", ruv::hemm};
inline constexpr symm<cplx> zsymm{"ZSYMM ", ruv::symm}, zhemm{"ZHEMM ", ruv::hemm};

// C := alpha op(A) op(A)' + beta C
template <class T, class Scalar>
struct syrk {
  const char* name;
  const char* transpositions;
  bool hermitian;
  void (*kernel)(uplo, op, index, index, Scalar, matrix<const T>, Scalar, matrix<T>);

  checks check(checks c, char half, char trans, int n, int k, int lda, int ldc) const {
    const bool a = lsame(&trans, "N");
    return c.option(2, half, "UL")
        .option(3, trans, transpositions)
        .size(4, n)
        .size(5, k)
        .layout()
        .leading(8, lda, a ? n : k, a ? k : n)
        .leading(11, ldc, n, n);
  }
  void operator()(const char& half, const char& trans, const int& n, const int& k, const Scalar& alpha, const T* a,
                  const int& lda, const Scalar& beta, T* c, const int& ldc) const {
    if (check({}, half, trans, n, k, lda, ldc).failed(name)) return;
    kernel(option<uplo>(half), option<op>(trans), n, k, alpha, {a, lda}, beta, {c, ldc});
  }
};
inline constexpr syrk<double, double> dsyrk{"DSYRK ", "NTC", false, ruv::herk};
inline constexpr syrk<cplx, cplx> zsyrk{"ZSYRK ", "NT", false, ruv::syrk};
inline constexpr syrk<cplx, double> zherk{"ZHERK ", "NC", true, ruv::herk};

// C := alpha op(A) op(B)' + alpha' op(B) op(A)' + beta C
template <class T, class Beta>
struct syr2k {
  const char* name;
  const char* transpositions;
  bool hermitian;
  void (*kernel)(uplo, op, index, index, T, matrix<const T>, matrix<const T>, Beta, matrix<T>);

  checks check(checks c, char half, char trans, int n, int k, int lda, int ldb, int ldc) const {
    const bool a = lsame(&trans, "N");
    return c.option(2, half, "UL")
        .option(3, trans, transpositions)
        .size(4, n)
        .size(5, k)
        .layout()
        .leading(8, lda, a ? n : k, a ? k : n)
        .leading(10, ldb, a ? n : k, a ? k : n)
        .leading(13, ldc, n, n);
  }
  void operator()(const char& half, const char& trans, const int& n, const int& k, const T& alpha, const T* a,
                  const int& lda, const T* b, const int& ldb, const Beta& beta, T* c, const int& ldc) const {
    if (check({}, half, trans, n, k, lda, ldb, ldc).failed(name)) return;
    kernel(option<uplo>(half), option<op>(trans), n, k, alpha, {a, lda}, {b, ldb}, beta, {c, ldc});
  }
};
inline constexpr syr2k<double, double> dsyr2k{"DSYR2K", "NTC", false, ruv::her2k};
inline constexpr syr2k<cplx, cplx> zsyr2k{"ZSYR2K", "NT", false, ruv::syr2k};
inline constexpr syr2k<cplx, double> zher2k{"ZHER2K", "NC", true, ruv::her2k};

// B := alpha op(A) B or alpha B op(A), or the solution X of op(A) X = alpha B or X op(A) = alpha B, A triangular
template <class T>
struct trmm {
  const char* name;
  void (*kernel)(side, uplo, op, diag, index, index, T, matrix<const T>, matrix<T>);

  static checks check(checks c, char at, char half, char trans, char unit, int m, int n, int lda, int ldb) {
    const int order = lsame(&at, "L") ? m : n;
    return c.option(2, at, "LR")
        .option(3, half, "UL")
        .option(4, trans, "NTC")
        .option(5, unit, "NU")
        .size(6, m)
        .size(7, n)
        .layout()
        .leading(10, lda, order, order)
        .leading(12, ldb, m, n);
  }
  void operator()(const char& at, const char& half, const char& trans, const char& unit, const int& m, const int& n,
                  const T& alpha, const T* a, const int& lda, T* b, const int& ldb) const {
    if (check({}, at, half, trans, unit, m, n, lda, ldb).failed(name)) return;
    kernel(option<side>(at), option<uplo>(half), option<op>(trans), option<diag>(unit), m, n, alpha, {a, lda},
           {b, ldb});
  }
};
inline constexpr trmm<double> dtrmm{"DTRMM ", ruv::trmm}, dtrsm{"DTRSM ", ruv::trsm};
inline constexpr trmm<cplx> ztrmm{"ZTRMM ", ruv::trmm}, ztrsm{"ZTRSM ", ruv::trsm};

}  // namespace ruv::entry
