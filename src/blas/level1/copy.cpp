// y := x, and the exchange of x and y.
#include <cstring>

#include "core/kernels.h"
#include "core/sums.h"
#include "core/well_spaced.h"

namespace ruv::RUV_LEVEL {

// An element as integers, so that no compiler moves it through the x87 unit, which makes a signalling NaN quiet.
template <class T>
struct bits {
  std::uint64_t word[sizeof(T) / sizeof(double)];
};
template <class T>
RUV_INLINE bits<T> read(const T* x) {
  bits<T> r;
  __builtin_memcpy(&r, x, sizeof r);
  return r;
}
template <class T>
RUV_INLINE void write(T* x, bits<T> value) {
  __builtin_memcpy(x, &value, sizeof value);
}

// Where callers of the lower levels have always got the quiet NaN, it is made here. Hardly any data have one, and a
// single comparison finds it in u or v.
template <class V>
RUV_INLINE V quieted(V x) {
  return x != x ? x + x : x;
}
RUV_INLINE void make_quiet(double& u, double& v) {
  if (__builtin_isunordered(u, v)) [[unlikely]] {
    u = quieted(u);
    v = quieted(v);
  }
}
RUV_INLINE void make_quiet(vec<cplx, 1>& u, vec<cplx, 1>& v) {
  if (_mm_movemask_pd(_mm_cmpunord_pd(u.v, v.v)) != 0) [[unlikely]] {
    u = quieted(u.v);
    v = quieted(v.v);
  }
}

template <bool quiet, class T>
static void copy_each(index n, strided<const T> x, strided<T> y) {
  const auto copy = [](index i, auto from, auto to) {
    if constexpr (quiet) {
      T value = from[i];
      make_quiet(value, value);
      to[i] = value;
    } else {
      write(&to[i], read(&from[i]));
    }
  };
  in_turns(n, copy, x, y);
}
template <bool quiet, class T>
static void swap_each(index n, strided<T> x, strided<T> y) {
  const auto exchange = [](index i, auto u, auto v) {
    if constexpr (quiet) {
      auto from_x = load<one_number<T>>(&u[i], 0), from_y = load<one_number<T>>(&v[i], 0);
      make_quiet(from_x, from_y);
      store(&u[i], 0, from_y);
      store(&v[i], 0, from_x);
    } else {
      const bits<T> from_x = read(&u[i]), from_y = read(&v[i]);
      write(&u[i], from_y);
      write(&v[i], from_x);
    }
  };
  in_turns(n, exchange, x, y);
}

static constexpr bool quiet_copy = level_up_to(processor_type::ssse3);
static constexpr bool quiet_swap = level_up_to(processor_type::sse42);

void dcopy(index n, const double* x, index incx, double* y, index incy) {
  if (n <= 0) return;
  if (incx != 1 || incy != 1) return copy_each<quiet_copy, double>(n, {x, n, incx}, {y, n, incy});
  const index moved =
      quiet_copy && (terms_before_boundary<16>(x) != 0 || terms_before_boundary<16>(y) != 0) ? n / 8 * 8 : n;
  std::memmove(y, x, moved * sizeof(double));
  copy_each<quiet_copy, double>(n - moved, {x + moved, 0, 1}, {y + moved, 0, 1});
}
void zcopy(index n, const cplx* x, index incx, cplx* y, index incy) {
  if (n <= 0) return;
  if (incx == 1 && incy == 1)
    return dcopy(2 * n, reinterpret_cast<const double*>(x), 1, reinterpret_cast<double*>(y), 1);
  copy_each<false, cplx>(n, {x, n, incx}, {y, n, incy});
}

static void swap_adjacent(index n, double* x, double* y) {
  index i = 0;
  for (; n - i >= lanes; i += lanes) {
    const auto from_x = load<real_vector>(x, i), from_y = load<real_vector>(y, i);
    store(x, i, from_y);
    store(y, i, from_x);
  }
  swap_each<false, double>(n - i, {x + i, 0, 1}, {y + i, 0, 1});
}
void dswap(index n, double* x, index incx, double* y, index incy) {
  if (incx == 1 && incy == 1) return swap_adjacent(n, x, y);
  swap_each<quiet_swap, double>(n, {x, n, incx}, {y, n, incy});
}
void zswap(index n, cplx* x, index incx, cplx* y, index incy) {
  if (incx != 1 || incy != 1) return swap_each<quiet_swap, cplx>(n, {x, n, incx}, {y, n, incy});
  if (n <= 0) return;
  double *const from = reinterpret_cast<double*>(x), *const to = reinterpret_cast<double*>(y);
  const index first = quiet_swap ? at_most(2 * n, terms_before_boundary<32>(to)) : 0;
  swap_each<quiet_swap, double>(first, {from, 0, 1}, {to, 0, 1});
  swap_adjacent(2 * n - first, from + first, to + first);
}

}  // namespace ruv::RUV_LEVEL
