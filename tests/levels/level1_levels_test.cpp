// What the levels share in level 1, to the last bit, and in which order each of them forms its sums.
#include <cstdlib>

#include "support/judge.h"
#include "support/levels.h"

namespace ruv::test {

struct call {
  index n, incx, incy;
  double *x, *y;
  double result[2];
  cplx* zx() { return reinterpret_cast<cplx*>(x); }
  cplx* zy() { return reinterpret_cast<cplx*>(y); }
  void returned(double r) { result[0] = r; }
  void returned(cplx r) { result[0] = r.re, result[1] = r.im; }
};
const cplx factor(0.7, -0.4);

// The levels from compat up: those of one letter give the same bits, others differ for some vectors. Where ssse3 has
// two builds, its letter is that of its own; the other one has the letter of sse42.
struct routine {
  std::string name, letters;
  void (*run)(const kernels& k, call& c);
  bool two_builds = false;
} const routines[] = {
    {"dcopy", "aaaaaaa", [](auto& k, auto& c) { k.dcopy(c.n, c.x, c.incx, c.y, c.incy); }},
    {"zcopy", "aaaaaaa", [](auto& k, auto& c) { k.zcopy(c.n, c.zx(), c.incx, c.zy(), c.incy); }},
    {"dswap", "aaaaaaa", [](auto& k, auto& c) { k.dswap(c.n, c.x, c.incx, c.y, c.incy); }},
    {"zswap", "aaaaaaa", [](auto& k, auto& c) { k.zswap(c.n, c.zx(), c.incx, c.zy(), c.incy); }},
    {"dscal", "aaaaaaa", [](auto& k, auto& c) { k.dscal(c.n, 0.7, c.x, c.incx); }},
    {"zdscal", "aaaaaaa", [](auto& k, auto& c) { k.zdscal(c.n, 0.7, c.zx(), c.incx); }},
    {"zscal", "bbbbbba", [](auto& k, auto& c) { k.zscal(c.n, factor, c.zx(), c.incx); }},
    {"daxpy", "bbbbbba", [](auto& k, auto& c) { k.daxpy(c.n, 0.7, c.x, c.incx, c.y, c.incy); }},
    {"zaxpy", "eebdcba", [](auto& k, auto& c) { k.zaxpy(c.n, factor, c.zx(), c.incx, c.zy(), c.incy); }, true},
    {"idamax", "cccccba", [](auto& k, auto& c) { c.returned(k.idamax(c.n, c.x, c.incx)); }},
    {"idamin", "cccccba", [](auto& k, auto& c) { c.returned(k.idamin(c.n, c.x, c.incx)); }},
    {"izamax", "cccccba", [](auto& k, auto& c) { c.returned(k.izamax(c.n, c.zx(), c.incx)); }},
    {"izamin", "cccccba", [](auto& k, auto& c) { c.returned(k.izamin(c.n, c.zx(), c.incx)); }},
    {"dasum", "fedcbaa", [](auto& k, auto& c) { c.returned(k.dasum(c.n, c.x, c.incx)); }},
    {"dzasum", "fedcbaa", [](auto& k, auto& c) { c.returned(k.dzasum(c.n, c.zx(), c.incx)); }},
    {"ddot", "gfedcba", [](auto& k, auto& c) { c.returned(k.ddot(c.n, c.x, c.incx, c.y, c.incy)); }},
    {"zdotc", "ffeccba", [](auto& k, auto& c) { c.returned(k.zdotc(c.n, c.zx(), c.incx, c.zy(), c.incy)); }},
    {"zdotu", "ffeccba", [](auto& k, auto& c) { c.returned(k.zdotu(c.n, c.zx(), c.incx, c.zy(), c.incy)); }},
};

double* moved(double* x, index bytes) { return reinterpret_cast<double*>(reinterpret_cast<char*>(x) + bytes); }

// Vectors at a distance of so many bytes from a 32-byte boundary.
struct vectors {
  alignas(32) double x[1700], y[1700];
  template <class Number>
  vectors(Number number) {
    for (double& v : x) v = number();
    for (double& v : y) v = number();
  }
  void run(const routine& r, const kernels& k, index n, index shift_x, index incx, index shift_y, index incy) {
    call c{n, incx, incy, moved(x, shift_x), moved(y, shift_y), {}};
    r.run(k, c);
    result = c.result[0], second = c.result[1];
  }
  double result = 0, second = 0;
};

void compare_levels(bool own_build) {
  const auto list = levels();
  random_numbers numbers;
  for (const routine& r : routines) {
    std::string letters = r.letters;
    if (r.two_builds && !own_build) letters[ssse3] = letters[sse42];
    bool differ[7][7] = {};
    for (const int n : {1, 2, 3, 7, 9, 14, 19, 38, 71, 400})
      for (const auto& [incx, incy] : {std::pair{1, 1}, {-1, -1}, {2, 1}, {0, 1}})
        for (int shifts = 0; shifts < 4; ++shifts) {
          // Searches differ next to a NaN only.
          const vectors start([&] { return r.name[0] == 'i' && numbers.real() > 0.9 ? nan_value : numbers.real(); });
          std::vector<vectors> after(list.size(), start);
          for (std::size_t l = 0; l < list.size(); ++l)
            after[l].run(r, list[l], n, shifts % 2 * 8, incx, shifts / 2 * 8, incy);
          for (std::size_t a = 0; a < list.size(); ++a)
            for (std::size_t b = 0; b < a; ++b) differ[a][b] |= !same_bits(after[a], after[b]);
        }
    for (std::size_t a = 0; a < list.size(); ++a)
      for (std::size_t b = 0; b < a; ++b)
        EXPECT_EQ(differ[a][b], letters[a] != letters[b]) << r.name << ' ' << list[a].level << ' ' << list[b].level;
  }
}

TEST(level1, levels_share_bits_where_they_should) { compare_levels(true); }

// The processor level is read once, so this takes a process of its own.
TEST(level1, ssse3_takes_the_build_of_sse42_where_it_may) {
  if (!svc_has_sse41()) GTEST_SKIP();
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto compare = [] {
    setenv("RUV_DEBUG_CPU_TYPE", "4", 1);
    compare_levels(false);
    std::exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(compare(), testing::ExitedWithCode(0), "");
}

// Among ones, 2^53 swallows each 1 that is added to it alone; -2^53 ends that. What is left of the ones tells which of
// them met in which order.
TEST(level1, orders_of_summation) {
  struct {
    const char* name;
    index n, shift_x, incx, shift_y, incy, big, minus;  // minus: -1 for none
    double left[7];
  } const cases[] = {
      {"ddot", 45, 0, 1, 0, 1, 30, 7, {41, 41, 43, 44, 44, 44, 42}},
      {"ddot", 21, 8, 1, 8, 1, 0, 18, {16, 17, 17, 19, 11, 11, 18}},
      {"ddot", 21, 8, 1, 0, 1, 4, 17, {17, 7, 7, 15, 14, 14, 19}},
      {"ddot", 21, 0, 1, 8, 1, 1, 11, {17, 9, 9, 16, 15, 15, 18}},
      {"ddot", 45, 0, -1, 0, -1, 38, 3, {41, 41, 43, 39, 39, 35, 35}},
      {"ddot", 21, 0, 2, 0, 1, 16, 24, {16, 16, 16, 18, 18, 19, 19}},
      {"dasum", 39, 0, 1, 0, 1, 11, -1, {28, 28, 34, 36, 36, 32, 32}},
      {"dasum", 21, 8, 1, 0, 1, 0, -1, {16, 16, 18, 20, 12, 16, 16}},
      {"dasum", 35, 0, 2, 0, 1, 12, -1, {28, 28, 20, 28, 28, 32, 32}},
      {"zdotc", 7, 0, 1, 0, 1, 0, 12, {7, 7, 10, 10, 10, 10, 11}},
      {"zdotc", 7, 8, 1, 0, 1, 0, 10, {8, 8, 8, 9, 9, 9, 10}},
      {"zdotc", 7, 0, 2, 0, 1, 0, 20, {12, 12, 8, 11, 11, 9, 10}},
      {"zdotu", 7, 0, 1, 0, 1, 0, 6, {-1, -1, -5, -5, -5, -5, -4}},
      {"zdotu", 7, 0, 2, 0, 1, 0, 20, {-1, -1, -6, -1, -1, -5, -4}},
      // On 32-bit systems doubles may lie between two boundaries of their own size.
      {"ddot", 45, 4, 1, 4, 1, 30, 7, {41, 43, 43, 42, 44, 44, 42}},
      {"ddot", 21, 8, 1, 4, 1, 4, 17, {17, 7, 7, 19, 14, 14, 19}},
      {"dasum", 21, 4, 1, 0, 1, 12, -1, {16, 12, 18, 16, 20, 16, 16}},
      {"zdotc", 7, 4, 1, 0, 1, 0, 12, {7, 7, 7, 11, 10, 10, 11}},
  };
  const auto list = levels();
  for (const auto& c : cases) {
    if (c.shift_x % 8 + c.shift_y % 8 > 0 && sizeof(void*) > 4) continue;
    for (std::size_t l = 0; l < list.size(); ++l) {
      vectors v([] { return 0.0; });
      double *const x = moved(v.x, c.shift_x), *const y = moved(v.y, c.shift_y);
      for (int i = 0; i < 100; ++i) x[i] = y[i] = 1;
      x[c.big] = 0x1p53;
      if (c.minus >= 0) x[c.minus] = -0x1p53;
      const routine* r = routines;
      while (r->name != c.name) ++r;
      v.run(*r, list[l], c.n, c.shift_x, c.incx, c.shift_y, c.incy);
      EXPECT_EQ(v.result - (c.minus < 0 ? 0x1p53 : 0), c.left[l]) << c.name << ' ' << c.n << ' ' << list[l].level;
    }
  }
}

// 1 + 2^-53 + 2^-53 is 1 where the two small products come one after the other.
TEST(level1, orders_of_complex_updates) {
  struct {
    index shift_x, shift_y, inc;
    double more[7];  // than 1, in units of 2^-52
  } const cases[] = {
      {0, 0, 1, {1, 1, 1, 0, 0, 1, 0}}, {0, 1, 1, {1, 1, 1, 1, 0, 1, 0}}, {0, 0, 2, {0, 0, 1, 1, 1, 1, 0}}};
  const auto list = levels();
  for (const auto& c : cases)
    for (std::size_t l = 0; l < list.size(); ++l) {
      alignas(16) double x[] = {1, -1, 0}, y[] = {1, 1, 0, 0};
      y[c.shift_y] = 1, y[c.shift_y + 1] = 0;
      list[l].zaxpy(1, cplx(0x1p-53, 0x1p-53), reinterpret_cast<cplx*>(x), c.inc,
                    reinterpret_cast<cplx*>(y + c.shift_y), c.inc);
      EXPECT_EQ((y[c.shift_y] - 1) * 0x1p52, c.more[l]) << c.shift_y << ' ' << c.inc << ' ' << list[l].level;
    }
}

TEST(level1, updates_fuse_at_avx2_only) {
  for (const kernels& k : levels()) {
    const double x = 1 + 0x1p-30, left = k.level == std::string("avx2") ? 0x1p-60 : 0;
    double y = -(1 + 0x1p-29);
    k.daxpy(1, x, &x, 1, &y, 1);
    EXPECT_EQ(y, left) << k.level;
    cplx z(x, 1 + 0x1p-29);
    k.zscal(1, cplx(x, 1), &z, 1);
    EXPECT_EQ(z.re, left) << k.level;
  }
}

// A NaN met by itself gives way to the next element; one met in a lane leaves the extreme alone.
TEST(level1, searches_next_to_a_nan) {
  struct {
    std::vector<double> x;
    index inc, position[7];
  } const cases[] = {{{1, nan_value, 0.5}, 1, {3, 3, 3, 3, 3, 3, 3}},
                     {{1, 0, nan_value, 0, 0.5}, 2, {1, 1, 1, 1, 1, 3, 3}},
                     {{nan_value, 0, 5, 0, 1, 0, 2}, 2, {4, 4, 4, 4, 4, 2, 2}}};
  const auto list = levels();
  for (const auto& c : cases)
    for (std::size_t l = 0; l < list.size(); ++l)
      EXPECT_EQ(list[l].idamax((c.x.size() - 1) / c.inc + 1, c.x.data(), c.inc), c.position[l]) << list[l].level;
}

// A NaN takes the place of an extreme that it follows in the same lane: so the result tells how many lanes there are,
// and where they begin.
TEST(level1, lanes_of_searches) {
  struct {
    int parts;  // 2: complex
    index n, extreme, nan, position[7];
  } const cases[] = {{1, 16, 2, 6, {7, 7, 7, 7, 7, 3, 8}},        {1, 17, 2, 6, {7, 7, 7, 7, 7, 3, 3}},
                     {1, 29, 2, 10, {11, 11, 11, 11, 11, 3, 11}}, {1, 30, 2, 10, {11, 11, 11, 11, 11, 3, 3}},
                     {2, 351, 1, 5, {7, 7, 7, 7, 7, 2, 6}},       {2, 352, 1, 5, {7, 7, 7, 7, 7, 2, 2}}};
  const auto list = levels();
  for (const auto& c : cases) {
    vectors v([] { return 1.0; });
    v.x[c.extreme * c.parts] = 2, v.x[c.nan * c.parts] = nan_value;
    for (std::size_t l = 0; l < list.size(); ++l) {
      const cplx* const pairs = reinterpret_cast<cplx*>(v.x);
      EXPECT_EQ(c.parts == 1 ? list[l].idamax(c.n, v.x, 1) : list[l].izamax(c.n, pairs, 1), c.position[l])
          << c.n << ' ' << list[l].level;
    }
  }
}

// At the lower levels single elements have always come out as from the x87 unit, which makes a signalling NaN quiet.
TEST(level1, moves_of_signalling_nans) {
  constexpr std::uint64_t signalling = 0xfff0000000000123, quiet = signalling | 0x0008000000000000;
  const auto list = levels();
  for (int l = 0; l < static_cast<int>(list.size()); ++l)
    for (const index inc : {1, 2}) {
      alignas(32) std::uint64_t x[16], copied[16] = {}, swapped[16] = {};
      for (auto& word : x) word = signalling;
      const auto doubles = [](std::uint64_t* words) { return reinterpret_cast<double*>(words); };
      list[l].dcopy(8, doubles(x), inc, doubles(copied), inc);
      list[l].dswap(8, doubles(x), inc, doubles(swapped), inc);
      EXPECT_EQ(copied[0], inc == 2 && l <= ssse3 ? quiet : signalling) << list[l].level << ' ' << inc;
      EXPECT_EQ(swapped[0], inc == 2 && l <= sse42 ? quiet : signalling) << list[l].level << ' ' << inc;
    }
}

}  // namespace ruv::test
