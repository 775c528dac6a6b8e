// The results of orthogonal factorizations, to the last bit: a short print for each routine.
#include "lapack/orthogonal/orthogonal.h"
#include "support/named_prints.h"

namespace ruv::test {

template <class T>
void factor_all(named_prints<T>& keep, random_numbers numbers) {
  using array = std::vector<T>;
  for (const auto& [m, n] :
       {std::pair<index, index>{3, 3}, {9, 5}, {33, 70}, {90, 40}, {150, 130}, {100, 300}, {400, 120}, {360, 160}}) {
    const index k = std::min(m, n), longer = std::max(m, n);
    array source(m * n), tau(k), space(400 * longer);
    numbers.fill(source);
    if (m == 360) source[0] = T(0);  // which counts as positive
    const work<T> w{space.data(), static_cast<index>(space.size())};
    const auto apply = [&, m = m](const char* name, auto with, array a) {
      for (const side at : {side::left, side::right})
        for (const op trans : {op::none, adjoint<T>}) {
          array c = source;
          c.resize(longer * longer);
          with(at, trans, longer, longer, k, {a.data(), m}, tau.data(), {c.data(), longer}, w);
          keep(name, c);
        }
    };
    array a = source;
    geqrf<T>(m, n, {a.data(), m}, tau.data(), w);
    keep("geqrf", a);
    if (m >= n) {
      apply("ormqr", ormqr<T>, a);
      orgqr<T>(m, k, k, {a.data(), m}, tau.data(), w);
      keep("orgqr", a);
    }
    a = source;
    gelqf<T>(m, n, {a.data(), m}, tau.data(), w);
    keep("gelqf", a);
    if (m <= n) {
      apply("ormlq", ormlq<T>, a);
      orglq<T>(k, n, k, {a.data(), m}, tau.data(), w);
      keep("orglq", a);
    }
    a = source;
    std::vector<int> column(n);
    std::vector<double> real_work(2 * n);
    column[n / 2] = 1;
    geqp3<T>(m, n, {a.data(), m}, column.data(), tau.data(), w, real_work.data());
    keep("geqp3", a);
  }
}

TEST(prints, of_orthogonal_factorizations) {
  expect_prints([](auto& keep, auto numbers) { factor_all(keep, numbers); },
                "dgelqf 7977\ndgeqp3 ccc5\ndgeqrf b473\ndorglq 0b4a\ndorgqr d1e8\ndormlq 33e2\n"
                "dormqr 281d\nzgelqf 994b\nzgeqp3 95bd\nzgeqrf 6121\nzorglq dab7\nzorgqr e6bd\n"
                "zormlq 2d65\nzormqr 13a1\n",
                "dgelqf b639\ndgeqp3 d9dd\ndgeqrf 13bc\ndorglq 21fa\ndorgqr 0d15\ndormlq 4125\n"
                "dormqr e89c\nzgelqf 994b\nzgeqp3 95bd\nzgeqrf 6121\nzorglq dab7\nzorgqr e6bd\n"
                "zormlq 2d65\nzormqr 13a1\n");
}

}  // namespace ruv::test
