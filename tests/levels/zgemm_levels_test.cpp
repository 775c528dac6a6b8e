// What the levels share in the complex product, to the last bit, and the orders in which they form its sums.
#include "levels/families.h"
#include "support/process.h"

namespace ruv::test {

constexpr op N = op::none, T = op::trans, C = op::conj_trans;

// C := op(A) op(B) + beta C for the m by n matrix C that is 0; a(i, l) and b(l, j) are op(A) and op(B), real for C.
template <class A, class B>
std::vector<cplx> product(const kernels& level, op transa, op transb, index m, index n, index k, A a, B b,
                          double beta = 1) {
  std::vector<cplx> stored_a(m * k), stored_b(k * n), c(m * n);
  for (index l = 0; l < k; ++l) {
    for (index i = 0; i < m; ++i) stored_a[transa == N ? i + l * m : l + i * k] = a(i, l);
    for (index j = 0; j < n; ++j) stored_b[transb == N ? l + j * k : j + l * n] = b(l, j);
  }
  level.zgemm(transa, transb, m, n, k, cplx(1), {stored_a.data(), transa == N ? m : k},
              {stored_b.data(), transb == N ? k : n}, cplx(beta), {c.data(), m});
  return c;
}

// Below ssse3 all are the same, and ssse3 is sse42, unless the processor lacks SSE4.1.
enum variant { lowest, usual, with_avx, with_avx2, without_sse41 };
variant variant_of(std::size_t level) {
  return level < ssse3 ? lowest : level < avx ? usual : level == avx ? with_avx : with_avx2;
}

TEST(zgemm, levels_share_bits_where_they_should) {
  expect_families("dddccba", [](const kernels& level, level_results& results) {
    random_numbers numbers;
    for (const auto& [m, n, k] : {std::array<index, 3>{2, 2, 9}, {3, 7, 30}, {5, 9, 8}, {9, 11, 170}, {66, 13, 300}})
      for (const op transa : {N, T, C})
        for (const op transb : {N, T, C}) {
          std::vector<cplx> a(m * k), b(k * n), c(m * n);
          numbers.fill(a), numbers.fill(b), numbers.fill(c);
          level.zgemm(transa, transb, m, n, k, {0.7, 0.1}, {a.data(), transa == N ? m : k},
                      {b.data(), transb == N ? k : n}, {0.3, -0.2}, {c.data(), m});
          add(results, c.data(), m * n);
        }
  });
}

// Among ones, 2^53 swallows each 1 that is added to it alone; -2^53 ends that. What is left of the ones tells which of
// them met in which order.
const struct {
  op transa, transb;
  index m, n, k, row;
  double beta;
  index big, minus;
  double left[5];  // by variant
} sums[] = {
    // straight on the matrices
    {N, N, 2, 2, 23, 0, 1, 7, 13, {18, 18, 17, 21, 18}},
    {N, C, 1, 2, 23, 0, 1, 6, 13, {18, 18, 17, 17, 18}},
    {T, C, 2, 2, 23, 0, 1, 4, 11, {15, 15, 15, 15, 15}},
    {T, N, 5, 2, 23, 0, 1, 5, 10, {16, 16, 15, 15, 16}},
    {T, N, 3, 2, 23, 0, 1, 4, 11, {15, 15, 16, 16, 15}},
    {T, N, 3, 2, 23, 2, 1, 4, 11, {17, 17, 18, 16, 17}},
    {C, N, 3, 2, 23, 2, 1, 4, 11, {15, 15, 16, 16, 15}},
    {T, T, 3, 2, 23, 0, 1, 4, 11, {15, 15, 16, 16, 15}},
    {T, T, 3, 2, 23, 2, 1, 10, 17, {21, 21, 17, 15, 21}},
    {T, T, 3, 2, 23, 2, 0, 2, 17, {9, 17, 13, 11, 17}},
    {C, T, 3, 2, 23, 2, 1, 12, 17, {17, 17, 21, 19, 17}},
    {C, C, 3, 2, 23, 2, 1, 4, 11, {15, 15, 18, 18, 15}},
    // slices of the depth, and the last row of an odd number
    {N, N, 4, 9, 81, 0, 1, 0, 80, {0, 0, 0, 0, 40}},
    {N, N, 4, 9, 257, 0, 1, 3, 255, {180, 132, 132, 132, 180}},
    {N, N, 4, 9, 300, 0, 1, 150, 153, {298, 298, 299, 299, 298}},
    {N, N, 5, 9, 300, 4, 1, 150, 153, {298, 247, 297, 297, 295}},
};

// Packed products of 5 by 9 elements; the terms not given are 0. The sums show in one part of the elements (0, 0), (0,
// 1) and (4, 0).
constexpr double H = 0x1p53;
const struct {
  std::vector<cplx> a, b;
  double cplx::*part;
  double sums[5][3];  // by variant
} terms[] = {
    {{{1, 1}, {1, 0}, {1, 0}, {0, 0}, {1, 1}},
     {{1, -H}, {1, 0}, {1, 0}, {0, 0}, {1, H}},
     &cplx::re,
     {{0, 0, 1}, {0, 0, 1}, {4, 4, 2}, {4, 4, 3}, {0, 1, 1}}},
    {{{1, 0}, {-1, 1}, {-1, -1}},
     {{1, -1}, {-1, -H}, {-1, -H}},
     &cplx::re,
     {{4, 4, 1}, {4, 4, 2}, {3, 3, 2}, {3, 3, 2}, {4, 1, 2}}},
    {{{1, 0}, {1, 1}}, {{0, H}, {1, -H}}, &cplx::im, {{0, 0, 1}, {1, 1, 1}, {1, 1, 1}, {1, 1, 1}, {1, 0, 1}}},
    // no product of whole pairs of rows is fused with a sum
    {{{1, 1 + 0x1p-30}},
     {{1 + 0x1p-29, 1 + 0x1p-30}},
     &cplx::re,
     {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}}},
};

void check_orders(const kernels& level, variant v) {
  for (const auto& s : sums) {
    const auto one = [](index, index) { return cplx(1); };
    const auto b = [&](index l, index) { return cplx(l == s.big ? H : l == s.minus ? -H : 1); };
    EXPECT_EQ(product(level, s.transa, s.transb, s.m, s.n, s.k, one, b, s.beta)[s.row].re, s.left[v])
        << level.level << ", case " << &s - sums;
  }
  for (const auto& t : terms) {
    const auto at = [](const std::vector<cplx>& x, std::size_t l) { return l < x.size() ? x[l] : cplx(0); };
    const std::vector<cplx> c = product(
        level, N, N, 5, 9, 8, [&](index, index l) { return at(t.a, l); }, [&](index l, index) { return at(t.b, l); });
    const cplx got[] = {c[0], c[5], c[4]};
    for (int e = 0; e < 3; ++e)
      EXPECT_EQ(got[e].*t.part, t.sums[v][e]) << level.level << ", terms " << &t - terms << ", element " << e;
  }
}

TEST(zgemm, orders_of_summation) {
  for (const kernels& k : levels()) check_orders(k, variant_of(k.number));
}

// A mode that rules out SSE4.1 stands in for a processor without it. It is read once, so this takes a process of its
// own.
TEST(zgemm, orders_of_summation_without_sse41) {
  if (!level(ssse3)) GTEST_SKIP() << no_level;
  expect_with_setting("RUV_CBWR", "COMPATIBLE", [] {
    check_orders(*level(ssse3), without_sse41);
    // The last of an odd number of terms joins the others only where a slice of B is large.
    constexpr index k = 79, n = 262144 / k;
    for (const bool beyond : {false, true}) {
      const auto a = [](index, index l) { return cplx(l == 0 ? 1 : l == 1 ? -1 : l == k - 1 ? 0x1p-53 : 0); };
      const auto one = [](index, index) { return cplx(1); };
      EXPECT_EQ(product(*level(ssse3), N, N, 3, n + beyond, k, a, one)[2].re, beyond ? 0 : 0x1p-53);
    }
  });
}

// The lowest levels form real parts in two ways, which show where a NaN comes in with an imaginary part.
TEST(zgemm, signs_of_nan) {
  const double q = nan_value, other = std::nan("2");
  for (const kernels& k_of_level : levels()) {
    if (k_of_level.number > sse3) break;
    const bool negated = k_of_level.number != sse3;
    const auto result = [&](index k, cplx alpha, cplx beta, cplx c) {
      const cplx a(1, 0), b(1, 1);
      k_of_level.zgemm(N, N, 1, 1, k, alpha, {&a, 1}, {&b, 1}, beta, {&c, 1});
      return c;
    };
    const cplx product = result(1, {1, q}, {0, 0}, {5, 6}), scaled = result(0, {1, 0}, {2, q}, {5, 6});
    EXPECT_TRUE(same_bits(product, negated ? cplx(-q, -q) : cplx(q, q))) << k_of_level.level;
    EXPECT_TRUE(same_bits(scaled, cplx(negated ? -q : q, q))) << k_of_level.level;
    EXPECT_TRUE(same_bits(result(1, {0, 0}, {2, q}, {5, 6}), scaled)) << k_of_level.level;
    EXPECT_TRUE(same_bits(result(1, {0, 0}, {2, 0}, {q, other}), negated ? cplx(other, other) : cplx(q, q)));

    // In sums over a column of A it is the factor from B that keeps the sign of its NaN, where beta is 0 that from A.
    const cplx ones[] = {{1, 0}, {1, 0}}, nans[] = {{1, q}, {1, q}};
    cplx added[2] = {}, stored[2] = {};
    k_of_level.zgemm(T, T, 2, 1, 1, cplx(1), {ones, 1}, {nans, 1}, cplx(1), {added, 2});
    k_of_level.zgemm(C, T, 2, 1, 1, cplx(1), {nans, 1}, {ones, 1}, cplx(0), {stored, 2});
    EXPECT_TRUE(same_bits(added[0], cplx(q, q)) && same_bits(stored[0], cplx(-q, -q))) << k_of_level.level;
    cplx one = {};
    k_of_level.zgemm(T, T, 1, 1, 0, {1, q}, {ones, 1}, {ones, 1}, cplx(1), {&one, 1});
    EXPECT_TRUE(same_bits(one, cplx(negated ? -q : q, q))) << k_of_level.level;
  }
}

}  // namespace ruv::test
