// Eigenvalues of matrix pairs in another order.
#include "lapack/generalized/sylvester.h"
#include "support/pairs.h"

namespace ruv::test {

using generalized_schur = generalized<cplx>;
using generalized_real = generalized<double>;

// Every eigenvalue goes to its new place, whatever the sizes of the two matrices.
TEST_F(generalized_schur, eigenvalues_moved) {
  const int n = 6, yes = 1;
  for (const auto& [a_size, b_size] :
       {std::pair{1., 1.}, {0x1p-60, 1.}, {0x1p60, 1.}, {0x1p-600, 0x1p-600}, {0x1p700, 0x1p-900}})
    for (const auto& [from, to] : {std::pair{1, n}, {n, 1}, {2, 5}, {5, 4}, {3, 3}}) {
      SCOPED_TRACE(testing::Message() << a_size << ' ' << b_size << ", " << from << " to " << to);
      const dense<cplx> some = upper(random(n, n)), other = upper(random(n, n));
      const dense<cplx> a =
          dense(n, n, [&](index i, index j) { return mul(a_size, i == j ? cplx(i + 1.0, 0.5) : some(i, j)); });
      const dense<cplx> b = dense(n, n, [&](index i, index j) { return mul(b_size, i == j ? cplx(1) : other(i, j)); });
      const dense<cplx> one = dense(n, n, [](index i, index j) { return cplx(i == j); });
      const argument<cplx> s(a, CblasColMajor), t(b, CblasColMajor), q(one, CblasColMajor), z(one, CblasColMajor);
      int place = to, info = 99;
      ztgexc(&yes, &yes, &n, s, &s.ld, t, &t.ld, q, &q.ld, z, &z.ld, &from, &place, &info);
      ASSERT_EQ(info, 0);
      EXPECT_EQ(place, from < to ? to - 1 : to);
      EXPECT_TRUE(orthonormal(q.now()));
      EXPECT_TRUE(orthonormal(z.now()));
      EXPECT_TRUE(equivalent(q.now(), s.now(), z.now(), a));
      EXPECT_TRUE(equivalent(q.now(), t.now(), z.now(), b));
      std::vector<int> order{1, 2, 3, 4, 5, 6};
      order.erase(order.begin() + from - 1), order.insert(order.begin() + to - 1, from);
      for (int i = 0; i < n; ++i) {
        const wide_complex value = widen(s.now()(i, i)) / wide(a_size) / (widen(t.now()(i, i)) / wide(b_size));
        EXPECT_LT(std::abs(value - wide_complex(order[i], 0.5)), 1e-10L) << i;
        for (int j = 0; j < i; ++j) ASSERT_TRUE(s.now()(i, j) == cplx(0) && t.now()(i, j) == cplx(0));
      }
    }

  // What cannot be exchanged stays as it is.
  const dense<cplx> a = dense(2, 2, [](index i, index j) {
    return i > j ? cplx(0) : i < j ? nan_of<cplx> : cplx(i + 1.0);
  });
  const argument<cplx> s(a, CblasColMajor), t(upper(random(2, 2)), CblasColMajor);
  const int no = 0, two = 2, from = 1;
  int to = 2, info = 99;
  ztgexc(&no, &no, &two, s, &s.ld, t, &t.ld, nullptr, &yes, nullptr, &yes, &from, &to, &info);
  EXPECT_EQ(info, 1);
  EXPECT_EQ(to, 1);
  EXPECT_TRUE(s.kept_except(none));
  EXPECT_TRUE(t.kept_except(none));
}

// Real forms have blocks of order 2. That with the eigenvalues 6 and 7 falls apart when it is moved, and goes on as
// two.
TEST_F(generalized_real, blocks_moved) {
  const int n = 9, yes = 1, lwork = 4 * n + 16;
  struct block {
    int row, order;
    wide_complex value;
  };
  const std::vector<block> blocks{{1, 1, 1}, {2, 2, {2, 1}}, {4, 2, 6.5L}, {6, 1, 3}, {7, 2, {4, 2}}, {9, 1, 5}};
  const dense<double> diagonal = dense(n, n, [&](index i, index j) -> double {
    for (const auto& [row, order, value] : blocks) {
      const double re = narrow(value.real()), im = narrow(value.imag());
      if (i + 1 >= row && i + 1 < row + order && j + 1 >= row && j + 1 < row + order)
        return i == j ? re : im == 0 ? 0.5 : i < j ? 4 * im : -im / 4;
    }
    return i > j ? 0 : nan_value;
  });
  for (const auto& [a_size, b_size] : {std::pair{1., 1.}, {0x1p-60, 1.}, {0x1p60, 1.}, {0x1p-600, 0x1p-600}})
    for (const auto& [from, to] : {std::pair{0, 5}, {5, 0}, {1, 4}, {4, 1}, {2, 4}, {2, 5}, {2, 0}, {3, 1}, {3, 3}}) {
      SCOPED_TRACE(testing::Message() << a_size << ' ' << b_size << ", " << from << " to " << to);
      const dense<double> some = random(n, n), other = random(n, n);
      const dense<double> a = dense(n, n, [&](index i, index j) {
        return a_size * (diagonal(i, j) == diagonal(i, j) ? diagonal(i, j) : some(i, j));
      });
      const dense<double> b = dense(n, n, [&](index i, index j) {
        return b_size * (i == j ? 1 : diagonal(i, j) == diagonal(i, j) ? 0 : other(i, j));
      });
      const dense<double> one = dense(n, n, [](index i, index j) { return double(i == j); });
      const argument<double> s(a, CblasColMajor), t(b, CblasColMajor), q(one, CblasColMajor), z(one, CblasColMajor);
      const guarded<double> work(lwork);
      // Either row of a block names it.
      int first = blocks[from].row + blocks[from].order - 1, last = blocks[to].row + blocks[to].order - 1, info = 99;
      dtgexc(&yes, &yes, &n, s, &s.ld, t, &t.ld, q, &q.ld, z, &z.ld, &first, &last, work, &lwork, &info);
      ASSERT_EQ(info, 0);
      EXPECT_EQ(first, blocks[from].row);
      EXPECT_TRUE(orthonormal(q.now()));
      EXPECT_TRUE(orthonormal(z.now()));
      EXPECT_TRUE(equivalent(q.now(), s.now(), z.now(), a));
      EXPECT_TRUE(equivalent(q.now(), t.now(), z.now(), b));

      std::vector<block> order = blocks;
      order.erase(order.begin() + from), order.insert(order.begin() + to, blocks[from]);
      const dense<double> form = s.now(), triangle = t.now();
      int row = 0;
      for (const auto& [was, size, value] : order) {
        EXPECT_TRUE(was != blocks[from].row || last == row + 1) << last;
        // The mean of the eigenvalues of a block is that of its diagonal elements, for T is diagonal there.
        wide_complex mean = 0;
        for (int i = row; i < row + size; ++i)
          mean += wide(form(i, i)) / a_size / (wide(triangle(i, i)) / b_size) / size;
        EXPECT_LT(std::abs(mean - value.real()), 1e-10L) << row;
        for (int j = row; j < row + size; ++j)
          for (int i = j + 1; i < n; ++i) {
            ASSERT_EQ(triangle(i, j), 0) << i << ' ' << j;
            ASSERT_TRUE(form(i, j) == 0 || (i == j + 1 && i < row + size)) << i << ' ' << j;
          }
        row += size;
      }
    }

  const dense<double> a =
      dense(3, 3, [&](index i, index j) { return i < 2 && j == 2 ? nan_value : diagonal(i + 1, j + 1); });
  const argument<double> s(a, CblasColMajor), t(upper(random(3, 3)), CblasColMajor);
  const guarded<double> work(lwork);
  const int no = 0, three = 3;
  int from = 1, to = 3, info = 99;
  dtgexc(&no, &no, &three, s, &s.ld, t, &t.ld, nullptr, &yes, nullptr, &yes, &from, &to, work, &lwork, &info);
  EXPECT_EQ(info, 1);
  EXPECT_EQ(to, 1);
  EXPECT_TRUE(s.kept_except(none));
  EXPECT_TRUE(t.kept_except(none));
}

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
          const sylvester_solution found = tgsyl(trans, s, starts);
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
      for (const hard_side chosen : {hard_side::look_ahead, hard_side::null_vector}) {
        const double apart = separation(chosen, posed(1, 1), starts) / values[order - 1];
        EXPECT_TRUE(apart > 1 - 1e-10 && apart < 8) << apart;
      }
    }

  const dense<double> same = upper(random(3, 3));
  const equation s{column_major(1, same), column_major(1, same), column_major(1, same),
                   column_major(1, same), column_major(1, same), column_major(1, same)};
  EXPECT_TRUE(tgsyl(op::none, s, guarded<int>(12)).perturbed);
}

}  // namespace ruv::test
