#include "core/blas.h"
#include "ruvalis.h"
#include "support/judge.h"
#include "support/memory.h"

namespace ruv::test {

// A matrix whose last column ends at an inaccessible page. Between its columns stand numbers that no result may touch.
struct stored_matrix {
  index rows, columns, ld;
  guarded<double> data;
  stored_matrix(index rows, index columns, index gap, random_numbers& numbers)
      : rows(rows), columns(columns), ld(rows + gap), data(ld * (columns - 1) + rows) {
    numbers.fill(data);
  }
  operator matrix<double>() const { return {data, ld}; }
  operator matrix<const double>() const { return {data, ld}; }
  double operator()(index i, index j) const { return data[i + j * ld]; }
};

struct product {
  op transa, transb;
  index m, n, k;
  double alpha, beta;
};
std::ostream& operator<<(std::ostream& out, const product& p) {
  return out << "NTC"[static_cast<int>(p.transa)] << "NTC"[static_cast<int>(p.transb)] << ' ' << p.m << 'x' << p.n
             << 'x' << p.k << ' ' << p.alpha << ' ' << p.beta;
}

// Compares one product with plain sums in extended precision.
void check(const product& p, index gap, random_numbers& numbers) {
  SCOPED_TRACE(testing::Message() << p);
  const bool ta = p.transa != op::none, tb = p.transb != op::none;
  const stored_matrix a(ta ? p.k : p.m, ta ? p.m : p.k, gap, numbers), b(tb ? p.n : p.k, tb ? p.k : p.n, gap, numbers),
      c(p.m, p.n, gap, numbers);
  if (p.beta == 0) c.data[0] = c.data[c.data.size() - 1] = nan_value;
  const std::vector<double> before(c.data.begin(), c.data.end());
  gemm(p.transa, p.transb, p.m, p.n, p.k, p.alpha, a, b, p.beta, c);
  for (index at = 0; at < c.data.size(); ++at) {
    const index i = at % c.ld, j = at / c.ld;
    if (i >= p.m) {
      ASSERT_EQ(c.data[at], before[at]) << "outside C";
      continue;
    }
    judge<double> want;
    if (p.beta != 0) want.add(p.beta, before[at]);
    for (index l = 0; l < p.k; ++l) want.add(p.alpha, ta ? a(l, i) : a(i, l), tb ? b(j, l) : b(l, j));
    ASSERT_TRUE(want.accepts(c.data[at])) << i << ' ' << j;
  }
}

TEST(gemm, small_shapes_with_every_option) {
  random_numbers numbers;
  for (const index m : {1, 2, 3, 4, 5, 7, 8, 9, 19})
    for (const index n : {1, 2, 4, 5, 7, 8, 9})
      for (const index k : {1, 3, 4, 5, 7, 8, 9, 18, 37})
        for (const op transa : {op::none, op::trans})
          for (const op transb : {op::none, op::conj_trans}) {
            const double factors[] = {0, 1, -1, 0.3};
            const index turn = m + 3 * n + 5 * k;
            check({transa, transb, m, n, k, factors[turn % 4], factors[turn / 4 % 4]}, turn % 3, numbers);
            check({transa, transb, m, n, k, 1, turn % 2 ? 1.0 : 0.0}, 0, numbers);
          }
}

// Both sides of every change of blocks: of rows, of columns and of the depth.
TEST(gemm, blocks) {
  random_numbers numbers;
  const index shapes[][3] = {{33, 31, 104},  {30, 29, 105},  {21, 22, 128},  {21, 22, 129},  {35, 14, 256},
                             {35, 13, 257},  {30, 27, 300},  {23, 18, 511},  {22, 19, 512},  {21, 18, 633},
                             {257, 30, 40},  {515, 17, 130}, {1031, 9, 9},   {9, 1537, 12},  {6, 3077, 9},
                             {261, 101, 50}, {90, 601, 110}, {256, 256, 16}, {11, 2003, 120}};
  for (const auto& [m, n, k] : shapes)
    for (const op transa : {op::none, op::trans})
      for (const op transb : {op::none, op::trans})
        check({transa, transb, m, n, k, 0.7, transa == transb ? -0.3 : 0}, 1, numbers);
}

TEST(gemm, reads_only_what_counts) {
  double none[4] = {nan_value, nan_value, nan_value, nan_value}, c[4] = {1, 2, -0.0, infinity};
  gemm(op::none, op::none, 0, 2, 2, 1.0, {none, 2}, {none, 2}, 0.0, {c, 2});
  EXPECT_EQ(c[1], 2);
  gemm(op::none, op::none, 2, 2, 2, 0.0, {none, 2}, {none, 2}, 2.0, {c, 2});
  EXPECT_EQ(c[1], 4);
  gemm(op::none, op::none, 2, 2, 2, 0.0, {none, 2}, {none, 2}, -0.0, {c, 2});
  for (const double x : c) EXPECT_TRUE(same_bits(x, 0.0)) << x;
}

// What the library prints while it gets no block of `size` bytes or more.
template <class Call>
std::string report_without_memory(std::size_t size, Call call) {
  testing::internal::CaptureStdout();
  {
    const memory_refused refused(size);
    call();
  }
  return testing::internal::GetCapturedStdout();
}

TEST(gemm, without_memory_reports_once_and_is_right) {
  random_numbers numbers;
  for (const op transa : {op::none, op::trans})
    for (const op transb : {op::none, op::trans}) {
      RUV_Free_Buffers();
      const std::string report = report_without_memory(20000, [&] {
        check({transa, transb, 60, 60, 60, 0.7, 0.5}, 0, numbers);
      });
      const std::size_t found = report.find("Not enough work memory");
      EXPECT_NE(found, std::string::npos) << report;
      EXPECT_EQ(report.find("Not enough", found + 1), std::string::npos) << report;
    }
}

// A block of A and one of B, 256 steps deep, need less than 2 MiB together. They are there for the next call, until the
// buffers are freed.
TEST(gemm, work_space_is_bounded_and_given_back) {
  random_numbers numbers;
  const stored_matrix a(300, 600, 0, numbers), b(600, 900, 0, numbers), c(300, 900, 0, numbers);
  const auto multiply = [&] { gemm(op::none, op::none, 300, 900, 600, 1.0, a, b, 1.0, c); };
  RUV_Free_Buffers();
  EXPECT_EQ(report_without_memory(2 << 20, multiply), "");
  EXPECT_EQ(report_without_memory(20000, multiply), "");
  RUV_Free_Buffers();
  EXPECT_NE(report_without_memory(20000, multiply), "");
}

}  // namespace ruv::test
