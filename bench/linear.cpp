// Factorizations and inverses as a share of the rate of the general multiply, measured in the same run. `parts` is what
// they have of its operations; the time includes the copy of the matrix that each run works on.
#include "lapack/linear/linear.h"

#include <random>

#include "share_of_gemm.h"

namespace ruv::bench {
namespace {

// Positive definite, with enough beside the diagonal for rows to change places in an LU factorization.
template <class T>
std::vector<T> test_matrix(int n, bool positive) {
  std::mt19937 engine(1);
  std::uniform_real_distribution<double> numbers(-1, 1);
  std::vector<T> a(static_cast<std::size_t>(n) * n);
  for (int j = 0; j < n; ++j)
    for (int i = 0; i <= j; ++i) a[i + j * n] = a[j + i * n] = T(numbers(engine) + (i == j && positive ? n : 0));
  return a;
}

template <class T, class Work>
void measure(benchmark::State& state, double parts, bool positive, Work work) {
  const std::vector<T> source = test_matrix<T>(state.range(0), positive);
  std::vector<int> pivots(state.range(0));
  share_of_gemm<T>(state, parts, [&](index n, auto& o) {
    o.z = source;
    work(n, o, pivots.data());
  });
}

template <class T>
void getrf(benchmark::State& state) {
  measure<T>(state, 1.0 / 3, false, [](index n, auto& o, int* pivots) { ruv::getrf(n, n, o.c(), pivots); });
}
template <class T>
void getri(benchmark::State& state) {  // with the factorization
  measure<T>(state, 1, false, [](index n, auto& o, int* pivots) {
    ruv::getrf(n, n, o.c(), pivots);
    ruv::getri(n, o.c(), pivots, work<T>{o.y.data(), static_cast<index>(o.y.size())});
  });
}
template <class T, uplo Half>
void potrf(benchmark::State& state) {
  measure<T>(state, 1.0 / 6, true, [](index n, auto& o, int*) { ruv::potrf(Half, n, o.c()); });
}
template <class T, uplo Half>
void potri(benchmark::State& state) {  // with the factorization
  measure<T>(state, 0.5, true, [](index n, auto& o, int*) {
    ruv::potrf(Half, n, o.c());
    ruv::potri(Half, n, o.c());
  });
}

// Five bands; the factorization counts as well.
void gbsv(benchmark::State& state) {
  constexpr index n = 1000, ld = 7;
  const index sides = state.range(0);
  std::vector<double> ab(n * ld, 1), b(n * sides, 1);
  for (index j = 0; j < n; ++j) ab[4 + j * ld] = 8;
  const std::vector<double> source = ab, right = b;
  std::vector<int> pivots(n);
  const double best = best_time(state, 1, [&] {
    ab = source, b = right;
    gbtrf<double>(n, n, 2, 2, {ab.data(), ld}, pivots.data());
    gbtrs<double>(op::none, n, 2, 2, sides, {ab.data(), ld}, pivots.data(), {b.data(), n});
  });
  state.counters["ns for a row and side"] = best * 1e9 / static_cast<double>(n * sides);
}

BENCHMARK(gbsv)->Name("dgbsv")->Arg(1)->Arg(8)->Arg(100);
BENCHMARK(getrf<double>)->Name("dgetrf")->Arg(100)->Arg(200)->Arg(2000);
BENCHMARK(getri<double>)->Name("dgetrf+dgetri")->Arg(2000);
BENCHMARK(potrf<double, uplo::lower>)->Name("dpotrf/lower")->Arg(512)->Arg(1024)->Arg(2000);
BENCHMARK(potrf<double, uplo::upper>)->Name("dpotrf/upper")->Arg(512)->Arg(1024)->Arg(2000);
BENCHMARK(potri<double, uplo::lower>)->Name("dpotrf+dpotri/lower")->Arg(2000);
BENCHMARK(potri<double, uplo::upper>)->Name("dpotrf+dpotri/upper")->Arg(2000);
BENCHMARK(getrf<cplx>)->Name("zgetrf")->Arg(1000);
BENCHMARK(potrf<cplx, uplo::lower>)->Name("zpotrf/lower")->Arg(1000);

}  // namespace
}  // namespace ruv::bench
