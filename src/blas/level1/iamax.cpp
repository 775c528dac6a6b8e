// The position of the first element of largest, or smallest, magnitude.
#include "blas/magnitudes.h"
#include "core/kernels.h"
#include "core/sums.h"
#include "core/view.h"

namespace ruv::RUV_LEVEL {

enum class extreme { largest, smallest };

// How many magnitudes are compared at once shows in the result only next to a NaN. An element met by itself replaces
// a NaN; one met by a lane does not, but may leave its position there.
struct stages {
  int at_once;    // compared at once; 1: each element by itself
  bool doubled;   // twice as many first, as long as groups of 16 are left
  index least;    // adjacent elements: fewer go by themselves,
  index aligned;  // and from so many on the lanes start at a boundary of their size
};
template <class T>
static constexpr stages plan = per_level<stages>({2, false, 0, 0}, {2, false, 0, 0}, {2, false, 0, 0}, {2, false, 0, 0},
                                                 {2, false, 0, 0}, {4, false, 0, 0}, {4, true, 16, 29});
template <>
constexpr stages plan<cplx> = per_level<stages>({1, false, 0, 0}, {1, false, 0, 0}, {1, false, 0, 0}, {1, false, 0, 0},
                                                {1, false, 0, 0}, {4, false, 0, 0}, {4, false, 0, 351});

template <extreme E>
struct search {
  double best;
  index position;  // counted from 0

  template <class V>
  RUV_INLINE static auto beats(V a, V b) {
    return E == extreme::largest ? a > b : a < b;
  }
  template <class V>
  RUV_INLINE static auto holds(V a, V b) {
    return E == extreme::largest ? a >= b : a <= b;
  }

  template <class X>
  RUV_INLINE void one_by_one(const X& terms, index& i, index end) {
    for (; i < end; ++i)
      if (const double v = terms[i]; !holds(best, v)) best = v, position = i;
  }

  // Lanes of G vectors of W, in steps of `group`.
  template <int W, int G, class X>
  RUV_INLINE void by_lanes(const X& terms, index& i, index end, index group) {
    using V = vec<double, W>;
    using native = typename V::native;
    using integers = decltype(native() < native());
    if (end - i < group) return;
    native extremes[G];
    integers positions[G], at[G];
    for (int g = 0; g < G; ++g) {
      extremes[g] = V(best).v;
      for (int l = 0; l < W; ++l) positions[g][l] = position, at[g][l] = i + g * W + l;
    }
    for (const index stop = end - (end - i) % group; i < stop; i += G * W)
      for (int g = 0; g < G; ++g) {
        const native v = load<V>(terms, i + g * W).v;
        positions[g] = holds(extremes[g], v) ? positions[g] : at[g];
        extremes[g] = beats(v, extremes[g]) ? v : extremes[g];
        at[g] += G * W;
      }
    if (best != best) return;  // a NaN met before the lanes began stays in all of them
    for (int g = 0; g < G; ++g)
      for (int l = 0; l < W; ++l)
        if (beats(extremes[g][l], best)) best = extremes[g][l];
    position = all;
    for (int g = 0; g < G; ++g)
      for (int l = 0; l < W; ++l)
        if (extremes[g][l] == best) position = at_most(positions[g][l], position);
  }
};

template <extreme E, class T, class X>
static index find_in(index n, X x, index ahead) {
  constexpr stages p = plan<T>;
  const magnitudes<X> terms{x};
  search<E> s{terms[0], 0};
  index i = 1;
  s.one_by_one(terms, i, ahead < n - 1 ? ahead + 1 : n);
  static_assert(!p.doubled || 16 % (2 * p.at_once) == 0, "groups of 16 are taken in whole steps");
  if constexpr (p.doubled) s.template by_lanes<p.at_once, 2>(terms, i, n, 16);
  if constexpr (p.at_once > 1) s.template by_lanes<p.at_once, 1>(terms, i, n, p.at_once);
  s.one_by_one(terms, i, n);
  return s.position + 1;
}

template <extreme E, class T>
static index find(index n, const T* x, index incx) {
  if (n < 1 || incx < 1) return 0;
  if (n == 1) return 1;
  if (incx != 1) return find_in<E, T>(n, strided(x, n, incx), 0);
  constexpr stages p = plan<T>;
  const index others = n - 1;
  return find_in<E, T>(n, x,
                       others < p.least     ? all
                       : others < p.aligned ? 0
                                            : terms_before_boundary<p.at_once * 8>(x + 1));
}

index idamax(index n, const double* x, index incx) { return find<extreme::largest>(n, x, incx); }
index izamax(index n, const cplx* x, index incx) { return find<extreme::largest>(n, x, incx); }
index idamin(index n, const double* x, index incx) { return find<extreme::smallest>(n, x, incx); }
index izamin(index n, const cplx* x, index incx) { return find<extreme::smallest>(n, x, incx); }

}  // namespace ruv::RUV_LEVEL
