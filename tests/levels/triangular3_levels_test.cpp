// Products and solves with a triangle beside a matrix: which levels agree to the last bit, and exact inputs that tell
// their orders of summation apart.
#include <algorithm>
#include <string>

#include "levels/families.h"

namespace ruv::test {
namespace {

constexpr op none = op::none, trans = op::trans, conj_trans = op::conj_trans;
constexpr uplo upper = uplo::upper, lower = uplo::lower;
constexpr diag unit = diag::unit, read = diag::non_unit;
constexpr side left = side::left, right = side::right;
enum class task { multiply, solve };

// A triangle and the matrix beside it, whose rows (on the left) or columns (on the right) are its lines.
template <class T>
struct problem {
  task what;
  side at;
  uplo half;
  op o;
  diag d;
  index lines, length;
  index shift = 0;         // of B, in doubles from a boundary of 32 bytes
  bool subnormal = false;  // one element of the diagonal: then nothing is solved by blocks
  T alpha = T(1);
  std::vector<T> a = std::vector<T>(lines * lines, T(0));
  std::vector<double> memory = std::vector<double>((lines * length * sizeof(T) + 40) / sizeof(double), 0.0);

  index rows() const { return at == left ? lines : length; }
  index columns() const { return at == left ? length : lines; }
  T* b() {
    const auto start = reinterpret_cast<std::uintptr_t>(memory.data());
    return reinterpret_cast<T*>((start + 31) / 32 * 32) + shift;
  }
  T& of_b(index line, index along) { return b()[at == left ? line + along * lines : along + line * length]; }
  // What line k contributes to line i.
  T& factor(index i, index k) { return (at == left) == (o == none) ? a[i + k * lines] : a[k + i * lines]; }
  bool takes_from_before() const { return (half == lower) == ((at == left) == (o == none)); }

  void run(const kernels& k) {
    const index m = rows(), n = columns();
    if constexpr (std::is_same_v<T, double>)
      (what == task::solve ? k.dtrsm : k.dtrmm)(at, half, o, d, m, n, alpha, {a.data(), lines}, {b(), m});
    else
      (what == task::solve ? k.ztrsm : k.ztrmm)(at, half, o, d, m, n, alpha, {a.data(), lines}, {b(), m});
  }
};

// The orders are such that no product of whole blocks is needed.
template <class T>
void expect_families(task what, std::initializer_list<side> sides, std::vector<index> orders, bool subnormal,
                     const std::string& letters) {
  test::expect_families(letters, [&](const kernels& k, level_results& results) {
    random_numbers numbers;
    for (const side at : sides)
      for (const uplo half : {upper, lower})
        for (const op o : {none, trans, conj_trans})
          for (const diag d : {unit, read})
            for (const index order : orders)
              for (const index length : {1, 2, 7, 13})
                for (const index shift : {0, 1}) {
                  if (subnormal && d == unit) continue;
                  problem<T> p{what, at, half, o, d, order, length, shift, subnormal, number<T>(0.7, 0.1)};
                  numbers.fill(p.a);
                  for (index i = 0; i < order * length; ++i) p.b()[i] = numbers.next<T>();
                  if (subnormal) p.factor(order / 2, order / 2) = T(0x1p-1074);
                  p.run(k);
                  add(results, p.b(), order * length);
                }
  });
}

TEST(triangular3, families_of_levels) {
  expect_families<double>(task::multiply, {left}, {1, 6, 13, 64}, false, "cdddcba");
  expect_families<double>(task::multiply, {right}, {1, 5, 8}, false, "bbbbbba");
  expect_families<double>(task::solve, {left}, {1, 3, 4, 8, 20, 32}, false, "bbbbbba");
  expect_families<double>(task::solve, {right}, {1, 5, 20, 64}, false, "bbbbbba");
  expect_families<double>(task::solve, {left, right}, {1, 9, 20, 70}, true, "cdddcba");
  expect_families<cplx>(task::multiply, {left, right}, {1, 3, 6, 13, 32}, false, "cccccba");
  expect_families<cplx>(task::solve, {left, right}, {1, 3, 5, 13, 32}, false, "cccccba");
  expect_families<cplx>(task::solve, {left, right}, {1, 9, 20, 70}, true, "cccccba");
}

// What becomes of one element of a line that takes neighbours on one side, whose elements are all `others`, with the
// factors given by ascending number. Lines on its other side have no ties.
template <class T>
T outcome(const kernels& k, problem<T> p, index along, T start, const std::vector<T>& factors, T others = T(1),
          T own_factor = T(1)) {
  const index n = factors.size(), line = p.takes_from_before() ? n : p.lines - 1 - n;
  const auto stored = [&](T x) { return p.o == conj_trans ? conjugate(x) : x; };
  std::fill_n(p.b(), p.lines * p.length, others);
  for (index s = 0; s < p.length; ++s) p.of_b(line, s) = start;
  for (index i = 0; i < p.lines; ++i) p.factor(i, i) = T(1);
  p.factor(line, line) = stored(own_factor);
  if (p.subnormal) {
    const index free = p.takes_from_before() ? p.lines - 1 : 0;
    p.factor(free, free) = T(0x1p-1074);
  }
  for (index i = 0; i < n; ++i) p.factor(line, p.takes_from_before() ? i : line + 1 + i) = stored(factors[i]);
  p.run(k);
  return p.of_b(line, along);
}

constexpr double K = 0x1p53;

struct order {
  problem<double> p;
  double start;
  std::vector<double> factors;
  std::vector<double> expected;  // from compat to avx2
};

TEST(triangular3, orders_of_real_sums) {
  constexpr task multiply = task::multiply, solve = task::solve;
  const std::vector<double> eight = {K, 1, 0, 0, 0, 0, 0, -K, 0}, lanes = {K, 1, 1, 0, -K, 0, 0, 0, 0},
                            late = {1, K, 0, -K, 0, 0, 0, 0, 0}, three = {K, 1, -K};
  const order cases[] = {
      // The rows of a pair take each other, then the others in lanes. Some levels wait for a boundary of B.
      {{multiply, left, lower, none, unit, 10, 2}, 0, lanes, {1, 1, 1, 1, 1, 2, 2}},
      {{multiply, left, upper, trans, unit, 10, 2}, 0, lanes, {1, 1, 1, 1, 1, 2, 2}},
      {{multiply, left, upper, trans, unit, 10, 2, 1}, 0, late, {1, 0, 0, 0, 1, 1, 1}},
      {{multiply, left, lower, none, unit, 10, 2, 1}, 0, late, {1, 1, 1, 1, 1, 1, 1}},
      // It is that of the second column of two.
      {{multiply, left, upper, trans, unit, 11, 2}, 0, {1, K, 0, -K, 0, 0, 0, 0, 0, 0}, {1, 0, 0, 0, 1, 1, 1}},
      {{multiply, left, upper, trans, unit, 11, 2, 1}, 0, {1, K, 0, -K, 0, 0, 0, 0, 0, 0}, {1, 1, 1, 1, 1, 1, 1}},
      // On the right columns are added one by one, upwards except in this case:
      {{multiply, right, lower, trans, unit, 4, 1}, 0, {-K, 1, K}, {0, 0, 0, 0, 0, 0, 0}},
      {{multiply, right, upper, none, unit, 4, 1}, 0, {-K, 1, K}, {1, 1, 1, 1, 1, 1, 1}},

      // Even and odd terms of solved rows.
      {{solve, left, upper, none, unit, 8, 1}, 1, {0, 0, 0, 1, K, 1, -K}, {-1, -1, -1, -1, -1, -1, -1}},
      // The third of four rows takes the second before the first where steps are fused.
      {{solve, left, lower, none, unit, 4, 1}, 2 * K, {1, 2 * K}, {0, 0, 0, 0, 0, 0, -1}},
      {{solve, left, lower, none, unit, 3, 1}, 2 * K, {1, 2 * K}, {0, 0, 0, 0, 0, 0, 0}},
      // On the right columns go one by one here too.
      {{solve, right, upper, none, read, 4, 1}, 0, three, {0, 0, 0, 0, 0, 0, 0}},
      {{solve, right, lower, none, read, 4, 1}, 0, three, {0, 0, 0, 0, 0, 0, 0}},
      {{solve, right, lower, trans, read, 4, 1}, 0, three, {0, 0, 0, 0, 0, 0, 0}},
      {{solve, right, upper, trans, read, 4, 1}, 0, three, {-1, -1, -1, -1, -1, -1, -1}},

      // Without blocks.
      {{solve, left, upper, trans, read, 11, 1, 0, true}, 0, eight, {-1, -1, -1, -1, -1, 0, 0}},
      {{solve, left, upper, trans, read, 11, 1, 1, true}, 0, eight, {-1, 0, 0, 0, -1, 0, 0}},
      {{solve, left, lower, trans, read, 11, 1, 1, true}, 0, eight, {-1, 0, 0, 0, -1, 0, 0}},
      {{solve, left, upper, none, read, 5, 1, 0, true}, 0, three, {-1, -1, -1, -1, -1, -1, -1}},
      {{solve, right, lower, none, read, 5, 1, 0, true}, 0, three, {0, 0, 0, 0, 0, 0, 0}},
      {{solve, right, upper, trans, read, 5, 1, 0, true}, 0, three, {-1, -1, -1, -1, -1, -1, -1}},
  };
  for (const kernels& k : levels())
    for (std::size_t c = 0; c < std::size(cases); ++c)
      EXPECT_EQ(outcome(k, cases[c].p, 0, cases[c].start, cases[c].factors), cases[c].expected[k.number])
          << "case " << c << ", " << k.level;
}

TEST(triangular3, orders_of_complex_sums) {
  const std::vector<cplx> product = {cplx(-K), cplx(0), cplx(1), cplx(K), cplx(-K), cplx(1), cplx(1), cplx(0),
                                     cplx(0),  cplx(0), cplx(1), cplx(1), cplx(1),  cplx(K), cplx(0)},
                          solution = {cplx(K), cplx(1), cplx(1), cplx(1),  cplx(1), cplx(0),
                                      cplx(1), cplx(1), cplx(1), cplx(-K), cplx(1), cplx(1)};
  const struct {
    uplo half;
    op o;
    // On the left, and on the right the fourth and the last of five rows.
    struct {
      double left, fourth, last;
    } multiplied[3];  // below avx, at avx and at avx2
    // On the left the last of an odd order, the first of the last four, and without blocks; on the right as above.
    struct {
      double odd, four, plain, fourth, last;
    } solved[3];
  } cases[] = {
      {upper,
       none,
       {{6, 6, 4}, {7, 0, 2}, {7, 0, 2}},
       {{-7, -2, -9, -2, -7}, {-6, -4, -9, -4, -6}, {-5, -4, -9, -4, -5}}},
      {lower,
       none,
       {{6, 6, 4}, {7, 0, 3}, {7, 0, 2}},
       {{-7, -2, -2, -2, -2}, {-6, -4, -2, -4, -4}, {-5, -4, -2, -4, -4}}},
      {upper,
       trans,
       {{6, 6, 4}, {7, 0, 3}, {7, 0, 2}},
       {{-7, -2, -7, -2, -2}, {-6, -4, -6, -4, -4}, {-8, -4, -8, -4, -4}}},
      {lower,
       trans,
       {{6, 6, 4}, {7, 0, 3}, {7, 0, 2}},
       {{-7, -2, -7, -2, -2}, {-6, -4, -6, -4, -6}, {-8, -4, -8, -4, -5}}},
      {upper,
       conj_trans,
       {{6, 6, 6}, {7, 0, 2}, {7, 0, 2}},
       {{-2, -2, -2, -2, -2}, {-8, -4, -8, -4, -4}, {-8, -4, -8, -4, -4}}},
      {lower,
       conj_trans,
       {{6, 6, 6}, {7, 0, 2}, {7, 0, 2}},
       {{-2, -2, -2, -2, -2}, {-8, -4, -8, -4, -5}, {-8, -4, -8, -4, -5}}},
  };
  for (const kernels& k : levels()) {
    const int form = k.number < avx ? 0 : k.number - avx + 1;
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << k.level << ", half " << static_cast<int>(c.half) << ", op "
                                      << static_cast<int>(c.o));
      const auto multiplied = [&](side at, index length, index along) {
        const problem<cplx> p{task::multiply, at, c.half, c.o, unit, 16, length};
        std::vector<cplx> factors = product;  // in the order in which lines are finished
        if (p.takes_from_before()) std::reverse(factors.begin(), factors.end());
        return outcome(k, p, along, cplx(0), factors).re;
      };
      EXPECT_EQ(multiplied(left, 1, 0), c.multiplied[form].left);
      EXPECT_EQ(multiplied(right, 5, 3), c.multiplied[form].fourth);
      EXPECT_EQ(multiplied(right, 5, 4), c.multiplied[form].last);
      const auto solved = [&](side at, index order, index length, index along, bool subnormal = false) {
        return outcome(k, {task::solve, at, c.half, c.o, read, order, length, 0, subnormal}, along, cplx(0), solution)
            .re;
      };
      EXPECT_EQ(solved(left, 13, 1, 0), c.solved[form].odd);
      EXPECT_EQ(solved(left, 16, 1, 0), c.solved[form].four);
      EXPECT_EQ(solved(left, 14, 1, 0, true), c.solved[form].plain);
      EXPECT_EQ(solved(right, 13, 5, 3), c.solved[form].fourth);
      EXPECT_EQ(solved(right, 13, 5, 4), c.solved[form].last);
    }
  }
}

// Among four unknowns that are solved together some subtract the one before them apart from the rest.
TEST(triangular3, neighbours_apart) {
  for (const kernels& k : levels())
    for (const op o : {none, trans, conj_trans})
      for (const uplo half : {upper, lower})
        for (const diag d : {unit, read})
          for (const int before : {2, 3}) {
            const problem<cplx> p{task::solve, left, half, o, d, 4, 1};
            std::vector<cplx> factors = {cplx(0), cplx(-1e16), cplx(1e16)};
            factors.erase(factors.begin(), factors.end() - before);
            if (!p.takes_from_before()) std::reverse(factors.begin(), factors.end());
            EXPECT_EQ(outcome(k, p, 0, cplx(1), factors), cplx(d == unit || (before == 2 && p.takes_from_before())))
                << k.level << ", op " << static_cast<int>(o) << ", unknown " << before;
          }
}

// Of a complex product's two factors the one that leads shows in the last bit at avx2. `a` marks the products that the
// element of the triangle leads: with a line itself, where its diagonal is read, then with the others by number.
TEST(triangular3, leading_factors) {
  constexpr task multiply = task::multiply, solve = task::solve;
  const struct {
    problem<cplx> p;
    std::string leads;
  } cases[] = {
      {{multiply, left, upper, none, read, 7, 1}, "b bbbbba"},
      {{multiply, left, lower, none, read, 7, 1}, "b aaabbb"},
      {{multiply, left, lower, none, unit, 7, 1}, " aaaabb"},
      {{multiply, left, upper, trans, read, 7, 1}, "b aaabbb"},
      {{multiply, left, lower, trans, unit, 7, 1}, " bbbaaa"},
      {{multiply, left, upper, conj_trans, read, 7, 1}, "b baabbb"},
      {{multiply, left, lower, conj_trans, read, 7, 1}, "b bbbbbb"},
      {{multiply, right, upper, none, read, 6, 5}, "a bbbbb"},
      {{multiply, right, lower, none, read, 6, 5}, "a aaaab"},
      {{multiply, right, upper, trans, read, 6, 5}, "a bbbbb"},
      {{multiply, right, lower, conj_trans, read, 6, 5}, "b bbbbb"},

      {{solve, left, lower, none, unit, 7, 1}, " bbbbbb"},
      {{solve, left, upper, trans, unit, 7, 1}, " aaaaaa"},
      {{solve, left, upper, conj_trans, unit, 7, 1}, " bbbbbb"},
      {{solve, left, lower, none, unit, 6, 1}, " bbbba"},
      {{solve, left, lower, trans, unit, 6, 1}, " abbbb"},
      {{solve, left, lower, conj_trans, unit, 6, 1}, " bbbbb"},
      {{solve, right, upper, none, unit, 6, 4}, " aaaaa"},
      {{solve, right, lower, none, unit, 6, 4}, " aaaab"},
      {{solve, right, upper, conj_trans, unit, 6, 4}, " aaaab"},
      {{solve, right, lower, conj_trans, unit, 6, 4}, " bbbbb"},
      {{solve, right, upper, none, unit, 6, 1}, " aaaab"},
      {{solve, right, upper, trans, unit, 6, 1}, " bbbbb"},
      {{solve, right, upper, none, unit, 5, 1}, " aaaa"},
      {{solve, right, upper, none, unit, 4, 1}, " bbb"},
  };
  constexpr double p = 1 + 0x1p-30;
  const cplx a(p, p), b(p, -p);  // the imaginary part of a b is rounded to -2^-60, that of b a to 2^-60
  for (const kernels& k : levels())
    for (const auto& c : cases) {
      const bool fused = k.level == std::string("avx2");
      const auto lead = [&](cplx x) {
        const double expected = fused ? 0x1p-60 : 0;
        EXPECT_EQ(std::fabs(x.im), expected);
        return !fused || (x.im < 0) == (c.p.what == multiply) ? 'a' : 'b';
      };
      std::string found, want = c.leads;
      std::vector<cplx> factors(c.p.lines - 1, cplx(0));
      if (c.p.d == read) found += lead(outcome(k, c.p, 0, b, factors, b, a));
      found += ' ';
      for (cplx& f : factors) f = a, found += lead(outcome(k, c.p, 0, cplx(0), factors, b)), f = cplx(0);
      if (!fused) std::replace(want.begin(), want.end(), 'b', 'a');
      EXPECT_EQ(found, want) << k.level << ", case " << &c - cases;
    }
}

}  // namespace
}  // namespace ruv::test
