#include "core/blas.h"
#include "ruvalis.h"
#include "support/judge.h"
#include "support/memory.h"

namespace ruv::test {

// A matrix whose last column ends at an inaccessible page. Between its columns stand numbers that no result may touch.
template <class T>
struct stored_matrix {
  index rows, columns, ld;
  guarded<T> data;
  stored_matrix(index rows, index columns, index gap, random_numbers& numbers)
      : rows(rows), columns(columns), ld(rows + gap), data(ld * (columns - 1) + rows) {
    numbers.fill(data);
  }
  operator matrix<T>() const { return {data, ld}; }
  operator matrix<const T>() const { return {data, ld}; }
  // op(A)(i, j)
  T operator()(op trans, index i, index j) const {
    const T x = trans == op::none ? data[i + j * ld] : data[j + i * ld];
    return trans == op::conj_trans ? conjugate(x) : x;
  }
};

template <class T>
struct product {
  op transa, transb;
  index m, n, k;
  T alpha, beta;
};
template <class T>
std::ostream& operator<<(std::ostream& out, const product<T>& p) {
  return out << "NTC"[static_cast<int>(p.transa)] << "NTC"[static_cast<int>(p.transb)] << ' ' << p.m << 'x' << p.n
             << 'x' << p.k << ' ' << p.alpha << ' ' << p.beta;
}

// Compares one product with plain sums in extended precision.
template <class T>
void check(const product<T>& p, index gap, random_numbers& numbers) {
  SCOPED_TRACE(testing::Message() << p);
  const bool ta = p.transa != op::none, tb = p.transb != op::none;
  const stored_matrix<T> a(ta ? p.k : p.m, ta ? p.m : p.k, gap, numbers),
      b(tb ? p.n : p.k, tb ? p.k : p.n, gap, numbers), c(p.m, p.n, gap, numbers);
  if (p.beta == T(0)) c.data[0] = c.data[c.data.size() - 1] = nan_of<T>;
  const std::vector<T> before(c.data.begin(), c.data.end());
  ruv::gemm(p.transa, p.transb, p.m, p.n, p.k, p.alpha, a, b, p.beta, c);
  for (index at = 0; at < c.data.size(); ++at) {
    const index i = at % c.ld, j = at / c.ld;
    if (i >= p.m) {
      ASSERT_EQ(c.data[at], before[at]) << "outside C";
      continue;
    }
    judge<T> want;
    if (!(p.beta == T(0))) want.add(p.beta, before[at]);
    wide_of<T> sum{};
    double magnitude = 0;
    for (index l = 0; l < p.k; ++l) {
      const T x = a(p.transa, i, l), y = b(p.transb, l, j);
      sum += times(widen(x), widen(y));
      magnitude += size(x) * size(y);
    }
    want.value += times(widen(p.alpha), sum), want.magnitude += size(p.alpha) * magnitude, want.terms += p.k;
    ASSERT_TRUE(want.accepts(c.data[at])) << i << ' ' << j;
  }
}

template <class T>
class gemm : public testing::Test {};
using scalars = testing::Types<double, cplx>;
TYPED_TEST_SUITE(gemm, scalars);

TYPED_TEST(gemm, small_shapes_with_every_option) {
  using T = TypeParam;
  random_numbers numbers;
  for (const index m : {1, 2, 3, 4, 5, 7, 8, 9, 19})
    for (const index n : {1, 2, 4, 5, 7, 8, 9})
      for (const index k : {1, 3, 4, 5, 7, 8, 9, 18, 37})
        for (const op transa : {op::none, op::trans, op::conj_trans})
          for (const op transb : {op::none, op::trans, op::conj_trans}) {
            const T factors[] = {T(0), T(1), T(-1), number<T>(0.3, -0.7)};
            const index turn = m + 3 * n + 5 * k;
            check<T>({transa, transb, m, n, k, factors[turn % 4], factors[turn / 4 % 4]}, turn % 3, numbers);
            check<T>({transa, transb, m, n, k, T(1), T(turn % 2)}, 0, numbers);
          }
}

// Both sides of every change of blocks: of rows, of columns and of the depth.
TYPED_TEST(gemm, blocks) {
  using T = TypeParam;
  random_numbers numbers;
  const index shapes[][3] = {{33, 31, 104},  {30, 29, 105},  {21, 22, 128},  {21, 22, 129},  {35, 14, 256},
                             {35, 13, 257},  {30, 27, 300},  {23, 18, 511},  {22, 19, 512},  {21, 18, 633},
                             {257, 30, 40},  {515, 17, 130}, {1031, 9, 9},   {9, 1537, 12},  {6, 3077, 9},
                             {261, 101, 50}, {90, 601, 110}, {256, 256, 16}, {11, 2003, 120}};
  for (const auto& [m, n, k] : shapes)
    for (const op transa : {op::none, op::conj_trans})
      for (const op transb : {op::none, op::conj_trans})
        check<T>({transa, transb, m, n, k, number<T>(0.7, 0.2), transa == transb ? number<T>(-0.3, 0.6) : T(0)}, 1,
                 numbers);
}

TYPED_TEST(gemm, reads_only_what_counts) {
  using T = TypeParam;
  T none[4], c[4] = {T(1), T(2), T(-0.0), T(infinity)};
  std::fill(none, none + 4, nan_of<T>);
  ruv::gemm(op::none, op::none, 0, 2, 2, T(1), {none, 2}, {none, 2}, T(0), {c, 2});
  EXPECT_EQ(c[1], T(2));
  ruv::gemm(op::none, op::none, 2, 2, 2, T(0), {none, 2}, {none, 2}, T(2), {c, 2});
  EXPECT_EQ(c[1], T(4));
  ruv::gemm(op::none, op::none, 2, 2, 2, T(0), {none, 2}, {none, 2}, T(-0.0), {c, 2});
  for (const T x : c) EXPECT_TRUE(same_bits(x, T(0))) << x;
}

// What the library prints while it gets no block of `size` bytes or more.
template <class Call>
std::string report_without_memory(std::size_t size, Call call) {
  testing::internal::CaptureStdout();
  {
    const heap_refused refused(size);
    call();
  }
  return testing::internal::GetCapturedStdout();
}

TYPED_TEST(gemm, without_memory_reports_once_and_is_right) {
  using T = TypeParam;
  random_numbers numbers;
  for (const op transa : {op::none, op::trans})
    for (const op transb : {op::none, op::trans}) {
      RUV_Free_Buffers();
      const std::string report = report_without_memory(20000, [&] {
        check<T>({transa, transb, 60, 60, 60, number<T>(0.7, 0.1), T(0.5)}, 0, numbers);
      });
      const std::size_t found = report.find("Not enough work memory");
      EXPECT_NE(found, std::string::npos) << report;
      EXPECT_EQ(report.find("Not enough", found + 1), std::string::npos) << report;
    }
}

// A block of A and one of B, 256 steps deep, need less than 2 MiB together. They are there for the next call, until the
// buffers are freed.
TYPED_TEST(gemm, work_space_is_bounded_and_given_back) {
  using T = TypeParam;
  random_numbers numbers;
  const stored_matrix<T> a(300, 600, 0, numbers), b(600, 900, 0, numbers), c(300, 900, 0, numbers);
  const auto multiply = [&] { ruv::gemm(op::none, op::none, 300, 900, 600, T(1), a, b, T(1), c); };
  RUV_Free_Buffers();
  EXPECT_EQ(report_without_memory(2 << 20, multiply), "");
  EXPECT_EQ(report_without_memory(20000, multiply), "");
  RUV_Free_Buffers();
  EXPECT_NE(report_without_memory(20000, multiply), "");
}

}  // namespace ruv::test
