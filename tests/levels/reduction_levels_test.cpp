// The products and updates of the reductions to tridiagonal form at all levels: right wherever the arrays lie, and the
// orders of their sums.
#include <string>

#include "support/levels.h"
#include "support/plain.h"
#include "support/process.h"

namespace ruv::test {

// A matrix that begins so many doubles behind a 32-byte boundary, its columns so far apart, with NaN around it.
template <class T>
class placed {
  static constexpr index doubles = sizeof(T) / sizeof(double);
  std::vector<double> room;
  matrix<T> here;
  index rows, columns;

 public:
  placed(const dense<T>& a, int shift = 0, int longer = 0)
      : room((a.rows + longer + 1) * a.columns * doubles + 8, nan_value), rows(a.rows), columns(a.columns) {
    double* first = room.data();
    while (reinterpret_cast<std::uintptr_t>(first) % 32) ++first;
    here = {reinterpret_cast<T*>(first + shift), rows + rows % 2 + longer};
    for (index j = 0; j < columns; ++j)
      for (index i = 0; i < rows; ++i) here(i, j) = a(i, j);
  }
  operator matrix<T>() const { return here; }
  operator matrix<const T>() const { return here; }
  operator T*() const { return here.data; }
  dense<T> now() const {
    return dense(rows, columns, [&](index i, index j) { return here(i, j); });
  }
};

template <class T, class Real, class Complex>
auto either(Real real, Complex complex) {
  if constexpr (std::is_same_v<T, cplx>)
    return complex;
  else
    return real;
}
uplo of(CBLAS_UPLO half) { return half == CblasUpper ? uplo::upper : uplo::lower; }

template <class T>
void check_wherever_arrays_lie() {
  random_numbers numbers;
  const auto random = [&](index m, index n) { return dense(m, n, [&](index, index) { return numbers.next<T>(); }); };
  const T alpha = number<T>(0.7, -0.2), beta = number<T>(-1.3, 0.4);
  const struct {
    int a, x, y, longer;
  } places[] = {{0, 0, 0, 0}, {1, 1, 1, 0}, {1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}, {1, 1, 1, 1}};
  for (const kernels& k : levels())
    for (const auto& p : places)
      for (const index n : {1, 2, 3, 4, 5, 8, 9, 13, 22, 39, 40})
        for (const CBLAS_UPLO half : halves)
          for (const index columns : {n, n - 1, n / 2}) {
            SCOPED_TRACE(testing::Message() << k.level << ", n " << n << ", " << columns << " columns, half " << half
                                            << ", shifted by " << p.a << p.x << p.y << p.longer);
            const choice takes_part = [=](index i, index j) {
              return inside(half, i, j) && (half == CblasUpper ? j >= n - columns : j < columns);
            };
            const dense<T> a = random(n, n), x = random(n, 1), y = random(n, 1);
            const auto part = [&](const dense<T>& from, T elsewhere) {
              return dense(n, n, [&](index i, index j) { return takes_part(i, j) ? from(i, j) : elsewhere; });
            };
            const dense<T> stored = part(only(half, diagonal::real, a), nan_of<T>),
                           whole = mirrored(half, true, part(a, T(0)));
            const placed<T> pa(stored, p.a, p.longer), px(x, p.x), py(y, p.y);
            const auto product = either<T>(k.dsymv_lapack, k.zhemv_lapack);
            product(of(half), n, columns, alpha, pa, px, beta, py);
            ASSERT_TRUE(equal(py.now(), every, columns ? beta : T(1), y, {{alpha, whole, x}}));
            if (columns == 0) continue;
            const placed<T> unread(scaled(nan_of<T>, y), p.y);
            product(of(half), n, columns, alpha, pa, px, T(0), unread);
            ASSERT_TRUE(equal(unread.now(), every, T(0), y, {{alpha, whole, x}}));

            const placed<T> again(y, p.y);
            either<T>(k.dsyr2_lapack, k.zher2_lapack)(of(half), n, columns, alpha, px, again, pa);
            ASSERT_TRUE(
                equal(pa.now(), takes_part, T(1), whole,
                      {{alpha, x, applied(CblasConjTrans, y)}, {conjugate(alpha), y, applied(CblasConjTrans, x)}}));
            ASSERT_TRUE(equal(pa.now(), [&](index i, index j) { return !takes_part(i, j); }, T(1), stored, {}));
          }
}
TEST(reduction_kernels, are_right_wherever_arrays_lie) {
  check_wherever_arrays_lie<double>();
  check_wherever_arrays_lie<cplx>();
}

// In which order element (i, j), which is 1, takes 2^53 from x(i) y(j) and -2^53 - 2 from y(i) x(j).
template <class T>
char order_of(const kernels& k, CBLAS_UPLO half, index n, index i, index j, int shift_x, int shift) {
  const auto vector = [=](double at_i, double at_j) {
    return dense(n, 1, [=](index l, index) { return T(l == i ? at_i : l == j ? at_j : 0.0); });
  };
  const placed<T> a(dense(n, n, [](index, index) { return T(1); }), shift), x(vector(1, -0x1p53 - 2), shift_x),
      y(vector(1, 0x1p53), shift);
  either<T>(k.dsyr2_lapack, k.zher2_lapack)(of(half), n, n, T(1), x, y, a);
  const double got = real(a.now()(i, j));
  return got == -2 ? 'x' : got == 0 ? 'y' : got == -1 ? 'j' : '?';
}

TEST(reduction_kernels, orders_of_rank_two_updates) {
  const struct {
    CBLAS_UPLO half;
    index n, column, first, last;
    int shift_x, shift;
    const char *sse, *avx, *avx2;  // x first, y first, or both joined
  } real_cases[] =
      {
          {CblasLower, 6, 0, 1, 5, 0, 0, "jxxxx", "jxxxx", "xxxxx"},
          {CblasLower, 6, 2, 3, 5, 0, 0, "jxx", "jjj", "xxx"},
          {CblasLower, 6, 0, 1, 5, 1, 0, "xxxxj", "xxxxj", "xxxxx"},
          {CblasLower, 6, 2, 3, 5, 1, 0, "xxj", "jjj", "xxx"},
          {CblasUpper, 10, 9, 0, 8, 0, 0, "jjjjjjjjj", "jjjjjjjjj", "yyyyyyyyx"},
          {CblasUpper, 10, 7, 0, 6, 0, 0, "jjjjjjj", "jjjjjjj", "yyyyxxx"},
          {CblasUpper, 10, 9, 0, 8, 1, 1, "jjjjjjjjj", "jjjjjjjjj", "xyyyyyyyy"},
          {CblasUpper, 10, 9, 0, 8, 1, 0, "xxxxxxxxj", "xxxxxxxxj", "xxxxxxxxx"},
      },
    complex_cases[] = {
        {CblasUpper, 6, 5, 0, 4, 0, 0, "jjjjj", "jjjjj", "jjjjj"},
        {CblasUpper, 6, 5, 0, 4, 1, 0, "xxxxx", "xxxxj", "xxxxj"},
        {CblasLower, 6, 0, 1, 5, 0, 0, "xxxxx", "xxxxj", "xxxxj"},
        {CblasLower, 7, 0, 1, 6, 1, 0, "xxxxxx", "xxxxxx", "xxxxxx"},
    };
  for (const kernels& k : levels()) {
    const std::string level = k.level;
    const auto check = [&](const auto& c, auto order) {
      std::string got;
      for (index i = c.first; i <= c.last; ++i) got += order(k, c.half, c.n, i, c.column, c.shift_x, c.shift);
      EXPECT_EQ(got, level == "avx2"  ? c.avx2
                     : level == "avx" ? c.avx
                                      : c.sse)
          << level << ", n " << c.n << ", column " << c.column << ", shifted by " << c.shift_x << c.shift;
    };
    for (const auto& c : real_cases) check(c, order_of<double>);
    for (const auto& c : complex_cases) check(c, order_of<cplx>);
  }
}

// The sum of the last column in a group of four, or of one alone: 2^53, 1 and -2^53 stand in the rows given.
double column_sum(const kernels& k, index n, index column, std::initializer_list<index> rows, int shift, int shift_x) {
  dense<double> a(n, n, [](index, index) { return 0.0; });
  const double values[] = {0x1p53, 1, -0x1p53};
  for (index r = 0; r < 3; ++r) a(rows.begin()[r], column) = values[r];
  const auto ones = dense(n, 1, [&](index i, index) { return i == column ? 0.0 : 1.0; });
  const placed<double> pa(a, shift), x(ones, shift_x), y(ones, shift);
  k.dsymv_lapack(uplo::upper, n, n, 1, pa, x, 0, y);
  return y[column];
}

TEST(reduction_kernels, orders_of_column_sums) {
  for (const kernels& k : levels()) {
    const bool wide = k.level == std::string("avx") || k.level == std::string("avx2");
    // Five rows above four columns, and nine.
    EXPECT_EQ(column_sum(k, 9, 5, {0, 1, 2}, 0, 0), 1) << k.level;
    EXPECT_EQ(column_sum(k, 9, 5, {0, 1, 2}, 1, 1), 0) << k.level << ", first row apart";
    EXPECT_EQ(column_sum(k, 13, 9, {0, 2, 4}, 0, 1), wide ? 1 : 0) << k.level;
  }
}

// A column of eleven rows, of which the lower levels sum eight in lanes.
TEST(reduction_kernels, a_mode_takes_columns_one_by_one) {
  expect_with_setting("RUV_CBWR", "AUTO", [] {
    for (const kernels& k : levels())
      for (const int shift : {0, 1}) {
        const bool wide = k.level == std::string("avx") || k.level == std::string("avx2");
        EXPECT_EQ(column_sum(k, 12, 11, {0, 1, 2}, shift, 0), wide ? 0 : 1) << k.level;
        EXPECT_EQ(order_of<double>(k, CblasUpper, 10, 3, 9, shift, 0), 'x') << k.level;
      }
  });
}

}  // namespace ruv::test
