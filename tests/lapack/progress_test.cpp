// What the long factorizations report while they work, and what they leave when they are told to stop. The first
// callback installed stays, so these tests have a program of their own.
#include "lapack/linear/linear.h"
#include "service/service.h"
#include "support/plain.h"

namespace ruv::test {

std::vector<int> steps;
std::string stage;
int stop_at;

int record(int thread, int step, const char* name, int length) {
  EXPECT_EQ(thread, 0);
  steps.push_back(step);
  stage.assign(name, length);
  return step == stop_at;
}

enum kind { lu, upper_cholesky, lower_cholesky };

template <class T>
struct factorization {
  argument<T> a;
  int info;

  factorization(kind k, const dense<T>& source, int stop = 0) : a(source, CblasColMajor) {
    svc_set_progress(record);
    steps.clear();
    stop_at = stop;
    const matrix<T> view{a, a.ld};
    std::vector<int> pivots(std::min(source.rows, source.columns));
    info = k == lu ? getrf(source.rows, source.columns, view, pivots.data())
                   : potrf(k == upper_cholesky ? uplo::upper : uplo::lower, source.rows, view);
    const bool complex = std::is_same_v<T, cplx>;
    EXPECT_TRUE(steps.empty() || stage == (k == lu ? complex ? "ZGETRF" : "DGETRF" : complex ? "ZPOTRF" : "DPOTRF"));
  }
};

template <class T>
class progress : public testing::Test {
 protected:
  // Positive definite, with something to eliminate in every column.
  static dense<T> matrix(index m, index n) {
    return dense(m, n, [&](index i, index j) { return T(i == j ? 2.0 * (m + n) : 1.0 / (1 + i + j)); });
  }
  static std::vector<int> up_to(int n, int width) {
    std::vector<int> all;
    for (int done = width; done < n; done += width) all.push_back(done);
    all.push_back(n);
    return all;
  }
  static constexpr int lu_panel = std::is_same_v<T, cplx> ? 16 : 8, cholesky_panel = 24;
};
using scalar_types = testing::Types<double, cplx>;
TYPED_TEST_SUITE(progress, scalar_types);

TYPED_TEST(progress, is_told_after_each_panel) {
  using T = TypeParam;
  const struct {
    kind k;
    int m, n;
    std::vector<int> steps;
  } cases[] = {
      {lu, 0, 3, {}},
      {lu, 12, 8, {8}},
      {lu, 5, 100, {std::is_same_v<T, cplx> ? 5 : 100}},
      {lu, 100, 100, this->up_to(100, this->lu_panel)},
      {lu, 300, 300, this->up_to(300, this->lu_panel)},
      {lower_cholesky, 127, 127, {}},
      {upper_cholesky, 128, 128, {128}},
      {lower_cholesky, 300, 300, this->up_to(300, this->cholesky_panel)},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(factorization<T>(c.k, this->matrix(c.m, c.n)).info, 0);
    EXPECT_EQ(steps, c.steps) << c.m << " by " << c.n;
  }
}

TYPED_TEST(progress, can_stop_a_factorization) {
  for (const kind k : {lu, upper_cholesky, lower_cholesky}) {
    const int first = k == lu ? this->lu_panel : this->cholesky_panel;
    const factorization<TypeParam> f(k, this->matrix(300, 300), first);
    EXPECT_EQ(f.info, 0);
    EXPECT_EQ(steps, std::vector{first});
    EXPECT_TRUE(f.a.kept_except([&](index i, index j) { return j < first && (k == lu || i < first); }));
  }
}

// The panel that fails is still reported, and a stop there does not hide the failure.
TYPED_TEST(progress, is_told_of_a_panel_that_fails) {
  auto a = this->matrix(300, 300);
  a(199, 199) = TypeParam(-1);
  for (const kind k : {upper_cholesky, lower_cholesky})
    for (const int stop : {0, 216}) {
      EXPECT_EQ(factorization<TypeParam>(k, a, stop).info, 200);
      EXPECT_EQ(steps, this->up_to(216, this->cholesky_panel));
    }
}

}  // namespace ruv::test
