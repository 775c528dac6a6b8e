// The results of the symmetric eigenvalue problems, to the last bit: a short print for each routine.
#include "lapack/symmetric/reduction.h"
#include "lapack/symmetric/symmetric.h"
#include "support/named_prints.h"

namespace ruv::test {

using numbers = std::vector<double>;

template <class T>
void solve_tridiagonal(named_prints<T>& keep, random_numbers random) {
  for (const index n : {2, 5, 16, 17, 25, 26, 60, 130, 230})
    for (const bool clustered : {false, true}) {
      numbers d(n), e(n - 1), work(stedc_work<T>(false, n));
      std::vector<T> z(n * n);
      std::vector<int> integers(5 * n);
      random.fill(d);
      random.fill(e);
      if (clustered)
        for (index i = 0; i < n; ++i) {
          d[i] = static_cast<double>(i % 4);
          e[at_most(i, n - 2)] *= i % 5 ? 1e-9 : 1;
        }
      numbers values = d, beside = e;
      if (!is_complex<T>) {
        sterf(n, values.data(), beside.data());
        keep("sterf", values);
      }
      stedc<T>(n, d.data(), e.data(), {z.data(), n}, {}, work.data(), integers.data());
      keep("stedc", d);
      keep("stedc", z);
    }
}

template <class T>
void solve_symmetric(named_prints<T>& keep, random_numbers random) {
  for (const index n : {2, 9, 30, 70, 150, 320})
    for (const uplo half : {uplo::upper, uplo::lower}) {
      std::vector<T> source(n * n);
      random.fill(source);
      for (const bool vectors : {false, true}) {
        std::vector<T> a = source;
        const heevd_work sizes = heevd_sizes<T>(vectors, half, n);
        std::vector<T> work(sizes.best);
        numbers w(n), real_work(sizes.real);
        std::vector<int> integers(sizes.integers);
        heevd<T>(vectors, half, n, {a.data(), n}, w.data(), {work.data(), static_cast<index>(work.size())},
                 real_work.data(), integers.data());
        keep(vectors ? "heevd V" : "heevd N", w);
        if (vectors) keep("heevd V", a);
      }
      const index width = n / 5 + 1, size = sytob_work<T>(true, n, width);
      if (width >= n - 1) continue;
      std::vector<T> a = source, tau(n), work(size);
      numbers d(n), e(n);
      sytob<T>(half, n, width, {a.data(), n}, d.data(), e.data(), tau.data(), {a.data(), n}, {work.data(), size});
      keep("sytob", d);
      keep("sytob", e);
      keep("sytob", a);
    }
}

TEST(prints, of_symmetric_eigenvalues) {
  const auto solve = [](auto& keep, random_numbers numbers) {
    solve_tridiagonal(keep, numbers);
    solve_symmetric(keep, numbers);
  };
  expect_prints(solve,
                "dheevd N ab54\ndheevd V 261b\ndstedc e490\ndsterf 75a0\ndsytob 4658\n"
                "zheevd N cd40\nzheevd V 35c8\nzstedc 36b7\nzsytob 3712\n",
                "dheevd N 45e2\ndheevd V 75a8\ndstedc 9fc9\ndsterf 75a0\ndsytob 1550\n"
                "zheevd N 092a\nzheevd V 01a8\nzstedc efe8\nzsytob c167\n");
}

// Here a dot product of a reflector begins where its second vector lies on a boundary.
TEST(prints, of_a_band_where_sums_are_aligned) {
  if (!level(ssse3)) GTEST_SKIP() << no_level;
  EXPECT_EQ(in_process({"RUV_DEBUG_CPU_TYPE=4"},
                       [] {
                         named_prints<double> keep;
                         solve_symmetric(keep, random_numbers());
                       })
                .output,
            "dheevd N 02be\ndheevd V 6d74\ndsytob 906a\n");
}

}  // namespace ruv::test
