// The generalized Sylvester equation, and what it tells of the eigenvalues in a form of two blocks.
#include "lapack/generalized/generalized.h"
#include "lapack/generalized/sylvester.h"
#include "support/pairs.h"

namespace ruv::test {

using generalized_real = generalized<double>;

// The equation of two pairs, with blocks of order 2 and without, and how far apart they are.
TEST_F(generalized_real, sylvester_equations) {
  const auto form = [&](index n, double shift, index pairs) {
    const dense<double> some = upper(random(n, n));
    return dense(n, n, [&](index i, index j) {
      return i == j ? shift + some(i, i) / 4 : i == j + 1 && j % 3 == pairs ? -some(j, i) : some(i, j);
    });
  };
  struct equation {
    argument<double> a, b, c, d, e, f;
    operator sylvester() const {
      const auto in = [](const argument<double>& x) { return matrix<double>{x, x.ld}; };
      return {c.now().rows, c.now().columns, in(a), in(b), in(c), in(d), in(e), in(f)};
    }
  };
  const auto column_major = [](double size, const dense<double>& x) {
    return argument<double>(scaled(size, x), CblasColMajor);
  };
  for (const auto& [m, n] : {std::pair{1, 1}, {1, 2}, {2, 1}, {2, 2}, {3, 2}, {2, 3}, {5, 9}, {12, 7}})
    for (const index pairs : {0, 1, 5}) {
      SCOPED_TRACE(testing::Message() << m << ' ' << n << ' ' << pairs);
      const dense<double> a = form(m, 3, pairs), b = form(n, -3, pairs), d = form(m, 1, 5), e = form(n, 1, 5),
                          c = random(m, n), f = random(m, n);
      const guarded<int> starts(m + n + 6);
      const auto posed = [&](double size, double sides) {
        return equation{column_major(size, a), column_major(size, b), column_major(sides, c),
                        column_major(size, d), column_major(size, e), column_major(sides, f)};
      };
      for (const bool overflowing : {false, true})
        for (const op trans : {op::none, op::trans}) {
          const double size = overflowing ? 0x1p-500 : 1, sides = overflowing ? 0x1p600 : 1;
          const equation s = posed(size, sides);
          const sylvester_solved found = tgsyl(trans, s, starts);
          EXPECT_FALSE(found.perturbed);
          EXPECT_TRUE(overflowing ? found.scale > 0 && found.scale < 1 : found.scale == 1);
          // As if the sizes had been 1.
          const wide by = size / (wide(sides) * found.scale);
          const auto r = dense(m, n, [&, x = s.c.now()](index i, index j) { return x(i, j) * by; });
          const auto l = dense(m, n, [&, x = s.f.now()](index i, index j) { return x(i, j) * by; });
          const auto sum = [&](wide factor, const auto& x, const auto& y) {
            return dense(m, n, [&](index i, index j) { return x(i, j) + factor * y(i, j); });
          };
          const auto t = [](const dense<double>& x) { return applied(CblasTrans, x); };
          const wide scale = 8 * (m + n) * (1 + largest(r) + largest(l));
          if (trans == op::none) {
            EXPECT_TRUE(near(sum(-1, multiplied(a, r), multiplied(l, b)), c, scale, 100));
            EXPECT_TRUE(near(sum(-1, multiplied(d, r), multiplied(l, e)), f, scale, 100));
          } else {
            EXPECT_TRUE(near(sum(1, multiplied(t(a), r), multiplied(t(d), l)), c, scale, 100));
            EXPECT_TRUE(near(sum(1, multiplied(r, t(b)), multiplied(l, t(e))), scaled(-1.0, f), scale, 100));
          }
        }

      // The least singular value of the equation, seen as one matrix.
      const int order = 2 * m * n, lwork = 20 * order, one = 1;
      const dense<double> whole = dense(order, order, [&](index row, index column) -> double {
        const index i = row % (m * n) % m, j = row % (m * n) / m, k = column % (m * n) % m, l = column % (m * n) / m;
        const bool lower = row >= m * n;
        if (column < m * n) return j == l ? (lower ? d : a)(i, k) : 0;
        return i == k ? -(lower ? e : b)(l, j) : 0;
      });
      const argument<double> z(whole, CblasColMajor);
      const guarded<double> values(order), work(lwork);
      std::vector<int> integers(8 * order);
      int info = 99;
      dgesdd("N", &order, &order, z, &z.ld, values, nullptr, &one, nullptr, &one, work, &lwork, integers.data(), &info);
      ASSERT_EQ(info, 0);
      const double least = values[order - 1];
      for (const hard_side chosen : {hard_side::look_ahead, hard_side::null_vector}) {
        const double apart = separation(chosen, posed(1, 1), starts) / least;
        EXPECT_TRUE(apart > 1 - 1e-10 && apart < 8) << apart;
      }

      // The same as two clusters of one pair, with what makes c and f the solution beside them.
      const int together = m + n;
      const auto joined = [&](const dense<double>& first, const dense<double>& second) {
        const auto right = multiplied(first, c), left = multiplied(f, second);
        return argument<double>(dense(together, together,
                                      [&, m = m](index i, index j) -> double {
                                        if (j < m) return i < m ? first(i, j) : 0;
                                        return i < m ? narrow(right(i, j - m) - left(i, j - m)) : second(i - m, j - m);
                                      }),
                                CblasColMajor);
      };
      const argument<double> whole_a = joined(a, b), whole_b = joined(d, e);
      const matrix<const double> a_all{whole_a, whole_a.ld}, b_all{whole_b, whole_b.ld};
      const cluster front{m, false};
      const guarded<double> space(2 * order);
      const guarded<int> marks(order + together + 6);
      const projections p = projections_of(front, together, a_all, b_all, space, marks);
      const auto expected = [](const dense<double>& x) {
        wide sum = 1;
        for (index j = 0; j < x.columns; ++j)
          for (index i = 0; i < x.rows; ++i) sum += wide(x(i, j)) * x(i, j);
        return narrow(1 / std::sqrt(sum));
      };
      EXPECT_NEAR(p.left, expected(c), 1e-12);
      EXPECT_NEAR(p.right, expected(f), 1e-12);
      const double by_length = separations_of(front, norm::frobenius, together, a_all, b_all, space, marks).from_others,
                   by_sums = separations_of(front, norm::one, together, a_all, b_all, space, marks).from_others;
      EXPECT_EQ(by_length, separation(hard_side::look_ahead, posed(1, 1), starts));
      EXPECT_TRUE(by_sums * std::sqrt(order) > least * (1 - 1e-10) && by_sums < 3 * least * std::sqrt(order))
          << by_sums;
      EXPECT_GT(separations_of(front, norm::one, together, a_all, b_all, space, marks).of_others, 0);
    }

  const dense<double> same = upper(random(3, 3));
  const equation s{column_major(1, same), column_major(1, same), column_major(1, same),
                   column_major(1, same), column_major(1, same), column_major(1, same)};
  EXPECT_TRUE(tgsyl(op::none, s, guarded<int>(12)).perturbed);
}

}  // namespace ruv::test
