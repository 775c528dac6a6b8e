// The results of generalized singular value decompositions, to the last bit.
#include "lapack/generalized/ggsvd.h"
#include "support/named_prints.h"

namespace ruv::test {

template <class T>
void decompose_pairs(named_prints<T>& keep, random_numbers numbers) {
  using array = std::vector<T>;
  for (const auto& [m, n, p] : {std::array<index, 3>{3, 3, 3}, {9, 5, 7}, {4, 20, 12}, {40, 33, 20}, {7, 40, 36}}) {
    array a(m * n), b(p * n), u(m * m), v(p * p), q(n * n), work(4 * n + m + p);
    numbers.fill(a), numbers.fill(b);
    std::vector<double> alpha(n), beta(n), real_work(2 * n);
    std::vector<int> places(n);
    pair_ranks ranks;
    const pair_factors<T> factors{{u.data(), m}, {v.data(), p}, {q.data(), n}};
    double* const lengths = is_complex<T> ? real_work.data() : reinterpret_cast<double*>(work.data());
    ggsvd<T>(m, n, p, ranks, {a.data(), m}, {b.data(), p}, alpha.data(), beta.data(), factors, work.data(), lengths,
             places.data());
    for (const array& x : {a, b, u, v, q}) keep("ggsvd", x);
    keep("ggsvd", alpha), keep("ggsvd", beta);
  }
}

TEST(prints, of_generalized_singular_values) {
  expect_prints([](auto& keep, auto numbers) { decompose_pairs(keep, numbers); }, "dggsvd 72c5\nzggsvd 2c90\n",
                "dggsvd dee7\nzggsvd 2c90\n");
}

}  // namespace ruv::test
