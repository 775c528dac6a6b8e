// Eigenvalues of matrix pairs in another order.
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
      const dense<cplx> a = dense(n, n, [&, a_size = a_size](index i, index j) {
        return mul(a_size, i == j ? cplx(i + 1.0, 0.5) : some(i, j));
      });
      const dense<cplx> b =
          dense(n, n, [&, b_size = b_size](index i, index j) { return mul(b_size, i == j ? cplx(1) : other(i, j)); });
      const dense<cplx> one = identity<cplx>(n);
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
      const dense<double> a = dense(n, n, [&, a_size = a_size](index i, index j) {
        return a_size * (diagonal(i, j) == diagonal(i, j) ? diagonal(i, j) : some(i, j));
      });
      const dense<double> b = dense(n, n, [&, b_size = b_size](index i, index j) {
        return b_size * (i == j ? 1 : diagonal(i, j) == diagonal(i, j) ? 0 : other(i, j));
      });
      const dense<double> one = identity<double>(n);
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

// The Schur form of a pair, as it is and with the eigenvalues of the left half plane in front.
schur_form<double> gges(const dense<double>& a, const dense<double>& b, const char* sort, int& selected,
                        int (*select)(const double*, const double*, const double*)) {
  const int n = static_cast<int>(a.rows), lwork = n ? std::max(8 * n, 6 * n + 16) : 1;
  const argument<double> s(a, CblasColMajor), t(b, CblasColMajor), vsl(a, CblasColMajor), vsr(a, CblasColMajor);
  const guarded<double> re(n), im(n), beta(n), work(lwork);
  const guarded<int> chosen(n);
  int info = 99;
  dgges("V", "V", sort, select, &n, s, &s.ld, t, &t.ld, &selected, re, im, beta, vsl, &vsl.ld, vsr, &vsr.ld, work,
        &lwork, chosen, &info);
  return {info, s.now(), t.now(), vsl.now(), vsr.now(), joined(n, re, im), {beta.begin(), beta.end()}};
}
int is_left(const double* re, const double*, const double* beta) { return *re < 0 && *beta != 0; }
int asked;
int is_asked_late(const double*, const double*, const double*) { return ++asked == 10; }

TEST_F(generalized_real, schur_forms) {
  for (const int n : {0, 1, 2, 3, 10, 11, 60, 300})
    for (const std::string kind : {"random", "B singular", "turning", "A tiny", "A huge", "both tiny"})
      for (const bool sorted : {false, true}) {
        if (n == 300 && kind != "random") continue;
        SCOPED_TRACE(testing::Message() << kind << ' ' << n << (sorted ? ", sorted" : ""));
        const double a_size = kind == "A tiny" || kind == "both tiny" ? 0x1p-700
                              : kind == "A huge"                      ? 0x1p900
                                                                      : 1,
                     b_size = kind == "both tiny" ? 0x1p-900 : 1;
        const dense<double> some = random(n, n), other = random(n, n);
        const dense<double> a = dense(n, n, [&](index i, index j) {
          return a_size * (kind != "turning" ? some(i, j) : i == j + 1 ? 1 : i + 1 == j ? -1 : 0);
        });
        const dense<double> b = dense(n, n, [&](index i, index j) {
          return kind == "turning" ? i == j : kind == "B singular" && i == 0 ? 0 : b_size * other(i, j);
        });
        int selected = 99, found = 0;
        const schur_form f = gges(a, b, sorted ? "s" : "N", selected, sorted ? is_left : nullptr);
        f.check(a, b);
        bool last = true;
        for (index j = 0; j < n; ++j) {
          const bool now = sorted && is_left(&f.alpha[j].re, &f.alpha[j].im, &f.beta[j].re);
          EXPECT_TRUE(last || !now) << j;
          EXPECT_GT(size(f.alpha[j]) + f.beta[j].re, 0) << j;
          found += now, last = now;
        }
        EXPECT_EQ(selected, found);
      }

  // Eigenvalues that nearly leave the range: i and -i times the size of A.
  int selected;
  for (const auto& [size, corner] : {std::pair{0x1p-700, 0.}, {0x1p-1000, 0x1p-30}, {0x1p1000, 0.}}) {
    const dense<double> a = dense(2, 2, [size = size, corner = corner](index i, index j) {
      return size * (i == j ? i * corner : i < j ? 1 : -1);
    });
    const schur_form f = gges(a, identity<double>(2), "N", selected, nullptr);
    EXPECT_EQ(f.info, 0);
    for (const int j : {0, 1}) {
      const wide_complex value = widen(f.alpha[j]) / widen(f.beta[j]) / wide(size);
      EXPECT_LT(std::abs(value - wide_complex(0, 1 - 2 * j)), 1e-8L) << size << ' ' << j;
    }
  }

  // Who is asked twice may answer twice.
  asked = 0;
  EXPECT_EQ(gges(random(5, 5), random(5, 5), "S", selected, is_asked_late).info, 5 + 2);
  EXPECT_EQ(asked, 10);
}

}  // namespace ruv::test
