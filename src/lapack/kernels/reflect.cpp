// Reflectors of order 3 and 2, H = 1 - tau w w^H, applied to a few long columns or rows: the inner loops of the QR
// iterations on Hessenberg matrices, and of the exchange of their diagonal blocks.
#include "core/kernels.h"
#include "core/sweep.h"

namespace ruv::RUV_LEVEL {
namespace {

// (x y ..) := (x y ..) H with w = (1, w[1], ..) for n rows. Where the level fuses, whole vectors of real numbers take
// the first column in one more fused step, with a sum formed from the other end.
template <int K, class T>
RUV_INLINE void reflect(index n, T* const (&column)[K], T tau, const T (&w)[K]) {
  sweep<T, 1>({0, n}, [&]<class V>(V, index i) {
    V c[K];
    unrolled<K>([&](auto k) { c[k] = load<V>(column[k], i); });
    V sum = c[0];
    unrolled<K - 1>([&](auto k) { sum = madd(V(w[k + 1]), c[k + 1], sum); });
    const V s = mul(V(tau), sum);
    if constexpr (fused && !is_complex<T> && lanes_of < V >> 1) {
      V other = c[0];
      unrolled<K - 1>([&](auto k) { other = madd(V(w[K - 1 - k]), c[K - 1 - k], other); });
      store(column[0], i, msub(V(tau), other, c[0]));
    } else {
      store(column[0], i, c[0] - s);
    }
    unrolled<K - 1>([&](auto k) { store(column[k + 1], i, msub(V(conj(w[k + 1])), s, c[k + 1])); });
  });
}

// Reflectors k = 0, 1, .. from the left, each on rows k, k + 1 and k + 2 of K vectors of columns. h holds tau, p and q
// of each. The rows that two reflectors share stay in registers.
template <class V, int K>
RUV_INLINE void reflect_in_turn(index count, const double* h, matrix<double> a) {
  constexpr index W = lanes_of<V>;
  const auto row = [a](index i) { return strided<double>(&a(i, 0), K * W, a.ld); };
  V x[K], y[K];
  unrolled<K>([&](auto v) { x[v] = load<V>(row(0), v * W), y[v] = load<V>(row(1), v * W); });
  for (index k = 0; k < count; ++k) {
    const V tau(h[3 * k]), p(h[3 * k + 1]), q(h[3 * k + 2]);
    unrolled<K>([&](auto v) {
      const V z = load<V>(row(k + 2), v * W), s = tau * madd(q, z, madd(p, y[v], x[v]));
      store(row(k), v * W, x[v] - s);
      x[v] = msub(p, s, y[v]), y[v] = msub(q, s, z);
    });
  }
  unrolled<K>([&](auto v) { store(row(count), v * W, x[v]), store(row(count + 1), v * W, y[v]); });
}

}  // namespace

void drefl3(index n, double* x, double* y, double* z, double tau, double p, double q) {
  reflect<3, double>(n, {x, y, z}, tau, {1, p, q});
}
void zrefl3(index n, cplx* x, cplx* y, cplx* z, cplx tau, cplx p, cplx q) {
  reflect<3, cplx>(n, {x, y, z}, tau, {cplx(1), p, q});
}
void drefl2(index n, double* x, double* y, double tau, double p) { reflect<2, double>(n, {x, y}, tau, {1, p}); }
void zrefl2(index n, cplx* x, cplx* y, cplx tau, cplx p) { reflect<2, cplx>(n, {x, y}, tau, {cplx(1), p}); }

void drefl3_rows(index count, index n, const double* h, matrix<double> a) {
  index j = 0;
  for (; j + 8 <= n; j += 8) reflect_in_turn<real_vector, 8 / lanes>(count, h, a.block(0, j));
  for (; j < n; ++j) reflect_in_turn<double, 1>(count, h, a.block(0, j));
}

namespace {

// The sum of K products, the first one first. A level that fuses splits some of the longer sums, in one way for columns
// or rows that fill a vector together and in another for the last ones.
template <bool Single, int K, class V>
RUV_INLINE V product(const double* v, const V (&c)[K]) {
  const auto p = [&](int i) { return V(v[i - 1]) * c[i - 1]; };
  const auto f = [&](int i, V s) { return madd(V(v[i - 1]), c[i - 1], s); };
  if constexpr (fused && K == 4 && Single) return f(2, p(3)) + f(1, p(4));
  if constexpr (fused && K == 6 && Single) return f(2, f(3, p(5))) + f(1, f(4, p(6)));
  if constexpr (fused && K == 7)
    return Single ? (f(7, p(5)) + f(6, p(4))) + f(3, f(1, p(2))) : (f(4, p(6)) + f(5, p(7))) + f(1, f(2, p(3)));
  if constexpr (fused && K == 8)
    return Single ? (f(8, p(6)) + f(7, p(5))) + (f(4, p(1)) + f(3, p(2)))
                  : (f(5, p(7)) + f(6, p(8))) + (f(1, p(3)) + f(2, p(4)));
  if constexpr (fused && K == 9)
    return Single ? f(2, f(5, p(3)) + f(4, p(1))) + (f(9, p(7)) + f(8, p(6)))
                  : f(2, f(1, p(4)) + f(3, p(5))) + (f(6, p(8)) + f(7, p(9)));
  if constexpr (fused && K == 10)
    return (Single ? (f(10, p(8)) + f(9, p(7))) + (f(6, p(4)) + f(5, p(3)))
                   : (f(7, p(9)) + f(8, p(10))) + (f(3, p(5)) + f(4, p(6)))) +
           f(1, p(2));
  V sum = fused ? f(1, p(2)) : p(1) + p(2);
  for (int i = 3; i <= K; ++i) sum = f(i, sum);
  return sum;
}

template <int K, bool Single, class V>
RUV_INLINE void reflect_all(const double* v, const double* t, V (&c)[K]) {
  const V s = product<Single>(v, c);
  for (int i = 0; i < K; ++i) c[i] = msub(V(t[i]), s, c[i]);
}

template <int K>
void reflect_stored(side at, index n, const double* v, double tau, matrix<double> c) {
  double t[K];
  for (int i = 0; i < K; ++i) t[i] = tau * v[i];
  if (at == side::left) {
    for (index j = 0; j < n; ++j) {
      double column[K];
      for (int i = 0; i < K; ++i) column[i] = c(i, j);
      j < n / lanes* lanes ? reflect_all<K, false>(v, t, column) : reflect_all<K, true>(v, t, column);
      for (int i = 0; i < K; ++i) c(i, j) = column[i];
    }
  } else {
    sweep<double, 1>({0, n}, [&]<class V>(V, index i) {
      V row[K];
      for (int k = 0; k < K; ++k) row[k] = load<V>(c.column(k), i);
      reflect_all<K, lanes_of<V> == 1>(v, t, row);
      for (int k = 0; k < K; ++k) store(c.column(k), i, row[k]);
    });
  }
}

}  // namespace

// A reflector whose first element is stored, too, on n columns or, from the right, on n rows.
void dlarfx(side at, int order, index n, const double* v, double tau, matrix<double> c) {
  if (tau == 0) return;
  if (order == 1) {
    const double factor = msub(v[0] * tau, v[0], 1);
    for (index i = 0; i < n; ++i) (at == side::left ? c(0, i) : c(i, 0)) *= factor;
    return;
  }
  unrolled<9>([&](auto k) {
    if (order == k + 2) reflect_stored<k + 2>(at, n, v, tau, c);
  });
}

}  // namespace ruv::RUV_LEVEL
