// The results of the eigenvalue problems of general matrices, to the last bit, under the settings of the other prints.
#include "lapack/nonsymmetric/nonsymmetric.h"
#include "support/general_matrices.h"
#include "support/print.h"

namespace ruv::test {

template <class T>
void solve_general() {
  named_prints<T> keep;
  random_numbers numbers;
  for (const index n : {2, 9, 14, 60, 130})
    for (const hard_matrix* m = hard_matrices; m != std::end(hard_matrices); ++m) {
      const dense<T> a = made<T>(*m, n);
      std::vector<T> t(&a(0, 0), &a(0, 0) + n * n), left(n * n), right(n * n), space(40 * n);
      std::vector<double> scale(2 * n), re(n), im(n);
      std::vector<cplx> both(n);
      eigenvalues<T> w;
      if constexpr (is_complex<T>)
        w = {both.data()};
      else
        w = {re.data(), im.data()};
      const matrix<T> in_place{t.data(), n}, l{left.data(), n}, r{right.data(), n};
      geev<T>(n, in_place, w, &l, &r, scale.data(), {space.data(), 40 * n});
      for (index i = 0; i < n; ++i) both[i] = w[i];
      keep("geev values", both);
      keep("geev left", left), keep("geev right", right);

      std::vector<int> selected(n);
      for (index i = 0; i < n; ++i) selected[i] = i % 3 == 1;
      trsen<T>(n, in_place, r, selected.data());
      keep("trsen", t), keep("trsen", right);
      for (const op of : {op::none, adjoint<T>}) {
        numbers.fill(left);
        trsyl<T>(of, of, 1, n / 2, n, in_place, in_place, l);
        keep("trsyl", left);
      }
    }
}

TEST(prints, of_general_eigenvalues) {
  expect_prints([] { solve_general<double>(), solve_general<cplx>(); },
                "dgeev left f060\ndgeev right fa99\ndgeev values 29fe\ndtrsen 2266\n"
                "dtrsyl 8034\nzgeev left 8ebf\nzgeev right 8e21\nzgeev values 7fca\n"
                "ztrsen 221a\nztrsyl 6e5d\n",
                "dgeev left 754b\ndgeev right 5c08\ndgeev values c9d3\ndtrsen 82d9\n"
                "dtrsyl 8769\nzgeev left c0ff\nzgeev right 8e21\nzgeev values 7fca\n"
                "ztrsen 221a\nztrsyl 2dba\n");
}

}  // namespace ruv::test
