#include "ruvalis.h"
#include "support/judge.h"
#include "support/memory.h"

namespace ruv::test {

index position(index i, index n, index inc) { return inc >= 0 ? i * inc : (i - n + 1) * inc; }

TEST(axpy, adds_a_multiple_at_every_length_and_stride) {
  random_numbers numbers;
  for (const int n : {1, 2, 5, 15, 16, 37, 100})
    for (const int incx : {1, -1, 3, 0})
      for (const int incy : {1, -1, -2})
        for (const edge e : {edge::end, edge::begin}) {
          guarded<double> x((n - 1) * std::abs(incx) + 1, e), y((n - 1) * std::abs(incy) + 1, e);
          numbers.fill(x), numbers.fill(y);
          const std::vector<double> before(y.begin(), y.end());
          cblas_daxpy(n, 0.7, x, incx, y, incy);
          for (index i = 0; i < n; ++i) {
            judge<double> want(before[position(i, n, incy)]);
            want.add(0.7, x[position(i, n, incx)]);
            EXPECT_TRUE(want.accepts(y[position(i, n, incy)])) << n << ' ' << incx << ' ' << incy << ' ' << i;
          }
        }
}

}  // namespace ruv::test
