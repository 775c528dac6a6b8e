// Orthogonal factorizations: the factors are multiplied back, and Q is judged by its columns, in extended precision.
#include "lapack/orthogonal/orthogonal.h"

#include "lapack/orthogonal/panels.h"
#include "support/lapack.h"

namespace ruv::test {

template <class T>
class orthogonal : public matrices<T> {};
TYPED_TEST_SUITE(orthogonal, scalar_types);

// A matrix that lies at an address of its own, with everything around it under guard.
template <class T>
matrix<T> in(const argument<T>& a) {
  return {a, a.ld};
}

const std::pair<int, int> shapes[] = {{1, 1},   {5, 3},    {3, 7},    {11, 11},   {40, 40},  {70, 30},   {30, 70},
                                      {90, 90}, {200, 20}, {150, 70}, {100, 160}, {40, 200}, {300, 180}, {210, 300}};

template <class T>
dense<T> part_of(const dense<T>& a, bool upper, index m, index n) {
  return dense(m, n, [&](index i, index j) { return (upper ? i <= j : i >= j) ? a(i, j) : T(0); });
}

TYPED_TEST(orthogonal, qr_and_lq) {
  using T = TypeParam;
  for (const auto& [m, n] : shapes)
    for (const bool least : {false, true}) {
      SCOPED_TRACE(testing::Message() << m << " by " << n << (least ? ", least work" : ""));
      const index k = std::min(m, n);
      const dense<T> a = this->random(m, n);
      const guarded<T> tau(k);
      {
        const argument<T> as(a, CblasColMajor);
        const guarded<T> space(least ? n : geqrf_work<T>(m, n));
        geqrf<T>(m, n, in(as), tau, {space, space.size()});
        const dense<T> r = part_of(as.now(), true, k, n);
        const guarded<T> q_space(least ? k : orgqr_work<T>(m, k, k));
        orgqr<T>(m, k, k, in(as), tau, {q_space, q_space.size()});
        const dense<T> all = as.now(), q = dense(m, k, [&](index i, index j) { return all(i, j); });
        EXPECT_TRUE(orthonormal(q));
        EXPECT_TRUE(near(multiplied(q, r), a, std::sqrt(m), 20 + m)) << "QR";
      }
      const argument<T> as(a, CblasColMajor);
      const guarded<T> space(least ? m : gelqf_work<T>(m, n));
      gelqf<T>(m, n, in(as), tau, {space, space.size()});
      const dense<T> l = part_of(as.now(), false, m, k);
      const guarded<T> q_space(least ? k : orglq_work<T>(k, n, k));
      orglq<T>(k, n, k, in(as), tau, {q_space, q_space.size()});
      const dense<T> all = as.now(), q = dense(k, n, [&](index i, index j) { return all(i, j); });
      EXPECT_TRUE(orthonormal(adjoint_of(q)));
      EXPECT_TRUE(near(multiplied(l, q), a, std::sqrt(n), 20 + n)) << "LQ";
    }
}

// Q applied from either side is what Q formed gives, with and without blocks, with and without memory.
TYPED_TEST(orthogonal, q_applied) {
  using T = TypeParam;
  const op adj = adjoint<T>;
  for (const auto& [order, k, lines] : {std::array{7, 4, 3}, {40, 40, 5}, {120, 70, 300}, {90, 33, 12}})
    for (const char* kind : {"QR", "LQ", "QL"})
      for (const side at : {side::left, side::right})
        for (const op trans : {op::none, adj})
          for (const int given : {0, 1, 2}) {  // work at its smallest, as wanted, and no memory
            SCOPED_TRACE(testing::Message() << kind << ' ' << order << ' ' << k << ' ' << lines << (at == side::left)
                                            << (trans == op::none) << given);
            const bool lq = kind == std::string("LQ"), ql = kind == std::string("QL"), left = at == side::left;
            const int m = lq ? k : order, n = lq ? order : k;
            // Any reflectors will do; those of QL are those of QR upside down.
            dense<T> a = this->random(m, n);
            std::vector<T> tau(k), space(geqrf_work<T>(order, order) + gelqf_work<T>(order, order));
            const work<T> enough{space.data(), static_cast<index>(space.size())};
            lq ? gelqf<T>(m, n, {&a(0, 0), m}, tau.data(), enough) : geqrf<T>(m, n, {&a(0, 0), m}, tau.data(), enough);
            if (ql) {
              const dense<T> copied = a;
              for (index j = 0; j < n; ++j)
                for (index i = 0; i < m; ++i) a(i, j) = copied(m - 1 - i, n - 1 - j);
              std::reverse(tau.begin(), tau.end());
            }
            // All of Q, from a matrix that has room for it.
            auto whole = dense(order, order, [&](index i, index j) {
              const index column = ql ? j - (order - k) : j;
              return i < m && column >= 0 && column < n ? a(i, column) : T(0);
            });
            const matrix<T> q{&whole(0, 0), order};
            std::vector<T> q_space(orgqr_work<T>(order, order, k));
            const work<T> w{q_space.data(), static_cast<index>(q_space.size())};
            lq   ? orglq<T>(order, order, k, q, tau.data(), w)
            : ql ? orgql<T>(order, order, k, q, tau.data(), w)
                 : orgqr<T>(order, order, k, q, tau.data(), w);
            ASSERT_TRUE(orthonormal(whole));

            const dense<T> c = left ? this->random(order, lines) : this->random(lines, order);
            const argument<T> as(a, CblasColMajor), cs(c, CblasColMajor);
            const auto apply = lq ? ormlq<T> : ql ? ormql<T> : ormqr<T>;
            const guarded<T> own(given == 1 ? ormqr_work<T>(at, c.rows, c.columns, k) : lines);
            RUV_Thread_Free_Buffers();
            {
              const memory_refused none_left(given == 2 ? 1 : SIZE_MAX);
              apply(at, trans, c.rows, c.columns, k, in(as), tau.data(), in(cs), {own, own.size()});
            }
            const dense<T> op_q = trans == op::none ? whole : adjoint_of(whole);
            EXPECT_TRUE(near(cs.now(), left ? multiplied(op_q, c) : multiplied(c, op_q), 4, 20 + order));
            EXPECT_TRUE(as.kept_except(none));
            if (testing::Test::HasFailure()) return;
          }
}

}  // namespace ruv::test
