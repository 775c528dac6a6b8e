// The limits between two ways to the same bits: each with the call that it was made for, just below it and just beyond.
#include "limits.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "routine.h"

namespace ruv::bench {
namespace {

// That of a product, or of the one that a routine does a part of: m rows and n columns of C, which take k terms.
struct shape {
  index m, n, k;
};

// The columns of a matrix lie as close as an odd number of cache lines allows, or 4 KB apart.
template <class T>
class operands {
  std::vector<T> matrices[3];
  const bool collide;

 public:
  explicit operands(bool collide) : collide(collide) {}
  matrix<T> operator()(int which, index rows, index columns) {
    const index line = 64 / sizeof(T), page = 64 * line;
    const index ld = collide ? (rows + page - 1) / page * page : ((rows + line - 1) / line | 1) * line;
    std::vector<T>& x = matrices[which];
    if (x.empty()) {
      x.assign(ld * columns, T(1e-3));
      for (index i = 0; i < rows && i < columns; ++i) x[i * (ld + 1)] = T(2);  // so that solutions stay in range
    }
    return {x.data(), ld};
  }
};

constexpr op plain = op::none, transposed = op::conj_trans;
template <class T>
void gemm_of(op transa, op transb, const shape& s, operands<T>& x) {
  const matrix<T> a = transa == plain ? x(0, s.m, s.k) : x(0, s.k, s.m);
  const matrix<T> b = transb == plain ? x(1, s.k, s.n) : x(1, s.n, s.k);
  gemm(transa, transb, s.m, s.n, s.k, T(1), a, b, T(0), x(2, s.m, s.n));
}
template <class T>
void herk_of(op trans, const shape& s, operands<T>& x) {
  herk(uplo::lower, trans, s.m, s.k, 1, trans == plain ? x(0, s.m, s.k) : x(0, s.k, s.m), 0, x(2, s.m, s.m));
}
template <class T>
void trsm_of(side at, const shape& s, operands<T>& x) {
  trsm(at, uplo::lower, plain, diag::non_unit, s.m, s.n, T(1), x(0, s.k, s.k), x(1, s.m, s.n));
}
template <class T>
void trmm_of(side at, const shape& s, operands<T>& x) {
  trmm(at, uplo::lower, plain, diag::unit, s.m, s.n, T(1), x(0, s.k, s.k), x(1, s.m, s.n));
}
template <class T>
void hemm_of(side at, const shape& s, operands<T>& x) {
  hemm(at, uplo::lower, s.m, s.n, T(1), x(0, s.k, s.k), x(1, s.m, s.n), T(0), x(2, s.m, s.n));
}
template <class T>
void gemv_of(op trans, const shape& s, operands<T>& x) {
  gemv(trans, s.m, s.n, T(1), x(0, s.m, s.n), x(1, s.m + s.n, 1).data, 1, T(1), x(2, s.m + s.n, 1).data, 1);
}

template <class T>
struct routine_of_shape {
  const char* name;
  void (*run)(const shape&, operands<T>&);
};
template <class T>
constexpr routine_of_shape<T> routines_of_shape[] = {
    {"gemm NN", [](const shape& s, operands<T>& x) { gemm_of(plain, plain, s, x); }},
    {"gemm NT", [](const shape& s, operands<T>& x) { gemm_of(plain, transposed, s, x); }},
    {"gemm TN", [](const shape& s, operands<T>& x) { gemm_of(transposed, plain, s, x); }},
    {"gemm TT", [](const shape& s, operands<T>& x) { gemm_of(transposed, transposed, s, x); }},
    {"herk N", [](const shape& s, operands<T>& x) { herk_of(plain, s, x); }},
    {"herk T", [](const shape& s, operands<T>& x) { herk_of(transposed, s, x); }},
    {"trsm L", [](const shape& s, operands<T>& x) { trsm_of(side::left, s, x); }},
    {"trsm R", [](const shape& s, operands<T>& x) { trsm_of(side::right, s, x); }},
    {"trmm L", [](const shape& s, operands<T>& x) { trmm_of(side::left, s, x); }},
    {"trmm R", [](const shape& s, operands<T>& x) { trmm_of(side::right, s, x); }},
    {"hemm L", [](const shape& s, operands<T>& x) { hemm_of(side::left, s, x); }},
    {"hemm R", [](const shape& s, operands<T>& x) { hemm_of(side::right, s, x); }},
    {"gemv N", [](const shape& s, operands<T>& x) { gemv_of(plain, s, x); }},
    {"gemv T", [](const shape& s, operands<T>& x) { gemv_of(transposed, s, x); }},
};

struct limit {
  const char *name, *call;
  shape below, beyond;
  bool collide = false;
};
// By the files that they stand in.
constexpr limit limits[] = {
    {"rows_for_lanes", "dgemm TN", {7, 1000, 3}, {8, 1000, 3}},  // dgemm.cpp
    {"near", "dgemm NN", {256, 256, 4}, {260, 256, 4}},
    {"most_rows", "dgemm NN", {4, 1000, 4}, {5, 1000, 4}},  // dgemm_updates.h
    {"few_rows", "dgemm NN", {7, 40, 10}, {8, 40, 10}},     // dgemm_few_rows.h
    {"small_elements", "dgemm NN", {7, 40, 10}, {7, 41, 10}},
    {"columns_for_a", "dgemm NN", {1000, 32, 1000}, {1000, 33, 1000}},  // dgemm_packed.h
    {"columns_for_colliding_a", "dgemm NN", {1000, 6, 1000}, {1000, 7, 1000}, true},
    {"rows_for_b", "dgemm NN", {96, 1000, 1000}, {97, 1000, 1000}},
    {"rows_for_transposed_b", "dgemm NT", {32, 1000, 1000}, {36, 1000, 1000}},
    {"rows_for_colliding_b", "dgemm NT", {16, 1000, 1000}, {20, 1000, 1000}, true},
    {"small_size", "dgemm NN", {128, 128, 128}, {132, 128, 128}},
    {"few_columns", "dgemm TN", {1000, 16, 1000}, {1000, 17, 1000}},
    {"many_rows", "dgemm TN", {99, 8, 1000}, {100, 8, 1000}},
    {"columns_for_long_row", "zgemm NT", {1, 7, 100}, {1, 8, 100}},  // zgemm.cpp
    {"rows_for_lanes", "zgemm TN", {12, 100, 3}, {13, 100, 3}},
    {"most_rows", "zgemm NN", {4, 100, 4}, {5, 100, 4}},            // zgemm_updates.h
    {"columns_for_a", "zgemm NN", {300, 24, 300}, {300, 25, 300}},  // zgemm_packed.h
    {"rows_for_b", "zgemm NN", {32, 300, 300}, {33, 300, 300}},
    {"real_terms", "dherk N", {100, 100, 3}, {100, 100, 4}},    // few_terms.h
    {"several rows", "dhemm R", {3, 100, 100}, {4, 100, 100}},  // hemm.cpp
    {"several rows", "zhemm R", {2, 100, 100}, {3, 100, 100}},
    {"one group", "dtrsm L", {4, 100, 4}, {5, 100, 5}},  // dtrsm.cpp
    {"few rows", "dtrsm R", {4, 32, 32}, {5, 32, 32}},
    {"from memory", "zgemv N", {880, 880, 1}, {900, 900, 1}},             // gemv.cpp
    {"copy of a triangle", "dtrsm L", {64, 15, 64}, {64, 16, 64}, true},  // triangle_copy.h
    {"copy of a triangle", "dtrmm L", {64, 15, 64}, {64, 16, 64}, true},
};

// Seconds for each operation on either side of a limit. The two take turns, so that what disturbs one disturbs both.
template <class T>
void time_both(const limit& l, double (&each)[2]) {
  const auto* routine = routines_of_shape<T>;
  while (std::strcmp(routine->name, l.call + 1) != 0) ++routine;
  const shape sides[] = {l.below, l.beyond};
  operands<T> arrays[] = {operands<T>(l.collide), operands<T>(l.collide)};
  each[0] = each[1] = 1e300;
  for (int round = 0; round < 20; ++round)
    for (int i = 0; i < 2; ++i) {
      const shape& s = sides[i];
      const double operations = static_cast<double>(s.m) * s.n * s.k;
      const auto run = [&] { routine->run(s, arrays[i]); };
      each[i] = std::min(each[i], seconds(1 + static_cast<int>(1e6 / operations), run) / operations);
    }
}

}  // namespace

void compare_limits() {
  std::printf("%-28s %-10s %18s %18s  time for each operation beyond the limit, in times of that below\n", "limit",
              "call", "below", "beyond");
  for (const limit& l : limits) {
    double each[2];
    l.call[0] == 'z' ? time_both<cplx>(l, each) : time_both<double>(l, each);
    const auto text = [](const shape& s) {
      return std::to_string(s.m) + " x " + std::to_string(s.n) + " x " + std::to_string(s.k);
    };
    const double times = each[1] / each[0];
    std::printf("%-28s %-10s %18s %18s %8.2f%s\n", l.name, l.call, text(l.below).c_str(), text(l.beyond).c_str(), times,
                times > 1.25 || times < 0.8 ? " !" : "");
  }
}

}  // namespace ruv::bench
