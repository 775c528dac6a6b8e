// y := alpha op(A) x + beta y
#include "blas/add_columns.h"
#include "blas/scale.h"
#include "core/kernels.h"
#include "core/sums.h"
#include "core/well_spaced.h"
#include "service/service.h"

namespace ruv::RUV_LEVEL {
namespace {

// The boundary, in bytes, on which vector rows are made to start. Where it is 0 no address has a say in the order of a
// sum, nor has one while a reproducibility mode is in force.
template <class T>
constexpr int boundary = is_complex<T> ? per_level(0, 0, 0, 0, 0, 32, 32) : per_level(0, 16, 16, 16, 16, 32, 32);

// Which factor of a product comes first. It shows in complex products where the level fuses.
enum class factors { a_first, x_first, x_first_after_row_0 };

// y(j) := y(j) + alpha s(j) for all columns j of A, where s(j) is the sum of the products of column j and x. It starts
// as the product of row 0, not as that product added to 0, so `rows` and x begin with row 1.
template <bool Conjugated, class T, class X>
struct column_sums {
  index columns, rows;
  matrix<const T> a;
  T x0;
  X x;  // a pointer if x is contiguous, for complex numbers if x and y are
  T alpha;
  strided<T> y;
  bool tested = boundary<T> != 0 && !reproducible();  // may addresses have a say?

  static constexpr bool contiguous = neighbours<X>;

  RUV_INLINE const T* below(index j) const { return a.column(j) + 1; }

  // Where the level fuses it looks at addresses only from so many rows on: the frozen numbers below.
  RUV_INLINE index ahead_of(const T* row_1, index from) const {
    return !tested || (fused && rows < from) ? 0 : terms_before_boundary<boundary<T>>(row_1);
  }

  RUV_INLINE void add(index j, T s) const { y[j] = madd(alpha, s, y[j]); }

  // K sums side by side.
  template <int K, factors F, class... Groups>
  void sum_columns(index j, index ahead) const {
    const auto product = []<class V>(V a, V x, bool x_first) {
      if (Conjugated && x_first) return mul_conj(x, a);
      a = conj_if<Conjugated>(a);
      // Products that are not fused are the same in either order. Then x is taken apart, once for all columns.
      return x_first || !fused ? mul(x, a) : mul(a, x);
    };
    many<T, K> s;
    for (int k = 0; k < K; ++k) s[k] = product(a(0, j + k), x0, F == factors::x_first);
    const auto step = [&](auto s, index i) {
      using V = std::remove_reference_t<decltype(s[0])>;
      const V xi = load_factor<V>(x, i);
      for (int k = 0; k < K; ++k) s[k] = s[k] + product(load_factor<V>(below(j + k), i), xi, F != factors::a_first);
      return s;
    };
    s = lane_sum<Groups...>(s, rows, step, ahead);
    for (int k = 0; k < K; ++k) add(j + k, s[k]);
  }

  // Inlined, so many would not fit the registers.
  template <factors F, class... Groups>
  [[gnu::noinline]] void sum_eight(index j, index ahead) const {
    sum_columns<8, F, Groups...>(j, ahead);
  }

  // The whole groups among the columns j .. end-1; returns the first column left. Row 1 of every group's last column
  // has the same distance to a boundary, so that one number holds for all and a sweep may take several groups.
  template <int Group, factors F, class... Groups>
  RUV_INLINE index sum_groups(index j, index end, index from = 0) const {
    static_assert(boundary<T> == 0 || Group * sizeof(T) % boundary<T> == 0);
    const index ahead = ahead_of(below(Group - 1), from);
    for (; contiguous && end - j >= 8; j += 8) sum_eight<F, Groups...>(j, ahead);
    for (; end - j >= Group; j += Group) sum_columns<Group, F, Groups...>(j, ahead);
    return j;
  }

  RUV_INLINE void real() const {
    // The upper levels go by each increment alone, the others by both.
    const bool by_each = level_from(processor_type::sse42), both = contiguous && y.inc == 1;
    const bool x_decides = by_each ? contiguous : both, in_pairs = by_each ? y.inc == 1 : both;
    index j = sum_groups<4, factors::a_first, grouped<lanes, 0>>(0, columns, 589);
    if (in_pairs && columns - j >= 2) {
      const index ahead = ahead_of(x_decides ? &x[0] : below(j + 1), 29);
      add(j, dot_two_sums<lanes>(a(0, j) * x0, rows, x, below(j), ahead));
      add(j + 1, dot_one_sum<lanes>(a(0, j + 1) * x0, rows, x, below(j + 1), ahead));
      j += 2;
    }
    for (; j < columns; ++j) {
      const index ahead = ahead_of(x_decides ? &x[0] : below(j), 29);
      if (level_is(processor_type::sse42) && contiguous && tested)
        sum_columns<1, factors::a_first, grouped<lanes, 0, 1, 2, 0>>(j, ahead);
      else
        sum_columns<1, factors::a_first, grouped<lanes, 0, 1, 2, 3>>(j, ahead);
    }
  }

  // One complex number in a vector: the rows come strictly in turn, but for the last of an odd number of columns.
  RUV_INLINE void complex_in_turn() const {
    const index in_turn = Conjugated ? columns : columns / 2 * 2;
    index j = sum_groups<4, factors::a_first, grouped<1, 0>>(0, in_turn);
    for (; j < in_turn; ++j) sum_columns<1, factors::a_first, grouped<1, 0>>(j, 0);
    if (j < columns) sum_columns<1, factors::a_first, grouped<1, 0, 1, 2, 1>>(j, 0);
  }

  // Two complex numbers in a vector: columns in fours, in twos, and the last of an odd number.
  RUV_INLINE void complex_in_lanes() const {
    constexpr factors order = Conjugated || contiguous ? factors::x_first_after_row_0 : factors::a_first;
    index j = 0;
    if constexpr (contiguous && !Conjugated) {
      j = sum_groups<4, factors::a_first, grouped<2, 0>>(0, columns, 243);
      if (columns - j >= 2) {
        sum_columns<2, order, grouped<2, 0, 0>>(j, ahead_of(&x[0], 239));
        j += 2;
      }
    } else {
      j = sum_groups<2, order, grouped<2, 0, 0>>(0, columns, Conjugated ? 295 : 263);
    }
    if (j < columns) last_complex<Conjugated && contiguous ? factors::x_first : order>(j);
  }
  // A reproducibility mode, in which no address is tested, groups the terms in other ways.
  template <factors F>
  RUV_INLINE void last_complex(index j) const {
    using eights = grouped<2, 0, 0, 0, 0>;
    using twos = grouped<2, 0>;
    if (tested) {
      const index ahead = ahead_of(contiguous ? &x[0] : below(j), 15);
      sum_columns<1, F, eights, twos>(j, rows - ahead < 8 ? all : ahead);  // no twos without eights
    } else if constexpr (contiguous && (fused || Conjugated)) {
      sum_columns<1, F, grouped<2, 0, 1>>(j, 0);
    } else if constexpr (fused) {
      sum_columns<1, F, eights, twos>(j, 0);
    } else {
      sum_columns<1, F, eights>(j, 0);
    }
  }

  void add_all() const {
    if constexpr (!is_complex<T>)
      real();
    else if constexpr (per_vector<T> == 1)
      complex_in_turn();
    else
      complex_in_lanes();
  }
};

// Elements of y that lie apart would be read and written again for each few columns, and may collide in the cache. The
// rows do not depend on each other: some at a time are brought together.
template <class T>
[[gnu::noinline]] void add_to_apart(index m, index n, T alpha, matrix<const T> a, strided<const T> x, strided<T> y) {
  constexpr index at_once = 4096 / sizeof(T);
  alignas(32) T gathered[at_once];
  for (const range rows : blocks(m, at_once)) {
    for (index i = 0; i < rows.count; ++i) gathered[i] = y[rows.first + i];
    add_columns(rows.count, n, alpha, a.block(rows.first, 0), x, gathered, false, all);
    for (index i = 0; i < rows.count; ++i) y[rows.first + i] = gathered[i];
  }
}

template <bool Conjugated, class T>
void add_column_sums(index m, index n, T alpha, matrix<const T> a, strided<const T> x, strided<T> y) {
  const bool contiguous = x.inc == 1 && (!is_complex<T> || y.inc == 1);
  // Only time is won by a copy of x: sums keep the order that they have for elements that lie apart.
  const workspace<T> copy(n > 4 && collide(m, x.inc * static_cast<index>(sizeof(T))) ? m : 0, keep::if_small);
  if (copy) {
    for (index i = 0; i < m; ++i) copy[i] = x[i];
    x = strided<const T>(copy, m, 1);
  }
  const strided<const T> rest(x.lowest({1, m - 1}), m - 1, x.inc);
  if (contiguous)
    column_sums<Conjugated, T, const T*>{n, m - 1, a, x[0], rest.first, alpha, y}.add_all();
  else
    column_sums<Conjugated, T, strided<const T>>{n, m - 1, a, x[0], rest, alpha, y}.add_all();
}

template <class T>
RUV_INLINE void multiply(op trans, index m, index n, T alpha, matrix<const T> a, const T* x, index incx, T beta, T* y,
                         index incy) {
  if (m <= 0 || n <= 0) return;
  const bool plain = trans == op::none;
  const index terms = plain ? n : m, results = plain ? m : n;
  const strided<const T> from(x, terms, incx);
  const strided<T> to(y, results, incy);
  scale_vector(to, results, beta);
  if (alpha == T(0)) return;
  if (plain && incy == 1)
    add_columns(m, n, alpha, a, from, y, incx == 1, terms_to_align<boundary<T>>(y));
  else if (plain)
    add_to_apart(m, n, alpha, a, from, to);
  else if (is_complex<T> && trans == op::conj_trans)
    add_column_sums<is_complex<T>>(m, n, alpha, a, from, to);
  else
    add_column_sums<false>(m, n, alpha, a, from, to);
}

}  // namespace

void dgemv(op trans, index m, index n, double alpha, matrix<const double> a, const double* x, index incx, double beta,
           double* y, index incy) {
  multiply(trans, m, n, alpha, a, x, incx, beta, y, incy);
}

void zgemv(op trans, index m, index n, cplx alpha, matrix<const cplx> a, const cplx* x, index incx, cplx beta, cplx* y,
           index incy) {
  multiply(trans, m, n, alpha, a, x, incx, beta, y, incy);
}

}  // namespace ruv::RUV_LEVEL
