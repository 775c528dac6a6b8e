// LAPACK functions with several matrices: the columns of each are as far apart as its own leading dimension says.
#include "support/lapack.h"

namespace ruv::test {

constexpr int n = 3;

// Calls a function for matrices of order n in these positions, the leading dimension behind each. Whether those are all
// the same or all different, the results are.
template <class T, class... Parameters>
void expect_spacing(const char* name, void (*function)(Parameters...),
                    const std::array<given, sizeof...(Parameters) - 1>& others, std::initializer_list<int> positions) {
  const auto compute = [&](int apart) {
    auto arguments = others;
    std::vector<std::vector<T>> matrices;
    for (const int position : positions) {
      const int k = static_cast<int>(matrices.size()), ld = n + k * apart;
      std::vector<T>& x = matrices.emplace_back(n * ld, nan_of<T>);
      for (int j = 0; j < n; ++j)
        for (int i = 0; i < n; ++i) x[i + j * ld] = T(i == j ? 5 + i + 2 * k : i < j ? 1. / (1 + i + j + k) : 0);
      arguments[position - 1] = x.data(), arguments[position] = ld;
    }
    int info = 99;
    std::apply([&](auto&... x) { function(x..., &info); }, arguments);
    EXPECT_EQ(info, 0) << name;
    std::vector<T> elements;
    for (const auto& x : matrices)
      for (std::size_t j = 0; j < n; ++j)
        elements.insert(elements.end(), x.begin() + j * x.size() / n, x.begin() + j * x.size() / n + n);
    return elements;
  };
  const std::vector<T> together = compute(0), apart = compute(1);
  for (std::size_t i = 0; i < together.size(); ++i)
    EXPECT_LT(std::abs(widen(apart[i]) - widen(together[i])), 1e-13L) << name << ", matrix " << i / (n * n) + 1;
}

TEST(leading_dimensions, belong_to_their_matrices) {
  constexpr int length = 999;
  double v[length], w[length], work[2 * length], real_work[length];
  const double least = 0;
  int places[length], count, other;
  const given x = nullptr;

  expect_spacing<double>("dgesv", dgesv, {n, n, x, n, places, x, n}, {3, 6});
  expect_spacing<cplx>("zgesv", zgesv, {n, n, x, n, places, x, n}, {3, 6});
  expect_spacing<double>("dposv", dposv, {"U", n, n, x, n, x, n}, {4, 6});
  expect_spacing<cplx>("zposv", zposv, {"U", n, n, x, n, x, n}, {4, 6});
  expect_spacing<double>("dgbsv", dgbsv, {n, 0, 0, n, x, n, places, x, n}, {5, 8});
  expect_spacing<cplx>("zgbsv", zgbsv, {n, 0, 0, n, x, n, places, x, n}, {5, 8});
  expect_spacing<double>("dgesdd", dgesdd, {"A", n, n, x, n, v, x, n, x, n, work, length, places}, {4, 7, 9});
  expect_spacing<cplx>("zgesdd", zgesdd, {"A", n, n, x, n, v, x, n, x, n, work, length, real_work, places}, {4, 7, 9});
  expect_spacing<double>("dgelsd", dgelsd, {n, n, n, x, n, x, n, v, &least, &count, work, length, places}, {4, 6});
  expect_spacing<double>("dgeev", dgeev, {"V", "V", n, x, n, v, w, x, n, x, n, work, length}, {4, 8, 10});
  expect_spacing<cplx>("zgeev", zgeev, {"V", "V", n, x, n, v, x, n, x, n, work, length, real_work}, {4, 7, 9});
  expect_spacing<double>("dgees", dgees, {"V", "N", x, n, x, n, &count, v, w, x, n, work, length, places}, {5, 10});
  expect_spacing<cplx>("zgees", zgees, {"V", "N", x, n, x, n, &count, v, x, n, work, length, real_work, places},
                       {5, 9});
  expect_spacing<double>("dtrexc", dtrexc, {"V", n, x, n, x, n, 1, n, work}, {3, 5});
  expect_spacing<cplx>("ztrexc", ztrexc, {"V", n, x, n, x, n, 1, n}, {3, 5});
  expect_spacing<double>("dtrsyl", dtrsyl, {"N", "N", 1, n, n, x, n, x, n, x, n, v}, {6, 8, 10});
  expect_spacing<cplx>("ztrsyl", ztrsyl, {"N", "N", 1, n, n, x, n, x, n, x, n, v}, {6, 8, 10});

  expect_spacing<double>("dggsvd", dggsvd,
                         {"U", "V", "Q", n, n, n, &count, &other, x, n, x, n, v, w, x, n, x, n, x, n, work, places},
                         {9, 11, 15, 17, 19});
  expect_spacing<cplx>("zggsvd", zggsvd, {"U", "V", "Q", n, n, n, &count, &other, x,    n,         x,     n,
                                          v,   w,   x,   n, x, n, x,      n,      work, real_work, places},
                       {9, 11, 15, 17, 19});
  expect_spacing<double>("dggev", dggev, {"V", "V", n, x, n, x, n, v, w, real_work, x, n, x, n, work, length},
                         {4, 6, 11, 13});
  expect_spacing<cplx>("zggev", zggev, {"V", "V", n, x, n, x, n, v, w, x, n, x, n, work, length, real_work},
                       {4, 6, 10, 12});
  expect_spacing<double>("dgges", dgges,
                         {"V", "V", "N", x, n, x, n, x, n, &count, v, w, real_work, x, n, x, n, work, length, places},
                         {6, 8, 14, 16});
  expect_spacing<double>("dgghrd", dgghrd, {"I", "I", n, 1, n, x, n, x, n, x, n, x, n}, {6, 8, 10, 12});
  expect_spacing<cplx>("zgghrd", zgghrd, {"I", "I", n, 1, n, x, n, x, n, x, n, x, n}, {6, 8, 10, 12});
  expect_spacing<double>("dhgeqz", dhgeqz,
                         {"S", "I", "I", n, 1, n, x, n, x, n, v, w, real_work, x, n, x, n, work, length},
                         {7, 9, 14, 16});
  expect_spacing<cplx>("zhgeqz", zhgeqz,
                       {"S", "I", "I", n, 1, n, x, n, x, n, v, w, x, n, x, n, work, length, real_work}, {7, 9, 13, 15});
  expect_spacing<double>("dtgevc", dtgevc, {"B", "B", x, n, x, n, x, n, x, n, x, n, n, &count, work}, {5, 7, 9, 11});
  expect_spacing<cplx>("ztgevc", ztgevc, {"B", "B", x, n, x, n, x, n, x, n, x, n, n, &count, work, real_work},
                       {5, 7, 9, 11});
  expect_spacing<double>("dtgexc", dtgexc, {1, 1, n, x, n, x, n, x, n, x, n, 1, n, work, length}, {4, 6, 8, 10});
  expect_spacing<cplx>("ztgexc", ztgexc, {1, 1, n, x, n, x, n, x, n, x, n, 1, n}, {4, 6, 8, 10});
}

}  // namespace ruv::test
