#include "core/blas.h"
#include "core/view.h"
#include "support/judge.h"
#include "support/memory.h"

namespace ruv::test {

template <class T>
struct ger_test : testing::Test {};
using scalars = testing::Types<double, cplx>;
TYPED_TEST_SUITE(ger_test, scalars);

TYPED_TEST(ger_test, adds_the_product_of_two_vectors) {
  using T = TypeParam;
  const struct {
    index m, n, incx, incy;
  } cases[] = {{1, 1, 1, 1}, {3, 5, 1, 1}, {18, 9, 1, 1}, {7, 4, -1, 1}, {13, 3, 2, -1}, {9, 6, -3, 2}, {33, 2, 1, -2}};
  const T alpha = number<T>(0.7, -0.4);
  random_numbers numbers;
  for (const auto [m, n, incx, incy] : cases)
    for (const edge e : {edge::end, edge::begin})
      for (const bool conjugated : {true, false}) {
        if (!conjugated && !std::is_same_v<T, cplx>) continue;
        const index ld = m + (e == edge::end ? 2 : 0);
        guarded<T> a(ld * (n - 1) + m, e), x((m - 1) * std::abs(incx) + 1, e), y((n - 1) * std::abs(incy) + 1, e);
        numbers.fill(a), numbers.fill(x), numbers.fill(y);
        std::vector<T> before(a.begin(), a.end());
        const strided<T> xs(x, m, incx), ys(y, n, incy);
        if (conjugated) gerc(m, n, alpha, x, incx, y, incy, {a, ld});
        if constexpr (std::is_same_v<T, cplx>)
          if (!conjugated) geru(m, n, alpha, x, incx, y, incy, {a, ld});
        for (index j = 0; j < n; ++j)
          for (index i = 0; i < m; ++i) {
            judge<T> want(before[i + j * ld]);
            want.add(alpha, xs[i], conjugated ? conj(ys[j]) : ys[j]);
            ASSERT_TRUE(want.accepts(a[i + j * ld])) << m << 'x' << n << ' ' << incx << ' ' << incy;
            before[i + j * ld] = a[i + j * ld];
          }
        ASSERT_TRUE(same_bits(before.data(), a.data(), a.size())) << "between the columns";
      }
}

TYPED_TEST(ger_test, touches_no_column_whose_multiplier_is_zero) {
  using T = TypeParam;
  const T nan = nan_of<T>, negative_zero = number<T>(-0.0, -0.0), x[] = {nan, nan}, y[] = {negative_zero, T(1), T(0)};
  for (const index incx : {1, -1}) {
    T a[] = {T(1), negative_zero, T(1), T(1), T(3), T(4)};
    const std::vector<T> before(a, a + 6);
    gerc(2, 3, negative_zero, x, incx, y, 1, {a, 2});
    EXPECT_TRUE(same_bits(a, before.data(), 6));
    gerc(2, 3, T(1), x, incx, y, 1, {a, 2});
    EXPECT_TRUE(same_bits(a, before.data(), 2));
    EXPECT_TRUE(same_bits(a + 4, before.data() + 4, 2));
    EXPECT_TRUE(std::isnan(std::abs(widen(a[2]))) && std::isnan(std::abs(widen(a[3]))));
  }
}

}  // namespace ruv::test
