// Eigenvectors of matrix pairs, and the whole problem.
#include "support/pairs.h"

namespace ruv::test {

using generalized_schur = generalized<cplx>;
TEST_F(generalized_schur, eigenvectors) {
  const int n = 12, one = 1, two = 2;
  const dense<cplx> s = upper(random(n, n)), other = upper(random(n, n)), q = random(n, n);
  const dense<cplx> p =
      dense(n, n, [&](index i, index j) { return i == j ? cplx(std::abs(other(i, j).re)) : other(i, j); });
  const argument<cplx> ss(s, CblasColMajor), ps(p, CblasColMajor), vl(q, CblasColMajor), vr(q, CblasColMajor);
  const guarded<cplx> work(2 * n);
  const guarded<double> real_work(2 * n);
  int m = 0, info = 99;
  ztgevc("B", "A", nullptr, &n, ss, &ss.ld, ps, &ps.ld, vl, &vl.ld, vr, &vr.ld, &n, &m, work, real_work, &info);
  ASSERT_EQ(info, 0);
  EXPECT_EQ(m, n);
  const dense<cplx> left = vl.now(), right = vr.now();
  for (index j = 0; j < n; ++j) {
    EXPECT_TRUE(solves_pair(s, p, s(j, j), p(j, j), column(right, j))) << j;
    EXPECT_TRUE(solves_pair(adjoint_of(s), adjoint_of(p), conjugate(s(j, j)), p(j, j), column(left, j))) << j;
  }

  // Selected ones stand side by side; multiplied onto Q they point where Q x does.
  std::vector<int> chosen(n);
  chosen[1] = chosen[3] = 1;
  const argument<cplx> some(dense(n, 2, [](index, index) { return cplx(7); }), CblasColMajor), back(q, CblasColMajor);
  ztgevc("R", "S", chosen.data(), &n, ss, &ss.ld, ps, &ps.ld, nullptr, &one, some, &some.ld, &two, &m, work, real_work,
         &info);
  ASSERT_EQ(info, 0);
  EXPECT_EQ(m, 2);
  for (const int k : {0, 1}) EXPECT_EQ(column(some.now(), k), column(right, 2 * k + 1));
  ztgevc("R", "B", nullptr, &n, ss, &ss.ld, ps, &ps.ld, nullptr, &one, back, &back.ld, &n, &m, work, real_work, &info);
  ASSERT_EQ(info, 0);
  for (index j = 0; j < n; ++j) {
    wides<cplx> want = times(q, column(right, j));
    wide most = 0;
    for (const auto& e : want) most = std::max(most, std::abs(e.real()) + std::abs(e.imag()));
    for (auto& e : want) e /= most;
    EXPECT_TRUE(near(column(back.now(), j), want, 1, 1000)) << j;
  }
}

// The whole problem: eigenvalues and both kinds of vectors, with the least work and with the best.
TEST_F(generalized_schur, eigenvalue_problems) {
  for (const int n : {0, 1, 2, 10, 11, 50, 100})
    for (const std::string kind : {"random", "no B", "B singular", "both singular", "B = 1", "diagonal", "permuted",
                                   "defective", "A huge", "B tiny", "both tiny"})
      for (const bool least : {false, true}) {
        SCOPED_TRACE(testing::Message() << kind << ' ' << n << (least ? ", least work" : ""));
        const dense<cplx> some = random(n, n), other = random(n, n);
        const bool both = kind == "both singular";
        const double a_size = kind == "A huge" ? 0x1p1000 : kind == "both tiny" ? 0x1p-1000 : 1;
        const double b_size = kind == "B tiny" || kind == "both tiny" ? 0x1p-900 : 1;
        const dense<cplx> a = dense(n, n, [&](index i, index j) {
          if (both && i == 0) return cplx(0);
          if (kind == "diagonal") return cplx(i == j ? i - 1.0 : 0);
          if (kind == "defective") return cplx(i == j || i + 1 == j);
          if (kind == "permuted") return (i * 7 + 3) % (n + 1) <= (j * 5 + 1) % (n + 1) ? some(i, j) : cplx(0);
          return mul(a_size, some(i, j));
        });
        const dense<cplx> b = dense(n, n, [&](index i, index j) {
          if (kind == "no B" || ((both || kind == "B singular") && i == 0)) return cplx(0);
          if (kind == "B = 1" || kind == "diagonal") return cplx(i == j);
          if (kind == "defective") return cplx(i == j ? 0x1p-400 : 0);
          if (kind == "permuted") return (i * 7 + 3) % (n + 1) <= (j * 5 + 1) % (n + 1) ? other(i, j) : cplx(0);
          return mul(b_size, other(i, j));
        });
        const argument<cplx> as(a, CblasColMajor), bs(b, CblasColMajor), vl(a, CblasColMajor), vr(a, CblasColMajor);
        const guarded<cplx> alpha(n), beta(n), query(1);
        const guarded<double> real_work(8 * n);
        int info = 99, lwork = -1;
        const auto call = [&](cplx* work) {
          zggev("V", "V", &n, as, &as.ld, bs, &bs.ld, alpha, beta, vl, &vl.ld, vr, &vr.ld, work, &lwork, real_work,
                &info);
          return info;
        };
        ASSERT_EQ(call(query), 0);
        EXPECT_EQ(query[0].re, n == 0 ? 1 : n * (n <= 10 ? 2 : 33));
        lwork = least ? std::max(1, 2 * n) : static_cast<int>(query[0].re);
        const guarded<cplx> work(lwork);
        ASSERT_EQ(call(work), 0);
        for (index j = 0; j < n; ++j) {
          ASSERT_TRUE(solves_pair(a, b, alpha[j], beta[j], column(vr.now(), j))) << "right " << j;
          ASSERT_TRUE(
              solves_pair(adjoint_of(a), adjoint_of(b), conjugate(alpha[j]), conjugate(beta[j]), column(vl.now(), j)))
              << "left " << j;
        }
      }
}

}  // namespace ruv::test
