// Products and solves with packed and banded triangles, for every option.
#include "core/blas.h"
#include "support/judge.h"
#include "support/memory.h"

namespace ruv::test {
namespace {

double conjugate(double t) { return t; }
cplx conjugate(cplx t) { return {t.re, -t.im}; }

// A triangle of order n with k diagonals beside the main one, in band storage, or in packed storage if ld is 0. NaN
// stands wherever the routines must not read.
template <class T>
struct stored_triangle {
  uplo half;
  op trans;
  diag unit;
  index n, k, ld;
  guarded<T> array;

  stored_triangle(uplo half, op trans, diag unit, index n, index k, index ld, random_numbers& numbers)
      : half(half), trans(trans), unit(unit), n(n), k(k), ld(ld), array(ld ? ld * n : n * (n + 1) / 2) {
    for (T& t : array) t = nan_of<T>;
    for (index j = 0; j < n; ++j)
      for (index i = 0; i < n; ++i)
        if (stored(i, j) && (i != j || unit == diag::non_unit))
          at(i, j) = i == j ? number<T>(2 + numbers.real(), 1) : number<T>(numbers.real(), numbers.real());
  }
  bool stored(index i, index j) const { return half == uplo::upper ? i <= j && j - i <= k : i >= j && i - j <= k; }
  T& at(index i, index j) const {
    if (ld) return array[j * ld + (half == uplo::upper ? k + i - j : i - j)];
    return array[half == uplo::upper ? j * (j + 1) / 2 + i : j * (2 * n - j - 1) / 2 + i];
  }
  // op(A) x, row by row.
  judge<T> row(index i, const std::vector<T>& x) const {
    judge<T> sum;
    for (index j = 0; j < n; ++j) {
      if (i == j && unit == diag::unit)
        sum.add(x[j]);
      else if (trans == op::none ? stored(i, j) : stored(j, i))
        sum.add(trans == op::none ? at(i, j) : trans == op::trans ? at(j, i) : conjugate(at(j, i)), x[j]);
    }
    return sum;
  }
};

// n random numbers with an increment. NaN stands between them and must still be there afterwards.
template <class T>
struct spread_vector {
  index n, inc;
  guarded<T> array;
  spread_vector(index n, index inc, random_numbers& numbers)
      : n(n), inc(inc), array(n > 0 ? (n - 1) * std::abs(inc) + 1 : 0, inc > 1 ? edge::begin : edge::end) {
    for (T& t : array) t = nan_of<T>;
    for (index i = 0; i < n; ++i) array[place(i)] = numbers.next<T>();
  }
  index place(index i) const { return inc > 0 ? i * inc : (i - n + 1) * inc; }
  std::vector<T> values() const {
    std::vector<T> v;
    for (index i = 0; i < n; ++i) v.push_back(array[place(i)]);
    return v;
  }
  bool gaps_untouched() const {
    index numbers = 0;
    for (const T& t : array) numbers += !std::isnan(std::abs(widen(t)));
    return numbers == n;
  }
};

// run(triangle, x, incx) multiplies or solves. A product is compared with its rows, a solution is put back into them.
template <class T, class Run>
void check(index n, index k, index ld, bool solves, Run run) {
  random_numbers numbers(n + 100 * k);
  for (const uplo half : {uplo::upper, uplo::lower})
    for (const op trans : {op::none, op::trans, op::conj_trans})
      for (const diag unit : {diag::non_unit, diag::unit})
        for (const index incx : {1, 2, -1, -3}) {
          const stored_triangle<T> a(half, trans, unit, n, k, ld, numbers);
          const spread_vector<T> x(n, incx, numbers);
          const std::vector<T> before = x.values();
          run(a, x.array.data(), incx);
          const std::vector<T> after = x.values();
          for (index i = 0; i < n; ++i)
            ASSERT_TRUE(a.row(i, solves ? after : before).accepts(solves ? before[i] : after[i]))
                << "n " << n << " k " << k << " incx " << incx << " row " << i
                << (half == uplo::upper ? " upper" : " lower") << " op " << static_cast<int>(trans)
                << (unit == diag::unit ? " unit" : "");
          ASSERT_TRUE(x.gaps_untouched());
        }
}

template <class T>
struct packed : testing::Test {};
using scalars = testing::Types<double, cplx>;
TYPED_TEST_SUITE(packed, scalars);

TYPED_TEST(packed, products_and_solves) {
  for (const index n : {0, 1, 2, 3, 4, 5, 6, 7, 9, 12, 22, 39}) {
    check<TypeParam>(n, n, 0, false,
                     [](const auto& a, auto* x, index incx) { tpmv(a.half, a.trans, a.unit, a.n, a.array, x, incx); });
    check<TypeParam>(n, n, 0, true,
                     [](const auto& a, auto* x, index incx) { tpsv(a.half, a.trans, a.unit, a.n, a.array, x, incx); });
  }
}

TYPED_TEST(packed, band_solves) {
  for (const index n : {0, 1, 2, 5, 8, 23, 40, 65, 401})
    for (const index k : {0, 1, 2, 7, 17, 45})
      check<TypeParam>(n, k, k + 1 + n % 2, true, [](const auto& a, auto* x, index incx) {
        tbsv(a.half, a.trans, a.unit, a.n, a.k, matrix<const TypeParam>{a.array, a.ld}, x, incx);
      });
}

}  // namespace
}  // namespace ruv::test
