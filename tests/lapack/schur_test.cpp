// Schur forms, A Q = Q T: of Hessenberg matrices by the iteration itself.
#include "lapack/nonsymmetric/hessenberg_qr.h"
#include "support/lapack.h"

namespace ruv::test {

template <class T>
struct values_of {
  std::vector<double> re, im;
  std::vector<cplx> both;
  explicit values_of(index n) : re(n), im(n), both(n) {}
  eigenvalues<T> room() {
    if constexpr (is_complex<T>)
      return {both.data()};
    else
      return {re.data(), im.data()};
  }
};

// Triangular, but for blocks (a b; c a) of order 2 with b c < 0 in a real T, and with these eigenvalues on the
// diagonal.
template <class T>
testing::AssertionResult schur_form(const dense<T>& t, eigenvalues<T> w) {
  const auto failed = [](index k, const char* what) { return testing::AssertionFailure() << what << " in row " << k; };
  for (index j = 0; j < t.columns; ++j)
    for (index i = j + 1; i < t.rows; ++i)
      if (!(t(i, j) == T(0)) && (is_complex<T> || i > j + 1)) return failed(i, "something is left");
  values_of<T> expected(t.rows);
  diagonal_values<T>(0, t.rows, {&t(0, 0), t.rows}, expected.room());
  for (index k = 0; k < t.rows; ++k) {
    if (!(w[k] == expected.room()[k])) return failed(k, "another eigenvalue");
    if constexpr (!is_complex<T>)
      if (k > 0 && t(k, k - 1) != 0) {
        if (k > 1 && t(k - 1, k - 2) != 0) return failed(k, "two blocks overlap");
        if (t(k, k) != t(k - 1, k - 1) || !(t(k, k - 1) * t(k - 1, k) < 0)) return failed(k, "no standard form");
      }
  }
  return testing::AssertionSuccess();
}

template <class T>
struct schur : matrices<T> {
  // A Q = Q T and Q^H Q = 1, seen on a vector.
  testing::AssertionResult fits(const dense<T>& a, const dense<T>& q, const dense<T>& t) {
    const index n = a.rows;
    const wides<T> x = this->random_vector(n), turned = times(q, x);
    if (const auto right = near(times(adjoint_of(q), turned), x, std::sqrt(n), 20 + n); !right) return right;
    return near(times(a, turned), times(q, times(t, x)), std::sqrt(n) * largest_row(a), 20 + n);
  }
};
TYPED_TEST_SUITE(schur, scalar_types);

// Orders on both sides of each change of method; the active part may be smaller than the matrix.
TYPED_TEST(schur, of_a_hessenberg_matrix) {
  using T = TypeParam;
  const struct {
    index n, first, end;
  } cases[] = {{1, 0, 1},   {2, 0, 2},   {3, 0, 3},    {9, 3, 4},     {12, 0, 12},   {40, 5, 31},
               {75, 0, 75}, {76, 0, 76}, {90, 13, 82}, {151, 0, 151}, {240, 0, 240}, {600, 0, 600}};
  for (const auto& [n, first, end] : cases) {
    SCOPED_TRACE(testing::Message() << n << ", " << first << " to " << end);
    const dense<T> r = this->random(n, n);
    const auto a = dense(n, n, [&, from = first, to = end](index i, index j) {
      return i <= j || (i == j + 1 && j >= from && i < to) ? r(i, j) : T(0);
    });
    dense<T> t = a, q(n, n, [](index, index) { return nan_of<T>; }), h = a;
    values_of<T> w(n), alone(n);
    const guarded<T> work(n);
    ASSERT_EQ(hseqr<T>(true, factor_wanted::alone, n, first, end, {&t(0, 0), n}, w.room(), {&q(0, 0), n}, {work, n}),
              0);
    EXPECT_TRUE(schur_form<T>(t, w.room()));
    EXPECT_TRUE(this->fits(a, q, t));
    ASSERT_EQ(hseqr<T>(false, factor_wanted::no, n, first, end, {&h(0, 0), n}, alone.room(), {}, {work, n}), 0);
    for (index i = 0; i < n; ++i) {
      double nearest = 1;
      for (index k = 0; k < n; ++k) nearest = std::min(nearest, magnitude(alone.room()[i] - w.room()[k]));
      EXPECT_LT(nearest, 1e-9);
    }
  }
}

// Sizes that leave the range of a double on the way. Where the iteration gives up, it says so, and what it has done
// fits.
TYPED_TEST(schur, of_elements_from_all_over_the_range) {
  using T = TypeParam;
  const struct {
    T a[3][3];
    bool solved;
  } cases[] = {
      {{{T(0x1p-720), T(0), T(0x1p440)}, {T(0x1p-520), T(0), T(-0x1p-40)}, {T(0), T(0x1p-800), T(0x1p-760)}}, true},
      {{{T(-2e-82), T(-209), T(0)}, {number<T>(0, -2e-234), T(0), T(-8e-165)}, {T(0), T(-3e-43), T(4e-139)}}, true},
      {{{T(0), T(1e-170), T(1)}, {T(1e-170), T(0), T(1e-170)}, {T(0), T(1e-170), T(0)}}, true},
      {{{T(0), T(1e150), T(0)}, {T(1), T(0), T(1)}, {T(0), T(1e16), T(0)}}, is_complex<T>}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const index n = 3;
    const auto a = dense(n, n, [&](index i, index j) { return c.a[i][j]; });
    dense<T> t = a, q = a;
    values_of<T> w(n);
    T work[3];
    const index missing =
        hseqr<T>(true, factor_wanted::alone, n, 0, n, {&t(0, 0), n}, w.room(), {&q(0, 0), n}, {work, n});
    EXPECT_EQ(missing == 0, c.solved) << missing;
    EXPECT_TRUE(this->fits(a, q, t));
  }
}

// It would spread, and be looked at until all patience is spent.
TYPED_TEST(schur, of_a_nan_soon_fails) {
  using T = TypeParam;
  const index n = 300;
  dense<T> h = this->random(n, n), q = h;
  h(n / 2, n / 2) = nan_of<T>;
  values_of<T> w(n);
  std::vector<T> work(n);
  EXPECT_GT(hseqr<T>(true, factor_wanted::alone, n, 0, n, {&h(0, 0), n}, w.room(), {&q(0, 0), n}, {work.data(), n}), 0);
}

}  // namespace ruv::test
