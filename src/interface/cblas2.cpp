// The CBLAS functions of level 2. A row-major matrix, read by columns, is the transposed matrix. Where the transposed
// problem needs a conjugated vector, one that is only read is copied, and one that is written is conjugated in place
// for the length of the call.
#include <utility>

#include "core/view.h"
#include "core/workspace.h"
#include "interface/entries.h"

namespace ruv {
namespace {

// Room for the conjugated copy of a vector, unless the vector can serve as it stands: where the copy is not wanted, and
// where it would be real or empty. The room is taken before most arguments are checked; the vector is read only when
// they are known to be good.
template <class T>
class conjugated_copy {
  const index n;
  const workspace<T> room;

 public:
  conjugated_copy(bool wanted, int count) : n(is_complex<T> && wanted && count > 0 ? count : 0), room(n) {}
  bool refused(const char* name) const {
    if (n == 0 || room) return false;
    xerbla(name, report::no_workspace, static_cast<int>(std::strlen(name)));
    return true;
  }
  void replace(const T*& x, int& incx) const {
    if (n == 0) return;
    const strided from(x, n, incx);
    for (index i = 0; i < n; ++i) room[i] = conj(from[i]);
    x = room, incx = 1;
  }
};

template <class T>
class conjugated_in_place {
  const index n, inc;
  T* const y;

  void conjugate() const {
    for (index i = 0; i < n; ++i) y[i * inc] = conj(y[i * inc]);
  }

 public:
  conjugated_in_place(bool wanted, int n, T* y, index inc)
      : n(is_complex<T> && wanted ? n : 0), inc(inc < 0 ? -inc : inc), y(y) {
    conjugate();
  }
  ~conjugated_in_place() { conjugate(); }
};

template <class T>
void multiply(const char* name, const entry::gemv<T>& routine, CBLAS_LAYOUT layout, CBLAS_TRANSPOSE trans, int m, int n,
              T alpha, const T* a, int lda, const T* x, int incx, T beta, T* y, int incy) {
  const bool by_rows = layout == CblasRowMajor;
  const bool late = by_rows && is_complex<T>;  // the transposition is looked at last
  if (routine.check(checks(layout), late ? 'N' : letter(trans), m, n, lda, incx, incy).failed(name)) return;
  if (m == 0 || n == 0 || (alpha == T(0) && beta == T(1))) return;
  if (checks(layout).option(2, letter(trans), "NTC").failed(name)) return;

  const bool conjugate = by_rows && trans == CblasConjTrans;
  const conjugated_copy<T> xs(conjugate, m);
  if (xs.refused(name)) return;
  xs.replace(x, incx);
  const conjugated_in_place<T> ys(conjugate, n, y, incy);
  if (conjugate) alpha = conj(alpha), beta = conj(beta);
  if (by_rows) std::swap(m, n), trans = other(trans);
  routine(letter(trans), m, n, alpha, a, lda, x, incx, beta, y, incy);
}

template <class T>
void multiply(const char* name, const entry::symv<T>& routine, CBLAS_LAYOUT layout, CBLAS_UPLO half, int n, T alpha,
              const T* a, int lda, const T* x, int incx, T beta, T* y, int incy) {
  const bool by_rows = layout == CblasRowMajor;
  const conjugated_copy<T> xs(by_rows, n);
  if (xs.refused(name) || routine.check(checks(layout), letter(half), n, lda, incx, incy).failed(name)) return;
  xs.replace(x, incx);
  const conjugated_in_place<T> ys(by_rows, n, y, incy);
  if (by_rows) half = other(half), alpha = conj(alpha), beta = conj(beta);
  routine(letter(half), n, alpha, a, lda, x, incx, beta, y, incy);
}

// A' = alpha y x' + A'. `transposed` is the routine for it: where y was to be conjugated, it is copied.
template <class T>
void update(const char* name, const entry::ger<T>& routine, const entry::ger<T>& transposed, CBLAS_LAYOUT layout, int m,
            int n, T alpha, const T* x, int incx, const T* y, int incy, T* a, int lda) {
  const bool by_rows = layout == CblasRowMajor;
  const conjugated_copy<T> ys(by_rows && &routine != &transposed, n);
  if (ys.refused(name) || routine.check(checks(layout), m, n, incx, incy, lda).failed(name)) return;
  if (!by_rows) return routine(m, n, alpha, x, incx, y, incy, a, lda);
  ys.replace(y, incy);
  transposed(n, m, alpha, y, incy, x, incx, a, lda);
}

template <class T>
void update(const char* name, const entry::syr<T>& routine, CBLAS_LAYOUT layout, CBLAS_UPLO half, int n, double alpha,
            const T* x, int incx, T* a, int lda) {
  const bool by_rows = layout == CblasRowMajor;
  if (checks(layout).layout().option(2, letter(half), "UL").failed(name)) return;
  const conjugated_copy<T> xs(by_rows, n);
  if (xs.refused(name) || routine.check(checks(layout), letter(half), n, incx, lda).failed(name)) return;
  xs.replace(x, incx);
  routine(letter(by_rows ? other(half) : half), n, alpha, x, incx, a, lda);
}

template <class T>
void update(const char* name, const entry::syr2<T>& routine, CBLAS_LAYOUT layout, CBLAS_UPLO half, int n, T alpha,
            const T* x, int incx, const T* y, int incy, T* a, int lda) {
  const bool by_rows = layout == CblasRowMajor;
  if (checks(layout).layout().option(2, letter(half), "UL").failed(name)) return;
  const conjugated_copy<T> xs(by_rows, n), ys(by_rows, n);
  if (xs.refused(name) || ys.refused(name)) return;
  if (routine.check(checks(layout), letter(half), n, incx, incy, lda).failed(name)) return;
  xs.replace(x, incx), ys.replace(y, incy);
  if (by_rows) half = other(half);
  if (by_rows && is_complex<T>) std::swap(x, y), std::swap(incx, incy);  // the conjugates change places
  routine(letter(half), n, alpha, x, incx, y, incy, a, lda);
}

template <class T>
void triangular(const char* name, const entry::trmv<T>& routine, CBLAS_LAYOUT layout, CBLAS_UPLO half,
                CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int n, const T* a, int lda, T* x, int incx) {
  const char diagonal = letter(unit);
  if (routine.check(checks(layout), letter(half), letter(trans), diagonal, n, lda, incx).failed(name)) return;
  const bool by_rows = layout == CblasRowMajor;
  const conjugated_in_place<T> xs(by_rows && trans == CblasConjTrans, n, x, incx);
  if (by_rows) half = other(half), trans = other(trans);
  routine(letter(half), letter(trans), diagonal, n, a, lda, x, incx);
}

}  // namespace
}  // namespace ruv

using namespace ruv;

void cblas_dgemv(CBLAS_LAYOUT layout, CBLAS_TRANSPOSE trans, int m, int n, double alpha, const double* a, int lda,
                 const double* x, int incx, double beta, double* y, int incy) {
  multiply(__func__, entry::dgemv, layout, trans, m, n, alpha, a, lda, x, incx, beta, y, incy);
}
void cblas_zgemv(CBLAS_LAYOUT layout, CBLAS_TRANSPOSE trans, int m, int n, const void* alpha, const void* a, int lda,
                 const void* x, int incx, const void* beta, void* y, int incy) {
  multiply(__func__, entry::zgemv, layout, trans, m, n, *z(alpha), z(a), lda, z(x), incx, *z(beta), z(y), incy);
}
void cblas_dsymv(CBLAS_LAYOUT layout, CBLAS_UPLO half, int n, double alpha, const double* a, int lda, const double* x,
                 int incx, double beta, double* y, int incy) {
  multiply(__func__, entry::dsymv, layout, half, n, alpha, a, lda, x, incx, beta, y, incy);
}
void cblas_zhemv(CBLAS_LAYOUT layout, CBLAS_UPLO half, int n, const void* alpha, const void* a, int lda, const void* x,
                 int incx, const void* beta, void* y, int incy) {
  multiply(__func__, entry::zhemv, layout, half, n, *z(alpha), z(a), lda, z(x), incx, *z(beta), z(y), incy);
}

void cblas_dger(CBLAS_LAYOUT layout, int m, int n, double alpha, const double* x, int incx, const double* y, int incy,
                double* a, int lda) {
  update(__func__, entry::dger, entry::dger, layout, m, n, alpha, x, incx, y, incy, a, lda);
}
void cblas_zgeru(CBLAS_LAYOUT layout, int m, int n, const void* alpha, const void* x, int incx, const void* y, int incy,
                 void* a, int lda) {
  update(__func__, entry::zgeru, entry::zgeru, layout, m, n, *z(alpha), z(x), incx, z(y), incy, z(a), lda);
}
void cblas_zgerc(CBLAS_LAYOUT layout, int m, int n, const void* alpha, const void* x, int incx, const void* y, int incy,
                 void* a, int lda) {
  update(__func__, entry::zgerc, entry::zgeru, layout, m, n, *z(alpha), z(x), incx, z(y), incy, z(a), lda);
}
void cblas_dsyr(CBLAS_LAYOUT layout, CBLAS_UPLO half, int n, double alpha, const double* x, int incx, double* a,
                int lda) {
  update(__func__, entry::dsyr, layout, half, n, alpha, x, incx, a, lda);
}
void cblas_zher(CBLAS_LAYOUT layout, CBLAS_UPLO half, int n, double alpha, const void* x, int incx, void* a, int lda) {
  update(__func__, entry::zher, layout, half, n, alpha, z(x), incx, z(a), lda);
}
void cblas_dsyr2(CBLAS_LAYOUT layout, CBLAS_UPLO half, int n, double alpha, const double* x, int incx, const double* y,
                 int incy, double* a, int lda) {
  update(__func__, entry::dsyr2, layout, half, n, alpha, x, incx, y, incy, a, lda);
}
void cblas_zher2(CBLAS_LAYOUT layout, CBLAS_UPLO half, int n, const void* alpha, const void* x, int incx, const void* y,
                 int incy, void* a, int lda) {
  update(__func__, entry::zher2, layout, half, n, *z(alpha), z(x), incx, z(y), incy, z(a), lda);
}

void cblas_dtrmv(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int n, const double* a,
                 int lda, double* x, int incx) {
  triangular(__func__, entry::dtrmv, layout, half, trans, unit, n, a, lda, x, incx);
}
void cblas_ztrmv(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int n, const void* a,
                 int lda, void* x, int incx) {
  triangular(__func__, entry::ztrmv, layout, half, trans, unit, n, z(a), lda, z(x), incx);
}
void cblas_dtrsv(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int n, const double* a,
                 int lda, double* x, int incx) {
  triangular(__func__, entry::dtrsv, layout, half, trans, unit, n, a, lda, x, incx);
}
void cblas_ztrsv(CBLAS_LAYOUT layout, CBLAS_UPLO half, CBLAS_TRANSPOSE trans, CBLAS_DIAG unit, int n, const void* a,
                 int lda, void* x, int incx) {
  triangular(__func__, entry::ztrsv, layout, half, trans, unit, n, z(a), lda, z(x), incx);
}
