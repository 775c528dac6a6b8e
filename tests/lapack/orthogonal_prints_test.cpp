// The results of orthogonal factorizations, to the last bit: a short print for each routine.
#include "lapack/orthogonal/orthogonal.h"
#include "support/named_prints.h"

namespace ruv::test {

template <class T>
void factor_all(named_prints<T>& keep, random_numbers numbers) {
  using array = std::vector<T>;
  for (const auto& [m, n] :
       {std::pair<index, index>{3, 3}, {9, 5}, {33, 70}, {90, 40}, {150, 130}, {100, 300}, {400, 120}}) {
    const index k = std::min(m, n), longer = std::max(m, n);
    array source(m * n), tau(k), space(400 * longer);
    numbers.fill(source);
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
                "dgelqf cc10\ndgeqp3 c8ac\ndgeqrf ebff\ndorglq 0b4a\ndorgqr d264\ndormlq 33e2\n"
                "dormqr c3a2\nzgelqf dbee\nzgeqp3 803d\nzgeqrf c4dd\nzorglq dab7\nzorgqr 9021\n"
                "zormlq 2d65\nzormqr 36a0\n",
                "dgelqf a0c5\ndgeqp3 7b26\ndgeqrf 0dd1\ndorglq 21fa\ndorgqr 02b3\ndormlq 4125\n"
                "dormqr 3379\nzgelqf dbee\nzgeqp3 803d\nzgeqrf c4dd\nzorglq dab7\nzorgqr 9021\n"
                "zormlq 2d65\nzormqr 36a0\n");
}

}  // namespace ruv::test
