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

// What becomes of one element of a line that takes neighbours on one side, whose elements are all 1, with the factors
// given by ascending number. Lines on its other side have no ties.
double outcome(const kernels& k, problem<double> p, double start, const std::vector<double>& factors) {
  const index n = factors.size(), line = p.takes_from_before() ? n : p.lines - 1 - n;
  std::fill_n(p.b(), p.lines * p.length, 1);
  for (index s = 0; s < p.length; ++s) p.of_b(line, s) = start;
  for (index i = 0; i < p.lines; ++i) p.factor(i, i) = 1;
  if (p.subnormal) {
    const index free = p.takes_from_before() ? p.lines - 1 : 0;
    p.factor(free, free) = 0x1p-1074;
  }
  for (index i = 0; i < n; ++i) p.factor(line, p.takes_from_before() ? i : line + 1 + i) = factors[i];
  p.run(k);
  return p.of_b(line, 0);
}

constexpr double K = 0x1p53;

struct order {
  problem<double> p;
  double start;
  std::vector<double> factors;
  std::vector<double> expected;  // from compat to avx2
};

TEST(triangular3, orders_of_sums) {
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
      EXPECT_EQ(outcome(k, cases[c].p, cases[c].start, cases[c].factors), cases[c].expected[k.number])
          << "case " << c << ", " << k.name;
}

}  // namespace
}  // namespace ruv::test
