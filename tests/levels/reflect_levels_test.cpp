// Small reflectors applied to long columns: what they give, and which levels agree to the last bit.
#include "support/levels.h"
#include "support/plain.h"
#include "support/print.h"

namespace ruv::test {

template <class T>
struct reflect : testing::Test {};
using scalar_types = testing::Types<double, cplx>;
TYPED_TEST_SUITE(reflect, scalar_types);

template <class T>
std::vector<T> applied(const kernels& k, int order, index n, std::vector<T> m, const std::vector<T>& h) {
  T *x = m.data(), *y = x + n, *z = y + n;
  if constexpr (std::is_same_v<T, double>)
    order == 3 ? k.drefl3(n, x, y, z, h[0], h[1], h[2]) : k.drefl2(n, x, y, h[0], h[1]);
  else
    order == 3 ? k.zrefl3(n, x, y, z, h[0], h[1], h[2]) : k.zrefl2(n, x, y, h[0], h[1]);
  return m;
}

TYPED_TEST(reflect, from_the_right) {
  using T = TypeParam;
  random_numbers numbers;
  const auto all = levels();
  for (const int order : {2, 3})
    for (const index n : {0, 1, 4, 7, 30}) {
      std::vector<T> m(3 * n), h(3);
      numbers.fill(m), numbers.fill(h);
      for (const kernels& k : all) {
        const auto got = applied(k, order, n, m, h);
        for (index i = 0; i < n; ++i) {
          auto row = widen(m[i]);
          for (int j = 1; j < order; ++j) row += times(widen(h[j]), widen(m[i + j * n]));
          for (int j = 0; j < 3; ++j) {
            auto want = widen(m[i + j * n]);
            if (j < order) want -= times(times(widen(h[0]), row), j ? widen(conjugate(h[j])) : widen(T(1)));
            EXPECT_LT(std::abs(widen(got[i + j * n]) - want), 1e-14) << k.level << ", order " << order;
          }
        }
        if (n == 30) {
          EXPECT_EQ(got == applied(all[sse2], order, n, m, h), &k != &all[0] + avx2) << k.level;
        }
      }
    }
}

// Equal columns, or rows, come out equal, but that some orders are summed in another way where a vector is not filled.
TEST(reflectors, with_all_elements_stored) {
  random_numbers numbers;
  const index n = 5;
  const auto all = levels();
  print fused, separate;
  for (int order = 1; order <= 10; ++order) {
    std::vector<bool> last_differs(all.size());
    for (int trial = 0; trial < 100; ++trial) {
      std::vector<double> v(order), c(order), columns, rows, first;
      numbers.fill(v), numbers.fill(c);
      wide sum = 0;
      for (int i = 0; i < order; ++i) sum += wide(v[i]) * c[i];
      for (index j = 0; j < n; ++j) columns.insert(columns.end(), c.begin(), c.end());
      for (const double element : c) rows.insert(rows.end(), n, element);
      for (std::size_t l = 0; l < all.size(); ++l) {
        auto left = columns, right = rows;
        all[l].dlarfx(side::left, order, n, v.data(), 0.7, {left.data(), order});
        all[l].dlarfx(side::right, order, n, v.data(), 0.7, {right.data(), n});
        if (l == compat || l == avx2) (l == avx2 ? fused : separate).add(left.data(), left.size());
        for (index i = 0; i < order; ++i) {
          EXPECT_NEAR(left[i], narrow(c[i] - 0.7 * v[i] * sum), 1e-14) << all[l].level << ", order " << order;
          for (index j = 0; j < n; ++j) EXPECT_EQ(left[i + j * order], right[i * n + j]) << all[l].level;
          if (left[i] != left[i + 4 * order]) last_differs[l] = true;
          if (l < avx2) {
            EXPECT_EQ(left[i], (l == 0 ? first = left : first)[i]) << all[l].level;
          }
        }
      }
    }
    for (std::size_t l = 0; l < all.size(); ++l)
      EXPECT_EQ(last_differs[l], l == avx2 && (order == 4 || order > 5)) << all[l].level << ", order " << order;
  }
  EXPECT_EQ(separate.value(), 65134);
  if (all.size() > avx2) {
    EXPECT_EQ(fused.value(), 22470);
  }
}

}  // namespace ruv::test
