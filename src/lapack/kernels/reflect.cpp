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

// A reflector whose first element is stored, too, on n columns of height 3 or, from the right, on n rows.
void dlarfx3(side at, index n, const double* v, double tau, matrix<double> c) {
  if (tau == 0) return;
  const double t[] = {tau * v[0], tau * v[1], tau * v[2]};
  const auto step = [&]<class V>(V& x, V& y, V& z) {
    const V s = madd(V(v[2]), z, madd(V(v[0]), x, V(v[1]) * y));
    x = msub(V(t[0]), s, x), y = msub(V(t[1]), s, y), z = msub(V(t[2]), s, z);
  };
  if (at == side::left) {
    for (index j = 0; j < n; ++j) step(c(0, j), c(1, j), c(2, j));
  } else {
    sweep<double, 1>({0, n}, [&]<class V>(V, index i) {
      V x = load<V>(c.column(0), i), y = load<V>(c.column(1), i), z = load<V>(c.column(2), i);
      step(x, y, z);
      store(c.column(0), i, x), store(c.column(1), i, y), store(c.column(2), i, z);
    });
  }
}

}  // namespace ruv::RUV_LEVEL
