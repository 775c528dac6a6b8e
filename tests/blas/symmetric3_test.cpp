// Rank updates and symmetric products on both sides of every block size, with and without work space. All numbers are
// small integers: whatever the order of a sum, the result must be equal to that of a plain loop. Everything that must
// not be read is NaN.
#include <string>

#include "core/blas.h"
#include "ruvalis.h"
#include "support/judge.h"
#include "support/memory.h"

namespace ruv::test {
namespace {

double times(double x, double y) { return x * y; }
cplx times(cplx x, cplx y) { return {x.re * y.re - x.im * y.im, x.re * y.im + x.im * y.re}; }
double mirror(double x, bool) { return x; }
cplx mirror(cplx x, bool conjugated) { return conjugated ? cplx{x.re, -x.im} : x; }
double real(double x) { return x; }
double real(cplx x) { return x.re; }

template <class T>
struct grid {
  index rows, columns, ld;
  std::vector<T> data;
  grid(index rows, index columns) : rows(rows), columns(columns), ld(rows + 3), data(ld * columns, nan_of<T>) {}
  T& operator()(index i, index j) { return data[i + j * ld]; }
  operator matrix<T>() { return {data.data(), ld}; }
  operator matrix<const T>() { return {data.data(), ld}; }
};
template <class T>
grid<T> integers(random_numbers& numbers, index rows, index columns) {
  grid<T> g(rows, columns);
  for (index j = 0; j < columns; ++j)
    for (index i = 0; i < rows; ++i)
      g(i, j) = number<T>(std::floor(4 * numbers.real()), std::floor(4 * numbers.real()));
  return g;
}
template <class T>
grid<T> transposed(grid<T>& a) {
  grid<T> t(a.columns, a.rows);
  for (index j = 0; j < a.columns; ++j)
    for (index i = 0; i < a.rows; ++i) t(j, i) = a(i, j);
  return t;
}
// c := c + factor a b
template <class T>
void add_product(grid<T>& c, T factor, grid<T>& a, grid<T>& b) {
  for (index j = 0; j < c.columns; ++j)
    for (index l = 0; l < a.columns; ++l) {
      const T t = times(factor, b(l, j));
      for (index i = 0; i < c.rows; ++i) c(i, j) = c(i, j) + times(a(i, l), t);
    }
}
template <class T>
testing::AssertionResult equal(grid<T>& got, grid<T>& want) {
  for (index j = 0; j < want.columns; ++j)
    for (index i = 0; i < want.ld; ++i) {
      const T x = got(i, j), y = want(i, j);
      if (!(x == y) && !same_bits(x, y))
        return testing::AssertionFailure() << "(" << i << ", " << j << "): " << x << ", not " << y;
    }
  return testing::AssertionSuccess();
}

// Runs a call, without work space if asked to, and counts the reports of missing memory.
template <class Call>
int reports(bool refused, Call call) {
  if (!refused) return call(), 0;
  RUV_Free_Buffers();
  testing::internal::CaptureStdout();
  {
    const memory_refused none;
    call();
  }
  const std::string said = testing::internal::GetCapturedStdout();
  int count = 0;
  for (std::size_t at = 0; (at = said.find("Not enough work memory", at)) != said.npos; ++at) ++count;
  return count;
}

template <class T>
struct update {
  const char* name;
  bool hermitian, two_factors, wants_memory;
  void (*run)(uplo, op, index n, index k, T alpha, matrix<const T> a, matrix<const T> b, T beta, matrix<T> c);
};
const update<double> real_updates[] = {
    {"dsyrk", false, false, false,
     [](auto half, auto o, auto n, auto k, auto alpha, auto a, auto, auto beta, auto c) {
       herk(half, o, n, k, alpha, a, beta, c);
     }},
    {"dsyr2k", false, true, false, her2k},
};
const update<cplx> complex_updates[] = {
    {"zherk", true, false, false,
     [](auto half, auto o, auto n, auto k, auto alpha, auto a, auto, auto beta, auto c) {
       herk(half, o, n, k, alpha.re, a, beta.re, c);
     }},
    {"zsyrk", false, false, true,
     [](auto half, auto o, auto n, auto k, auto alpha, auto a, auto, auto beta, auto c) {
       syrk(half, o, n, k, alpha, a, beta, c);
     }},
    {"zher2k", true, true, false,
     [](auto half, auto o, auto n, auto k, auto alpha, auto a, auto b, auto beta, auto c) {
       her2k(half, o, n, k, alpha, a, b, beta.re, c);
     }},
    {"zsyr2k", false, true, false, syr2k},
};

template <class T>
void check(const update<T>& u, uplo half, bool plain, index n, index k, T beta, bool refused) {
  random_numbers numbers;
  const T alpha = number<T>(2, u.hermitian && !u.two_factors ? 0 : -1);
  grid<T> a = integers<T>(numbers, n, k), b = u.two_factors ? integers<T>(numbers, n, k) : a;
  grid<T> c(n, n), sum(n, n);
  for (index j = 0; j < n; ++j)
    for (index i = 0; i < n; ++i) {
      if (half == uplo::upper ? i > j : i < j) continue;
      if (!(beta == T(0))) c(i, j) = number<T>(numbers.real() > 0 ? 3 : -2, 1);
      sum(i, j) = beta == T(0) ? T(0) : times(beta, u.hermitian && i == j ? T(real(c(i, j))) : c(i, j));
    }
  const auto mirrored = [&](grid<T>& x) {
    grid<T> t = transposed(x);
    for (T& e : t.data) e = mirror(e, u.hermitian);
    return t;
  };
  grid<T> bt = mirrored(b), at = mirrored(a);
  add_product(sum, alpha, a, bt);
  if (u.two_factors) add_product(sum, mirror(alpha, u.hermitian), b, at);
  for (index j = 0; j < n; ++j)
    for (index i = 0; i < n; ++i)
      if (half == uplo::upper ? i > j : i < j) c(i, j) = sum(i, j) = T(77);  // not to be written

  const op turned = u.hermitian ? op::conj_trans : op::trans;
  const auto call = [&](grid<T>& x, grid<T>& y) {
    return reports(refused, [&] { u.run(half, plain ? op::none : turned, n, k, alpha, x, y, beta, c); });
  };
  EXPECT_EQ(plain ? call(a, b) : call(at, bt), refused && u.wants_memory);
  EXPECT_TRUE(equal(c, sum)) << u.name << (half == uplo::upper ? " upper " : " lower ")
                             << (plain ? "plain " : "turned ") << n << " x " << k << (refused ? " refused" : "");
}

template <class T, class Updates>
void check_all(const Updates& updates, std::initializer_list<std::pair<index, index>> sizes, bool refused = false) {
  for (const update<T>& u : updates)
    for (const auto& [n, k] : sizes)
      for (const uplo half : {uplo::upper, uplo::lower})
        for (const bool plain : {true, false})
          for (const T beta : {T(0), T(-3)})
            if (!refused || u.wants_memory) check(u, half, plain, n, k, beta, refused);
}

TEST(symmetric3, rank_updates_on_both_sides_of_every_block_size) {
  check_all<double>(real_updates, {{3, 40},
                                   {7, 300},
                                   {8, 17},
                                   {9, 260},
                                   {16, 33},
                                   {23, 129},
                                   {33, 31},
                                   {66, 70},
                                   {131, 129},
                                   {150, 16},
                                   {300, 5},
                                   {519, 35}});
  check_all<cplx>(complex_updates, {{1, 1}, {7, 33}, {31, 40}, {33, 77}, {65, 18}, {130, 5}, {259, 3}});
}

TEST(symmetric3, rank_updates_without_work_space) { check_all<cplx>(complex_updates, {{1, 3}, {6, 9}, {7, 30}}, true); }

template <class T>
struct product {
  const char* name;
  bool hermitian;
  void (*run)(side, uplo, index m, index n, T alpha, matrix<const T> a, matrix<const T> b, T beta, matrix<T> c);
};
const product<double> dsymm{"dsymm", false, hemm};
const product<cplx> zhemm{"zhemm", true, hemm}, zsymm{"zsymm", false, symm};

template <class T>
void check(const product<T>& p, side at, uplo half, index order, index other, T beta, bool refused) {
  random_numbers numbers;
  const bool left = at == side::left;
  const index m = left ? order : other, n = left ? other : order;
  const T alpha = number<T>(2, -1);
  grid<T> a(order, order), full(order, order), b = integers<T>(numbers, m, n), c(m, n), sum(m, n);
  for (index j = 0; j < order; ++j)
    for (index i = 0; i <= j; ++i) {
      const T x = number<T>(std::floor(4 * numbers.real()), i == j && p.hermitian ? 0 : std::floor(4 * numbers.real()));
      full(i, j) = x, full(j, i) = mirror(x, p.hermitian);
      (half == uplo::upper ? a(i, j) : a(j, i)) = half == uplo::upper ? full(i, j) : full(j, i);
      if (i == j && p.hermitian) a(i, i) = number<T>(real(x), nan_value);
    }
  for (index j = 0; j < n; ++j)
    for (index i = 0; i < m; ++i) {
      if (!(beta == T(0))) c(i, j) = number<T>(i % 5, j % 3);
      sum(i, j) = beta == T(0) ? T(0) : times(beta, c(i, j));
    }
  if (left)
    add_product(sum, alpha, full, b);
  else
    add_product(sum, alpha, b, full);
  EXPECT_EQ(reports(refused, [&] { p.run(at, half, m, n, alpha, a, b, beta, c); }), refused);
  EXPECT_TRUE(equal(c, sum)) << p.name << (left ? " left " : " right ") << (half == uplo::upper ? "upper " : "lower ")
                             << m << " x " << n << (refused ? " refused" : "");
}
template <class T>
void check_all(const product<T>& p, std::initializer_list<std::pair<index, index>> sizes, bool refused) {
  for (const auto& [order, other] : sizes)
    for (const side at : {side::left, side::right})
      for (const uplo half : {uplo::upper, uplo::lower})
        for (const T beta : {T(0), T(-3)}) check(p, at, half, order, other, beta, refused);
}

// Blocks of 128 and 256, halves above 512 and again above 1024, panels of 1000 and 5000.
TEST(symmetric3, products_on_both_sides_of_every_block_size) {
  check_all(dsymm, {{1, 4}, {130, 6}, {257, 9}, {513, 4}, {1030, 3}, {5, 5003}}, false);
  check_all(zhemm, {{1, 4}, {128, 5}, {257, 6}}, false);
  check_all(zsymm, {{1, 4}, {130, 6}, {257, 5}, {515, 3}, {5, 5003}}, false);
}

TEST(symmetric3, products_without_work_space) {
  for (const index order : {1, 2, 3, 4, 5, 6, 25, 40}) {
    check_all(dsymm, {{order, 3}}, true);
    check_all(zhemm, {{order, 3}}, true);
    check_all(zsymm, {{order, 3}}, true);
  }
}

}  // namespace
}  // namespace ruv::test
