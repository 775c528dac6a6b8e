// The Hessenberg and the Schur form of matrix pairs, and what every function for pairs says to wrong arguments.
#include "support/pairs.h"

namespace ruv::test {

TYPED_TEST_SUITE(generalized, scalar_types);

TYPED_TEST(generalized, hessenberg_and_triangular) {
  using T = TypeParam;
  for (const auto& [n, ilo, ihi] :
       {std::array{0, 1, 0}, {1, 1, 1}, {2, 1, 2}, {3, 1, 3}, {9, 3, 7}, {9, 4, 3}, {60, 1, 60}, {260, 2, 259}}) {
    SCOPED_TRACE(testing::Message() << n << ", " << ilo << " to " << ihi);
    const dense<T> some = this->random(n, n), b = this->random(n, n), given = this->random(n, n);
    const dense<T> a =
        dense(n, n, [&](index i, index j) { return i <= j || (j >= ilo - 1 && i < ihi) ? some(i, j) : T(0); });
    const argument<T> h(a, CblasColMajor), t(b, CblasColMajor), q(given, CblasColMajor), z(given, CblasColMajor);
    ASSERT_EQ(lapack<T>(dgghrd, zgghrd, 'I', 'I', n, ilo, ihi, h, h.ld, t, t.ld, q, q.ld, z, z.ld), 0);
    const dense<T> hessenberg = h.now(), triangle = t.now(), left = q.now(), right = z.now();
    for (index j = 0; j < n; ++j)
      for (index i = j + 1; i < n; ++i) {
        ASSERT_TRUE(triangle(i, j) == T(0)) << i << ' ' << j;
        ASSERT_TRUE(i == j + 1 || hessenberg(i, j) == T(0)) << i << ' ' << j;
      }
    EXPECT_TRUE(orthonormal(left));
    EXPECT_TRUE(orthonormal(right));
    EXPECT_TRUE(equivalent(left, hessenberg, right, a));
    EXPECT_TRUE(equivalent(left, triangle, right, this->upper(b)));

    // The factors may be multiplied onto others, or left out, memory may be refused, and H and T stay what they are.
    const argument<T> h2(a, CblasColMajor), t2(b, CblasColMajor), q2(given, CblasColMajor),
        unused(given, CblasColMajor);
    const int one = 1;
    {
      const memory_refused none_left;
      ASSERT_EQ(lapack<T>(dgghrd, zgghrd, 'v', 'n', n, ilo, ihi, h2, h2.ld, t2, t2.ld, q2, q2.ld, unused, one), 0);
    }
    EXPECT_TRUE(near(q2.now(), multiplied(given, left), 1 + n, 20 + 4 * n));
    EXPECT_TRUE(unused.kept_except(none));
    if (n > 256 && is_complex<T>) continue;  // complex rotations fuse by the place of an element in its vector
    EXPECT_TRUE(n == 0 || same_bits(&h2.now()(0, 0), &hessenberg(0, 0), n * n));
    EXPECT_TRUE(n == 0 || same_bits(&t2.now()(0, 0), &triangle(0, 0), n * n));
  }
}

// Pairs with finite and infinite eigenvalues, those that any number solves, and sizes near both ends of the range.
using generalized_schur = generalized<cplx>;
TEST_F(generalized_schur, triangular_form) {
  for (const int n : {1, 2, 3, 10, 11, 40, 90})
    for (const std::string kind : {"random", "singular", "both singular", "diagonal", "defective", "huge", "tiny"})
      for (const bool refused : {false, true}) {
        SCOPED_TRACE(testing::Message() << kind << ' ' << n << (refused ? ", no memory" : ""));
        const dense<cplx> some = random(n, n), other = upper(random(n, n)), given = random(n, n);
        const bool both = kind == "both singular";
        const double size = kind == "huge" ? 0x1p520 : kind == "tiny" ? 0x1p-520 : 1;
        const dense<cplx> a = dense(n, n, [&](index i, index j) {
          if (i > j + 1 || (both && j == n / 2 && i >= j)) return cplx(0);
          if (kind == "diagonal") return cplx(i == j);
          if (kind == "defective") return cplx(i == j || i == j + 1);
          return some(i, j);
        });
        const dense<cplx> b = dense(n, n, [&](index i, index j) {
          if (i == j && (both || kind == "singular") && i % 4 == n / 2 % 4) return cplx(0);
          return kind == "defective" ? cplx(i == j) : mul(size, other(i, j));
        });
        const int one = 1;
        const argument<cplx> s(a, CblasColMajor), p(b, CblasColMajor), q(given, CblasColMajor), z(given, CblasColMajor);
        const guarded<cplx> alpha(n), beta(n), alpha2(n), beta2(n), work(n);
        const guarded<double> real_work(n);
        int info = 99;
        {
          const memory_refused none_left(refused ? 1 : SIZE_MAX);
          zhgeqz("S", "I", "I", &n, &one, &n, s, &s.ld, p, &p.ld, alpha, beta, q, &q.ld, z, &z.ld, work, &n, real_work,
                 &info);
        }
        ASSERT_EQ(info, 0);
        const dense<cplx> triangle = s.now(), other_triangle = p.now();
        for (index j = 0; j < n; ++j) {
          EXPECT_TRUE(alpha[j] == triangle(j, j) && beta[j] == other_triangle(j, j));
          EXPECT_TRUE(beta[j].im == 0 && beta[j].re >= 0);
          for (index i = j + 1; i < n; ++i) ASSERT_TRUE(triangle(i, j) == cplx(0) && other_triangle(i, j) == cplx(0));
        }
        EXPECT_TRUE(orthonormal(q.now()));
        EXPECT_TRUE(orthonormal(z.now()));
        EXPECT_TRUE(equivalent(q.now(), triangle, z.now(), a));
        EXPECT_TRUE(equivalent(q.now(), other_triangle, z.now(), b));

        // Without the form, the eigenvalues are the same.
        const argument<cplx> h(a, CblasColMajor), t(b, CblasColMajor);
        zhgeqz("E", "N", "N", &n, &one, &n, h, &h.ld, t, &t.ld, alpha2, beta2, nullptr, &one, nullptr, &one, work, &n,
               real_work, &info);
        ASSERT_EQ(info, 0);
        if (kind == "random")
          for (index j = 0; j < n; ++j) {
            const wide_complex cross = widen(alpha[j]) * widen(beta2[j]) - widen(alpha2[j]) * widen(beta[j]);
            EXPECT_LT(std::abs(cross), 1e-9L * n) << j;
          }
      }
}

// The same in real arithmetic, where complex eigenvalues keep blocks of order 2 beside a diagonal T.
using generalized_real = generalized<double>;
TEST_F(generalized_real, triangular_form) {
  for (const int n : {1, 2, 3, 4, 10, 11, 40, 130})
    for (const std::string kind :
         {"random", "singular", "both singular", "diagonal", "defective", "turning", "huge", "tiny"}) {
      SCOPED_TRACE(testing::Message() << kind << ' ' << n);
      const dense<double> some = random(n, n), other = upper(random(n, n)), given = random(n, n);
      const bool both = kind == "both singular";
      const double size = kind == "huge" ? 0x1p500 : kind == "tiny" ? 0x1p-500 : 1;
      const dense<double> a = dense(n, n, [&](index i, index j) -> double {
        if (i > j + 1 || (both && j == n / 2 && i >= j)) return 0;
        if (kind == "diagonal") return i == j;
        if (kind == "defective") return i == j || i == j + 1;
        if (kind == "turning") return i == j + 1 ? 1 : i == j - 1 ? -1 : 0;
        return some(i, j);
      });
      const dense<double> b = dense(n, n, [&](index i, index j) -> double {
        if (i == j && (both || kind == "singular") && i % 4 == n / 2 % 4) return 0;
        return kind == "defective" || kind == "turning" ? i == j : size * other(i, j);
      });
      const int one = 1;
      const argument<double> s(a, CblasColMajor), p(b, CblasColMajor), q(given, CblasColMajor), z(given, CblasColMajor);
      const guarded<double> re(n), im(n), beta(n), re2(n), im2(n), beta2(n), work(n);
      int info = 99;
      dhgeqz("S", "I", "I", &n, &one, &n, s, &s.ld, p, &p.ld, re, im, beta, q, &q.ld, z, &z.ld, work, &n, &info);
      ASSERT_EQ(info, 0);
      const dense<double> form = s.now(), triangle = p.now();
      for (index j = 0; j < n; ++j) {
        EXPECT_GE(beta[j], 0);
        const bool block = j + 1 < n && form(j + 1, j) != 0;
        for (index i = j + 1; i < n; ++i) ASSERT_TRUE(triangle(i, j) == 0 && (form(i, j) == 0 || i == j + 1));
        if (block) {
          EXPECT_TRUE(im[j] > 0 && im[j + 1] < 0 && triangle(j, j + 1) == 0);
          EXPECT_TRUE(triangle(j, j) >= triangle(j + 1, j + 1) && triangle(j + 1, j + 1) >= 0);
          // (re + i im) / beta is a zero of the determinant of the block.
          const wide_complex w = wide_complex(re[j], im[j]) / wide(beta[j]);
          const wide_complex a11 = wide(form(j, j)) - w * wide(triangle(j, j)),
                             a22 = wide(form(j + 1, j + 1)) - w * wide(triangle(j + 1, j + 1));
          const wide product = wide(form(j, j + 1)) * form(j + 1, j);
          EXPECT_LT(std::abs(a11 * a22 - product), 1e-12L * (std::abs(a11 * a22) + std::abs(product))) << j;
          ASSERT_TRUE(j + 2 >= n || form(j + 2, j + 1) == 0);
        } else if (im[j] == 0) {
          EXPECT_TRUE(re[j] == form(j, j) && beta[j] == triangle(j, j));
        }
      }
      EXPECT_TRUE(orthonormal(q.now()));
      EXPECT_TRUE(orthonormal(z.now()));
      EXPECT_TRUE(equivalent(q.now(), form, z.now(), a));
      EXPECT_TRUE(equivalent(q.now(), triangle, z.now(), b));

      // Without the form, the eigenvalues are the same, but for their order and for rounding errors.
      const argument<double> h(a, CblasColMajor), t(b, CblasColMajor);
      dhgeqz("E", "N", "N", &n, &one, &n, h, &h.ld, t, &t.ld, re2, im2, beta2, nullptr, &one, nullptr, &one, work, &n,
             &info);
      ASSERT_EQ(info, 0);
      if (kind == "random" && n < 40)
        for (index j = 0; j < n; ++j) {
          wide nearest = infinity;
          for (index k = 0; k < n; ++k) {
            const wide_complex w(re[j], im[j]), w2(re2[k], im2[k]);
            nearest = std::min(nearest, std::abs(w * wide(beta2[k]) - w2 * wide(beta[j])));
          }
          EXPECT_LT(nearest, 1e-9L * n) << j;
        }
    }
}

TEST(generalized_arguments, wrong_ones) {
  double a[4] = {1}, b[4] = {1};
  const int zero = 0, one = 1, two = 2, three = 3, minus = -2;
  const auto gghrd = [&](const char* name, int position, const char* compq, const char* compz, const int& n,
                         const int& ilo, const int& ihi, const int& lda, const int& ldb, const int& ldq,
                         const int& ldz) {
    return wrong_call{name, position, [&, name, compq, compz](int* info) {
                        (*name == 'D' ? dgghrd(compq, compz, &n, &ilo, &ihi, a, &lda, b, &ldb, a, &ldq, b, &ldz, info)
                                      : zgghrd(compq, compz, &n, &ilo, &ihi, a, &lda, b, &ldb, a, &ldq, b, &ldz, info));
                      }};
  };
  const auto tgexc = [&](int position, const int& n, const int& lda, const int& ldb, const int& ldq, const int& ldz,
                         const int& from, int to) {
    return wrong_call{"ZTGEXC", position, [&, to](int* info) {
                        int place = to;
                        ztgexc(&one, &one, &n, a, &lda, b, &ldb, a, &ldq, b, &ldz, &from, &place, info);
                      }};
  };
  const auto hgeqz = [&](int position, const char* job, const char* compq, const char* compz, const int& n,
                         const int& ilo, const int& ihi, const int& ldh, const int& ldt, const int& ldq, const int& ldz,
                         const int& lwork) {
    return wrong_call{"ZHGEQZ", position, [&, job, compq, compz](int* info) {
                        zhgeqz(job, compq, compz, &n, &ilo, &ihi, a, &ldh, b, &ldt, a, b, a, &ldq, b, &ldz, a, &lwork,
                               b, info);
                      }};
  };
  double turned[8] = {1, 1, 0, 0, 0, 0, 1, 0};  // the diagonal of P must be real
  const auto tgevc = [&](int position, const char* which, double* p, const int& n, const int& lds, const int& ldp,
                         const int& ldvl, const int& ldvr, const int& mm) {
    return wrong_call{"ZTGEVC", position, [&, which, p](int* info) {
                        int m;
                        ztgevc(which, which + 1, nullptr, &n, a, &lds, p, &ldp, a, &ldvl, b, &ldvr, &mm, &m, a, b,
                               info);
                      }};
  };
  double real_diagonal[8] = {1, 0, 0, 0, 0, 0, 1, 0};
  const auto ggev = [&](int position, const char* jobs, const int& n, const int& lda, const int& ldb, const int& ldvl,
                        const int& ldvr, const int& lwork) {
    return wrong_call{"ZGGEV ", position, [&, jobs](int* info) {
                        zggev(jobs, jobs + 1, &n, a, &lda, b, &ldb, a, b, a, &ldvl, b, &ldvr, a, &lwork, b, info);
                      }};
  };
  const auto real_ggev = [&](int position, const char* jobs, const int& ldvl, const int& ldvr, const int& lwork) {
    return wrong_call{"DGGEV ", position, [&, jobs](int* info) {
                        dggev(jobs, jobs + 1, &two, a, &two, b, &two, a, a, b, a, &ldvl, b, &ldvr, a, &lwork, info);
                      }};
  };
  const auto gges = [&](int position, const char* jobs, const int& n, const int& lda, const int& ldb, const int& ldvsl,
                        const int& ldvsr, const int& lwork) {
    return wrong_call{"DGGES ", position, [&, jobs](int* info) {
                        int selected;
                        dgges(jobs, jobs + 1, jobs + 2, nullptr, &n, a, &lda, b, &ldb, &selected, a, a, b, a, &ldvsl, b,
                              &ldvsr, a, &lwork, nullptr, info);
                      }};
  };
  double split[] = {1, 1, 0, 0, 1, 1, 0, 0, 1}, one_pair[] = {1, 1, 0, 0, 1, 0, 0, 0, 1},
         beside[] = {1, 0, 0, 1, 1, 0, 0, 0, 1};
  const auto real_tgevc = [&](int position, const double* s, const double* p) {
    return wrong_call{"DTGEVC", position, [&, s, p](int* info) {
                        int m;
                        dtgevc("R", "A", nullptr, &three, s, &three, p, &three, nullptr, &one, b, &three, &two, &m, a,
                               info);
                      }};
  };
  expect_reports({
      real_ggev(12, "VN", one, two, two),
      real_ggev(14, "NV", one, one, two),
      real_ggev(16, "NN", one, one, two),
      gges(1, "XNN", two, two, two, two, two, two),
      gges(2, "NXN", two, two, two, two, two, two),
      gges(3, "NNX", two, two, two, two, two, two),
      gges(5, "NNN", minus, two, two, two, two, two),
      gges(7, "NNN", two, one, two, two, two, two),
      gges(9, "NNN", two, two, one, two, two, two),
      gges(15, "VNN", two, two, two, one, two, two),
      gges(17, "NVS", two, two, two, one, one, two),
      gges(19, "NNS", two, two, two, one, one, two),
      real_tgevc(5, split, beside),
      real_tgevc(7, one_pair, beside),
      real_tgevc(13, one_pair, one_pair),
      ggev(1, "XX", two, two, two, two, two, three),
      ggev(2, "NX", two, two, two, two, two, three),
      ggev(3, "NN", minus, two, two, two, two, three),
      ggev(5, "NN", two, one, two, two, two, three),
      ggev(7, "NN", two, two, one, two, two, three),
      ggev(11, "VN", two, two, two, one, two, three),
      ggev(13, "NV", two, two, two, one, one, three),
      ggev(15, "NN", two, two, two, one, one, three),
      tgevc(1, "XX", turned, two, two, two, two, two, two),
      tgevc(2, "BX", turned, two, two, two, two, two, two),
      tgevc(4, "BA", turned, minus, two, two, two, two, two),
      tgevc(6, "BA", turned, two, one, two, two, two, two),
      tgevc(8, "BA", turned, two, two, one, two, two, two),
      tgevc(7, "BA", turned, two, two, two, one, two, two),
      tgevc(10, "LA", real_diagonal, two, two, two, one, one, two),
      tgevc(12, "RA", real_diagonal, two, two, two, one, one, two),
      tgevc(13, "RA", real_diagonal, two, two, two, one, two, one),
      {"DHGEQZ", 15,
       [&](int* info) {
         dhgeqz("E", "V", "N", &two, &one, &two, a, &two, b, &two, a, a, a, a, &one, b, &two, a, &two, info);
       }},
      {"DHGEQZ", 19,
       [&](int* info) {
         dhgeqz("E", "N", "N", &two, &one, &two, a, &two, b, &two, a, a, a, a, &one, b, &one, a, &one, info);
       }},
      hgeqz(1, "X", "N", "N", two, one, two, two, two, two, two, two),
      hgeqz(2, "E", "X", "N", two, one, two, two, two, two, two, two),
      hgeqz(3, "E", "N", "X", two, one, two, two, two, two, two, two),
      hgeqz(4, "E", "N", "N", minus, one, two, two, two, two, two, two),
      hgeqz(5, "E", "N", "N", two, zero, two, two, two, two, two, two),
      hgeqz(6, "E", "N", "N", two, one, three, two, two, two, two, two),
      hgeqz(8, "E", "N", "N", two, one, two, one, two, two, two, two),
      hgeqz(10, "E", "N", "N", two, one, two, two, one, two, two, two),
      hgeqz(14, "E", "I", "N", two, one, two, two, two, one, two, two),
      hgeqz(16, "S", "I", "V", two, one, two, two, two, two, one, two),
      hgeqz(18, "S", "I", "V", two, one, two, two, two, two, two, one),
      gghrd("DGGHRD", 1, "X", "X", two, one, two, two, two, two, two),
      gghrd("ZGGHRD", 2, "N", "X", two, one, two, two, two, two, two),
      gghrd("DGGHRD", 3, "N", "N", minus, one, two, two, two, two, two),
      gghrd("DGGHRD", 4, "N", "N", two, zero, two, two, two, two, two),
      gghrd("ZGGHRD", 5, "N", "N", two, one, three, two, two, two, two),
      gghrd("DGGHRD", 5, "N", "N", two, two, zero, two, two, two, two),
      gghrd("DGGHRD", 7, "N", "N", two, one, two, one, two, two, two),
      gghrd("DGGHRD", 9, "N", "N", two, one, two, two, one, two, two),
      gghrd("ZGGHRD", 11, "V", "N", two, one, two, two, two, one, two),
      gghrd("DGGHRD", 11, "N", "N", two, one, two, two, two, zero, two),
      gghrd("DGGHRD", 13, "N", "I", two, one, two, two, two, one, one),
      tgexc(3, minus, zero, zero, zero, zero, zero, 0),
      tgexc(5, two, one, two, two, two, one, 2),
      tgexc(7, two, two, one, two, two, one, 2),
      tgexc(9, two, two, two, one, two, one, 2),
      tgexc(11, two, two, two, two, one, one, 2),
      tgexc(12, zero, one, one, one, one, one, 1),
      tgexc(13, two, two, two, two, two, one, 3),
      {"DTGEXC", 15,
       [&](int* info) {
         int from = 1, to = 2;
         dtgexc(&one, &one, &two, a, &two, b, &two, a, &two, b, &two, &from, &to, b, &two, info);
       }},
  });
}

}  // namespace ruv::test
