// A := A + alpha x y^T, or y^H: each column of A gets a multiple of x
#include "blas/column_update.h"

namespace ruv::RUV_LEVEL {
namespace {

// column := column + t x with product and sum in extended precision, rounded once.
template <class X>
void add_extended(index m, double t, X x, double* column) {
  for (index i = 0; i < m; ++i) column[i] = static_cast<double>(static_cast<long double>(x[i]) * t + column[i]);
}

// Real columns that wait until they are four, and then share what they take of x.
struct waiting_columns {
  const index m;
  const double* const x;
  double *column[4] = {}, t[4] = {};
  int count = 0;

  void add(double factor, double* to) {
    column[count] = to, t[count] = factor;
    if (++count < 4) return;
    count = 0;
    sweep<double, 1>({0, m}, [c = *this]<class V>(V, index i) {  // a copy, for the elements may be anything's
      const V x = load<V>(c.x, i);
      unrolled<4>([&](auto k) { store(c.column[k], i, madd(x, V(c.t[k]), load<V>(c.column[k], i))); });
    });
  }
  void finish() const {
    for (int k = 0; k < count; ++k) add_multiple({0, m}, t[k], x, column[k], column[k]);
  }
};

// Columns whose element of y is 0 are not touched, whatever x holds; nor are real ones if the factor underflows.
template <bool Conjugated, class T>
void update(index m, index n, T alpha, const T* array, index incx, const T* y, index incy, matrix<T> a) {
  constexpr bool extended = !is_complex<T> && level_up_to(tier::sse3);
  if (m <= 0 || n <= 0 || alpha == T(0)) return;
  const strided multipliers(y, n, incy);
  const auto each_column = [&](auto add) {
    for (index j = 0; j < n; ++j) {
      const T w = multipliers[j];
      if (w == T(0)) continue;
      const T t = Conjugated ? mul(alpha, conj(w)) : mul(w, alpha);
      if (is_complex<T> || !(t == T(0))) add(t, j);
    }
  };
  if constexpr (!is_complex<T> && !extended)
    if (incx == 1 && m * n <= 1 << 20) {  // a larger matrix comes from memory, a column while another is worked on
      waiting_columns waiting{m, array};
      each_column([&](T t, index j) { waiting.add(t, a.column(j)); });
      return waiting.finish();
    }
  with_vector(array, m, incx, [&](auto x) {
    each_column([&](T t, index j) {
      if constexpr (extended)
        add_extended(m, t, x, a.column(j));
      else
        add_multiple({0, m}, t, x, a.column(j), a.column(j + 1));
    });
  });
}

}  // namespace

void dger(index m, index n, double alpha, const double* x, index incx, const double* y, index incy, matrix<double> a) {
  update<false>(m, n, alpha, x, incx, y, incy, a);
}

void zgerc(index m, index n, cplx alpha, const cplx* x, index incx, const cplx* y, index incy, matrix<cplx> a) {
  update<true>(m, n, alpha, x, incx, y, incy, a);
}

void zgeru(index m, index n, cplx alpha, const cplx* x, index incx, const cplx* y, index incy, matrix<cplx> a) {
  update<false>(m, n, alpha, x, incx, y, incy, a);
}

}  // namespace ruv::RUV_LEVEL
