// Which levels give the same bits for products and updates with one stored triangle, and which do not.
#include <string>

#include "levels/families.h"

namespace ruv::test {

template <class T>
struct operands {
  index n, inc;
  std::vector<T> a, x, y;
  matrix<T> full() { return {a.data(), n + 1}; }
  T* second() { return y.data() + 1; }  // 8 bytes past a 16-byte boundary if real
};

// Both triangles, at the sizes where sums and blocks change.
template <class T>
void expect_groups(const char* routine, index inc, const std::string& letters,
                   void (*call)(uplo, operands<T>&, const kernels&)) {
  SCOPED_TRACE(testing::Message() << routine << ", increment " << inc);
  expect_families(letters, [&](const kernels& k, level_results& results) {
    random_numbers numbers;
    for (const index n : {1, 2, 3, 4, 5, 7, 8, 9, 10, 11, 13, 18, 23, 37, 201})
      for (const uplo half : {uplo::upper, uplo::lower}) {
        operands<T> o{n, inc, std::vector<T>((n + 1) * n), std::vector<T>(n * inc), std::vector<T>(n * inc + 1)};
        numbers.fill(o.a), numbers.fill(o.x), numbers.fill(o.y);
        call(half, o, k);
        add(results, o.a.data(), o.a.size()), add(results, o.y.data(), o.y.size());
      }
  });
}

TEST(hermitian2, families_of_levels) {
  const auto dsymv = [](uplo half, operands<double>& o, const kernels& k) {
    k.dsymv(half, o.n, 0.7, o.full(), o.x.data(), o.inc, 0.3, o.second(), o.inc);
  };
  const auto zhemv = [](uplo half, operands<cplx>& o, const kernels& k) {
    k.zhemv(half, o.n, {0.7, 0.1}, o.full(), o.x.data(), o.inc, {0.3, 0.2}, o.y.data(), o.inc);
  };
  const auto dsyr = [](uplo half, operands<double>& o, const kernels& k) {
    k.dsyr(half, o.n, 0.7, o.x.data(), o.inc, o.full());
    k.dspr(half, o.n, 0.7, o.x.data(), o.inc, o.a.data());
  };
  const auto zher = [](uplo half, operands<cplx>& o, const kernels& k) {
    k.zher(half, o.n, 0.7, o.x.data(), o.inc, o.full());
    k.zhpr(half, o.n, 0.7, o.x.data(), o.inc, o.a.data());
  };
  const auto dsyr2 = [](uplo half, operands<double>& o, const kernels& k) {
    k.dsyr2(half, o.n, 0.7, o.x.data(), o.inc, o.y.data(), o.inc, o.full());
  };
  const auto zher2 = [](uplo half, operands<cplx>& o, const kernels& k) {
    k.zher2(half, o.n, {0.7, 0.1}, o.x.data(), o.inc, o.y.data(), o.inc, o.full());
  };
  const auto dsymv_lapack = [](uplo half, operands<double>& o, const kernels& k) {
    k.dsymv_lapack(half, o.n, o.n, 0.7, o.full(), o.x.data(), 0.3, o.second());
  };
  const auto zhemv_lapack = [](uplo half, operands<cplx>& o, const kernels& k) {
    k.zhemv_lapack(half, o.n, o.n, {0.7, 0.1}, o.full(), o.x.data(), {0.3, 0.2}, o.y.data());
  };
  const auto dsyr2_lapack = [](uplo half, operands<double>& o, const kernels& k) {
    k.dsyr2_lapack(half, o.n, o.n, 0.7, o.x.data(), o.second(), o.full());
  };
  const auto zher2_lapack = [](uplo half, operands<cplx>& o, const kernels& k) {
    k.zher2_lapack(half, o.n, o.n, {0.7, 0.1}, o.x.data(), o.y.data(), o.full());
  };
  expect_groups<double>("dsymv_lapack", 1, "cccccba", dsymv_lapack);
  expect_groups<cplx>("zhemv_lapack", 1, "cccccba", zhemv_lapack);
  expect_groups<double>("dsyr2_lapack", 1, "cccccba", dsyr2_lapack);
  expect_groups<cplx>("zher2_lapack", 1, "cccccba", zher2_lapack);
  expect_groups<double>("dsymv", 1, "cdddcba", dsymv);
  expect_groups<double>("dsymv", 2, "bbbbbba", dsymv);
  expect_groups<cplx>("zhemv", 1, "ddcccba", zhemv);
  expect_groups<cplx>("zhemv", 2, "ddbbbba", zhemv);
  expect_groups<double>("dsyr", 1, "bbbbbba", dsyr);
  expect_groups<double>("dsyr", 2, "bbbbbba", dsyr);
  expect_groups<cplx>("zher", 2, "bbbbbba", zher);
  expect_groups<double>("dsyr2", 1, "ccccbba", dsyr2);
  expect_groups<double>("dsyr2", 2, "bbbbbba", dsyr2);
  expect_groups<cplx>("zher2", 1, "ccbbbba", zher2);
  expect_groups<cplx>("zher2", 2, "bbbbbba", zher2);
}

// 2^53 swallows a 1 that is added to it: what is left tells in which order a sum was formed.
constexpr double big = 0x1p53;

TEST(hermitian2, long_columns_are_summed_in_lanes) {
  for (const kernels& k : levels()) {
    // One column of nine rows below which nothing is left: eight products.
    std::vector<double> a(81), x(9, 1.0), y(10);
    a[8 * 9] = big, a[8 * 9 + 1] = 1, a[8 * 9 + 4] = -big;
    k.dsymv(uplo::upper, 9, 1, {a.data(), 9}, x.data(), 1, 0, y.data(), 1);
    EXPECT_EQ(y[8], k.number >= avx ? 0 : 1) << k.name;
    k.dsymv(uplo::upper, 9, 1, {a.data(), 9}, x.data(), 1, 0, y.data() + 1, 1);
    EXPECT_EQ(y[9], k.number == sse42 || k.number == compat ? 1 : 0) << k.name << ", off the boundary";

    std::vector<cplx> za(25, cplx(0.0)), zx(5, cplx(1.0)), zy(5);
    za[4 * 5] = cplx(big), za[4 * 5 + 1] = cplx(1.0), za[4 * 5 + 2] = cplx(-big);
    k.zhemv(uplo::upper, 5, cplx(1.0), {za.data(), 5}, zx.data(), 1, cplx(0.0), zy.data(), 1);
    EXPECT_EQ(zy[4], cplx(k.number >= avx ? 1.0 : 0.0)) << k.name;
  }
}

TEST(hermitian2, rank_two_terms_are_joined_in_pairs_of_columns) {
  for (const kernels& k : levels()) {
    const std::vector<double> ones(3, 1.0);
    std::vector<double> a(9, big);
    k.dsyr2(uplo::upper, 2, 1, ones.data(), 1, ones.data(), 1, {a.data(), 3});
    EXPECT_EQ(a[0], k.number == avx2 ? big : big + 2) << k.name;
    EXPECT_EQ(a[4], big) << k.name;  // the diagonal that the pair does not share

    const std::vector<cplx> zones(3, cplx(1.0));
    std::vector<cplx> za(9, cplx(big));
    k.zher2(uplo::upper, 3, cplx(1.0), zones.data(), 1, zones.data(), 1, {za.data(), 3});
    EXPECT_EQ(za[6], cplx(k.number <= sse2 ? big + 2 : big)) << k.name;
    EXPECT_EQ(za[7], cplx(big)) << k.name;
  }
}

// alpha x(0) has an imaginary part of +0, its conjugate one of -0; only that leaves a -0 in the column.
TEST(hermitian2, conjugates_keep_signs_of_zero) {
  for (const kernels& k : levels()) {
    const std::vector<cplx> x{{1, 1}, {1, -0.0}}, y{{0, 0}, {1, -0.0}};
    std::vector<cplx> a(4, cplx(0, -0.0));
    k.zher2(uplo::lower, 2, {1, -1}, x.data(), 1, y.data(), 1, {a.data(), 2});
    EXPECT_TRUE(same_bits(a[1], cplx(2, -0.0))) << k.name;
  }
}

// At unit stride the upper levels leave complex columns to their own axpy.
TEST(hermitian2, rank_one_columns_are_those_of_axpy) {
  random_numbers numbers;
  constexpr index n = 12;
  std::vector<cplx> x(n), before(n * n);
  numbers.fill(x), numbers.fill(before);
  for (const kernels& k : levels()) {
    if (k.number <= sse3) continue;
    std::vector<cplx> got = before, want = before;
    k.zher(uplo::lower, n, 0.7, x.data(), 1, {got.data(), n});
    for (index j = 0; j < n; ++j) {
      k.zaxpy(n - j - 1, {0.7 * x[j].re, 0.7 * -x[j].im}, &x[j] + 1, 1, &want[j * n + j] + 1, 1);
      want[j * n + j] = got[j * n + j];
    }
    EXPECT_TRUE(same_bits(got.data(), want.data(), n * n)) << k.name;
  }
}

}  // namespace ruv::test
