// The orders in which rank updates and symmetric products form their sums: terms of 2^53, 1 and -2^53 give a different
// integer for each, and tell which levels share one.
#include "ruvalis.h"
#include "support/judge.h"
#include "support/levels.h"
#include "support/memory.h"
#include "support/output.h"

namespace ruv::test {
namespace {

constexpr double H = 0x1p53;

constexpr index count = 37;
const double terms[count] = {1, H, H, 1, -H, 1, 0, 1, 0, 0, -H, 1, -H, 1, 1, 1, 1, 1, 0,
                             1, 0, 1, 1, H,  1, 1, 1, H, 1, -H, 0, 0,  1, 1, 1, 1, 1};

double by_level(const kernels& k, double at_avx2, double at_avx, double below) {
  const std::string level = k.level;
  return level == "avx2" ? at_avx2 : level == "avx" ? at_avx : below;
}

template <class Call>
void without_work_space(Call call) {
  printed([&] {
    const memory_refused refused;
    call();
  });
}

// Up to order 8 no gemm is involved. Rows 0, 5 and 6 of op(A) are the terms, the others ones. The columns of the table
// are orders of core/sums.h and core/partial_sums.h. For a transposed A off the boundary ssse3 takes a term ahead.
TEST(symmetric3, dsyrk_sums) {
  constexpr index n = 7, k = count;
  struct {
    int level;
    bool transposed;
    index shift;                                      // of A, away from a boundary of 16 bytes
    double one_accumulator;                           // grouped<lanes, 0>: columns of four
    double dot_two_sums, dot_one_sum, dot_four_sums;  // a pair of rows and a single one of another column
  } const cases[] = {{ssse3, false, 1, 1, 13, 5, 19}, {ssse3, true, 0, 1, 13, 5, 19},  {ssse3, true, 1, 0, 12, 4, 16},
                     {sse42, false, 0, 1, 13, 5, 19}, {sse42, true, 1, 1, 13, 5, 19},  {avx, false, 0, 9, 25, 13, 15},
                     {avx, true, 1, 9, 25, 13, 15},   {avx2, false, 0, 9, 21, 17, 15}, {avx2, true, 1, 9, 21, 17, 15}};
  for (const auto& [number, transposed, shift, four, first, second, single] : cases) {
    const auto k_of_level = level(number);
    if (!k_of_level) continue;
    alignas(64) double array[40 * 40];
    const matrix<double> a{array + shift, 38};
    for (index i = 0; i < n; ++i)
      for (index l = 0; l < k; ++l) (transposed ? a(l, i) : a(i, l)) = i == 0 || i >= 5 ? terms[l] : 1;
    std::vector<double> upper(n * n), lower(n * n);
    const op o = transposed ? op::trans : op::none;
    k_of_level->dsyrk(uplo::upper, o, n, k, 1, a, 0, {upper.data(), n});
    k_of_level->dsyrk(uplo::lower, o, n, k, 1, a, 0, {lower.data(), n});
    const char* const name = k_of_level->level;
    EXPECT_EQ(upper[0 + 1 * n], four) << name << transposed << shift;
    EXPECT_EQ(lower[1 + 0 * n], four) << name << transposed << shift;
    EXPECT_EQ(upper[0 + 4 * n], first) << name << transposed << shift;
    EXPECT_EQ(lower[5 + 4 * n], second) << name << transposed << shift;
    EXPECT_EQ(lower[6 + 4 * n], single) << name << transposed << shift;
  }
}

// Eight rows at a time of a transposed A are fused at avx2, the rows after them are not.
TEST(symmetric3, dsyrk_fuses_eight_rows_at_avx2) {
  constexpr index n = 12, k = 2;
  const double p = 1 + 0x1p-30;
  double a[n * k], c[n * n];
  for (index i = 0; i < n; ++i) a[k * i] = i < 9 ? 1 : -(1 + 0x1p-29), a[k * i + 1] = p;
  for (const kernels& level : levels()) {
    level.dsyrk(uplo::upper, op::trans, n, k, 1, {a, k}, 0, {c, n});
    EXPECT_EQ(c[0 + 9 * n], by_level(level, 0x1p-60, 0, 0)) << level.level;
    EXPECT_EQ(c[8 + 9 * n], 0) << level.level;
  }
}

TEST(symmetric3, zherk_sums) {
  constexpr index k = 31;
  cplx x[2 * k];
  for (cplx& one : x) one = cplx(1);
  x[3] = x[k + 3] = x[26] = cplx(0x1p27), x[k + 26] = cplx(-0x1p27);
  cplx plain[2 * k];
  for (index l = 0; l < k; ++l) plain[2 * l] = x[l], plain[2 * l + 1] = x[k + l];
  for (const kernels& level : levels()) {
    cplx c[4];
    // Two partial sums, first in groups of eight terms; below avx all terms in turn.
    level.zherk(uplo::lower, op::none, 2, k, 1, {plain, 2}, 0, {c, 2});
    EXPECT_EQ(c[1].re, by_level(level, 17, 17, 8)) << level.level;
    // Four partial sums; below avx all terms in turn.
    level.zherk(uplo::lower, op::conj_trans, 2, k, 1, {x, k}, 0, {c, 2});
    EXPECT_EQ(c[1].re, by_level(level, 23, 23, 8)) << level.level;
    // Eight partial sums, at avx2 then four; below avx two.
    level.zherk(uplo::upper, op::conj_trans, 2, k, 1, {x, k}, 0, {c, 2});
    EXPECT_EQ(c[2].re, by_level(level, 25, 24, 13)) << level.level;
  }
}

TEST(symmetric3, zsyrk_sums_without_work_space) {
  constexpr index n = 3, k = 15;
  const double terms[k] = {-H, 0, 1, H, -H, 1, 1, 0, 0, 0, 1, 1, 1, H, 0};
  cplx a[n * k];
  for (index l = 0; l < k; ++l) a[l] = cplx(1), a[k + l] = a[2 * k + l] = cplx(terms[l]);
  for (const kernels& level : levels()) {
    for (const bool from_zero : {true, false}) {
      cplx c[n * n] = {};
      without_work_space([&] {
        level.zsyrk(uplo::lower, op::trans, n, k, cplx(1), {a, k}, cplx(from_zero ? 0 : 1), {c, n});
      });
      // All terms in turn: 6; grouped<2, 0, 1>: 5, <2, 0, 0>: 1, <2, 0, 0, 0, 0>: 3 and <1, 0, 1, 2, 1>: 4.
      EXPECT_EQ(c[1].re, from_zero ? by_level(level, 5, 5, 6) : by_level(level, 1, 1, 6)) << level.level;
      EXPECT_EQ(c[2].re, from_zero ? by_level(level, 5, 5, 6) : by_level(level, 5, 3, 4)) << level.level;
    }
  }
}

// The last row of an upper triangle has one sum over all rows before it.
template <class T>
double last_row(void (*multiply)(side, uplo, index, index, T, matrix<const T>, matrix<const T>, T, matrix<T>),
                index shift) {
  constexpr index m = count + 1;
  std::vector<T> a(m * m), b(m, T(1));
  alignas(16) T c[m + 1] = {};
  for (index i = 0; i < count; ++i) a[i + count * m] = T(terms[i]);
  without_work_space([&] {
    multiply(side::left, uplo::upper, m, 1, T(1), {a.data(), m}, {b.data(), m}, T(0), {c + shift, m});
  });
  if constexpr (std::is_same_v<T, cplx>)
    return c[shift + count].re;
  else
    return c[shift + count];
}
TEST(symmetric3, multiply_sums_without_work_space) {
  const double real_sums[] = {13, 13, 13, 13, 13, 25, 21};   // dot_two_sums
  const double complex_sums[] = {17, 17, 17, 17, 17, 1, 1};  // all terms in turn; from avx on grouped<2, 0, 0>
  for (const kernels& k : levels()) {
    const int l = k.number;
    EXPECT_EQ(last_row(k.dsymm, 0), real_sums[l]) << k.level;
    EXPECT_EQ(last_row(k.dsymm, 1), l >= sse2 && l <= ssse3 ? 12 : real_sums[l]) << k.level;  // 12: a term ahead
    EXPECT_EQ(last_row(k.zhemm, 0), complex_sums[l]) << k.level;
    EXPECT_EQ(last_row(k.zsymm, 0), complex_sums[l]) << k.level;
  }
}

}  // namespace
}  // namespace ruv::test
