// Eigenvectors of general matrices and of their Schur forms.
#include "lapack/nonsymmetric/nonsymmetric.h"
#include "support/lapack.h"

namespace ruv::test {

// Column j is the vector of eigenvalue j. Real matrices keep the two parts of a complex one in neighbouring columns.
dense<cplx> whole_vectors(const std::vector<cplx>&, const dense<cplx>& v) { return v; }
dense<cplx> whole_vectors(const std::vector<cplx>& w, const dense<double>& v) {
  return dense(v.rows, v.columns, [&](index i, index j) {
    return w[j].im == 0 ? cplx(v(i, j)) : w[j].im > 0 ? cplx(v(i, j), v(i, j + 1)) : cplx(v(i, j - 1), -v(i, j));
  });
}
// A V = V W, and V^H A = W V^H for left vectors.
template <class T>
testing::AssertionResult are_vectors(side which, const dense<T>& a, const std::vector<cplx>& w, const dense<T>& v,
                                     index roundings) {
  const dense<cplx> whole = whole_vectors(w, v);
  const auto av = multiplied(which == side::right ? a : adjoint_of(a), whole);
  const auto vw = dense(v.rows, v.columns, [&](index i, index j) {
    return times(widen(whole(i, j)), widen(which == side::right ? w[j] : conjugate(w[j])));
  });
  return near(av, vw, largest_row(a), roundings);
}

template <class T>
struct eigenvectors : matrices<T> {};
TYPED_TEST_SUITE(eigenvectors, scalar_types);

TYPED_TEST(eigenvectors, of_schur_forms) {
  using T = TypeParam;
  const index n = 9;
  const dense<T> r = this->random(n, n), one(n, n, [](index i, index j) { return T(i == j); });
  // What stands at (i, i), (i, i + 1) and (i + 1, i) of a pair, and on the diagonal elsewhere.
  struct {
    const char* name;
    double pair, upper, lower, step, beside;
  } const cases[] = {{"ordinary", 2, 3, -1, 1, 1},
                     {"lower larger", 2, 0.1, -30, 1, 1},
                     {"all alike", 1, 1, -1, 0, 1},
                     {"tiny", 1e-270, 1e-270, -2e-270, 1e-271, 1e-270},
                     {"far apart", 1e-180, 1, -1e-190, 1, 1e130},
                     {"diagonal", 1, 1, -1, 1, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto pair = [&](index i) { return !is_complex<T> && (i == 0 || i == 4 || i == 7); };
    const dense<T> a(n, n, [&](index i, index j) {
      if (pair(i) && j == i + 1) return T(c.upper);
      if (pair(j) && i == j + 1) return T(c.lower);
      if (i == j) return T(pair(i) || (i && pair(i - 1)) ? c.pair : c.step * static_cast<double>(i));
      return i < j ? narrow(wide(c.beside) * widen(r(i, j))) : T(0);
    });
    std::vector<cplx> w(n);
    for (index i = 0; i < n; ++i) w[i] = eigenvalue(n, {&a(0, 0), n}, i);
    std::vector<T> work(2 * n);
    std::vector<double> sums(n);
    dense<T> t = a, left = one, right = one;
    const auto vectors = [&](which_vectors which, const int* selected, dense<T>& l, dense<T>& r) {
      const matrix<T> vl{&l(0, 0), n}, vr{&r(0, 0), n};
      trevc<T>(which, selected, n, {&t(0, 0), n}, &vl, &vr, work.data(), sums.data());
    };
    vectors(which_vectors::all, nullptr, left, right);
    EXPECT_TRUE(same_bits(&t(0, 0), &a(0, 0), n * n));
    EXPECT_TRUE(are_vectors(side::left, a, w, left, 10 + n));
    EXPECT_TRUE(are_vectors(side::right, a, w, right, 10 + n));
    for (const dense<T>& v : {left, right}) {
      const dense<cplx> whole = whole_vectors(w, v);
      for (index j = 0; j < n; ++j) {
        double most = 0;
        for (index i = 0; i < n; ++i) most = std::max(most, size(whole(i, j)));
        EXPECT_NEAR(most, 1, 1e-15);
      }
    }

    dense<T> q_left = one, q_right = one, some_left = one, some_right = one;
    vectors(which_vectors::carried_back, nullptr, q_left, q_right);
    EXPECT_TRUE(near(q_left, left, 1, 2));
    EXPECT_TRUE(near(q_right, right, 1, 2));
    const int selected[n] = {0, 1, 0, 1, 0, 0, 1, 1, 0};  // of a pair either member will do
    vectors(which_vectors::selected, selected, some_left, some_right);
    index column = 0;
    for (index j = 0; j < n; ++j)
      if (selected[j] || (pair(j) && selected[j + 1]) || (j && pair(j - 1) && selected[j - 1])) {
        EXPECT_TRUE(same_bits(&some_left(0, column), &left(0, j), n));
        EXPECT_TRUE(same_bits(&some_right(0, column++), &right(0, j), n));
      }
    EXPECT_EQ(column, is_complex<T> ? 4 : 6);
  }
}

}  // namespace ruv::test
