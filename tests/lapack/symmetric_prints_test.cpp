// The results of the symmetric eigenvalue problems, to the last bit, under the settings of the other prints.
#include "lapack/symmetric/symmetric.h"
#include "support/judge.h"
#include "support/levels.h"
#include "support/print.h"
#include "support/process.h"

namespace ruv::test {

using numbers = std::vector<double>;

void solve_tridiagonal() {
  named_prints prints;
  random_numbers random;
  for (const index n : {2, 5, 16, 17, 25, 26, 60, 130, 230})
    for (const bool clustered : {false, true}) {
      numbers d(n), e(n - 1), work(stedc_work(n) + n * n), z(n * n);
      std::vector<int> integers(5 * n + 3);
      random.fill(d), random.fill(e);
      if (clustered)
        for (index i = 0; i < n; ++i) d[i] = static_cast<double>(i % 4), e[at_most(i, n - 2)] *= i % 5 ? 1e-9 : 1;
      const auto keep = [&](const char* name, auto solve) {
        numbers values = d, beside = e;
        solve(values.data(), beside.data());
        prints.keep(name, values);
        return name;
      };
      keep("sterf", [&](double* x, double* y) { sterf(n, x, y); });
      prints.keep(keep("dstedc",
                       [&](double* x, double* y) {
                         stedc(n, x, y, {z.data(), n}, work.data(), integers.data());
                       }),
                  z);
      std::vector<cplx> complex_z(n * n);
      prints.keep(keep("zstedc",
                       [&](double* x, double* y) {
                         stedc(n, x, y, matrix<cplx>{complex_z.data(), n}, work.data(), integers.data());
                       }),
                  complex_z);
    }
}

TEST(prints, of_symmetric_eigenvalues) {
  const auto prints = [](const char* setting) { return in_process({setting}, [] { solve_tridiagonal(); }).output; };
  EXPECT_EQ(prints("RUV_DEBUG_CPU_TYPE=3"), "dstedc e490\nsterf 75a0\nzstedc cef4\n");
  EXPECT_EQ(prints("RUV_CBWR=COMPATIBLE"), "dstedc 9fc9\nsterf 75a0\nzstedc 387b\n");
}

}  // namespace ruv::test
