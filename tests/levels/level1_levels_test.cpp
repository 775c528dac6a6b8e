// What the levels share in level 1, to the last bit, and in which order each of them forms its sums.
#include <algorithm>

#include "support/judge.h"
#include "support/levels.h"
#include "support/print.h"
#include "support/process.h"

namespace ruv::test {

// An array as any kernel wants it.
struct array {
  double* data;
  template <class T>
  operator T*() const {
    return reinterpret_cast<T*>(data);
  }
};
struct call {
  index n, incx, incy;
  array x, y;
  double result[2];
  void returned(double r) { result[0] = r; }
  void returned(cplx r) { result[0] = r.re, result[1] = r.im; }
};
template <auto kernel>
void one(const kernels& k, call& c) {
  c.returned((k.*kernel)(c.n, c.x, c.incx));
}
template <auto kernel>
void two(const kernels& k, call& c) {
  const auto run = [&] { return (k.*kernel)(c.n, c.x, c.incx, c.y, c.incy); };
  if constexpr (std::is_void_v<decltype(run())>)
    run();
  else
    c.returned(run());
}
// Orders seldom show in a result that was formed in extended precision, so this takes many short vectors.
template <auto kernel>
void many(const kernels& k, call& c) {
  for (index i = 0; i < 1600; ++i) c.y.data[i] = (k.*kernel)((i + c.n) % 12, array{c.x.data + i}, c.incx);
}
const cplx factor(0.7, -0.4);

// The levels from compat up: those of one letter give the same bits. Where ssse3 has two builds, its letter is that of
// its own; the other one has the letter of sse42.
struct routine {
  std::string name, letters;
  std::vector<std::uint16_t> prints;  // of all that they give, for the letters from a on
  void (*run)(const kernels& k, call& c);
  bool two_builds = false;
} const routines[] = {
    {"dcopy", "bbbbaaa", {0x5ac1, 0xd3f7}, two<&kernels::dcopy>},
    {"zcopy", "bbbbaaa", {0x941e, 0x8369}, two<&kernels::zcopy>},
    {"dswap", "bbbbbaa", {0xc283, 0xa492}, two<&kernels::dswap>},
    {"zswap", "bbbbbaa", {0x64fa, 0x4159}, two<&kernels::zswap>},
    {"dscal", "aaaaaaa", {0xb3db}, [](auto& k, auto& c) { k.dscal(c.n, 0.7, c.x, c.incx); }},
    {"zdscal", "aaaaaaa", {0x1d22}, [](auto& k, auto& c) { k.zdscal(c.n, 0.7, c.x, c.incx); }},
    {"zscal", "bbbbbba", {0x08eb, 0xf786}, [](auto& k, auto& c) { k.zscal(c.n, factor, c.x, c.incx); }},
    {"daxpy", "bbbbbba", {0xf90c, 0xe4c0}, [](auto& k, auto& c) { k.daxpy(c.n, 0.7, c.x, c.incx, c.y, c.incy); }},
    {"zaxpy",
     "eebdcba",
     {0x0ee2, 0x4ad1, 0xaac5, 0x3c39, 0xb1fa},
     [](auto& k, auto& c) { k.zaxpy(c.n, factor, c.x, c.incx, c.y, c.incy); },
     true},
    {"idamax", "cccccba", {0x15ac, 0xdd5e, 0xd04d}, one<&kernels::idamax>},
    {"idamin", "cccccba", {0x2374, 0x5d31, 0x8a02}, one<&kernels::idamin>},
    {"izamax", "cccccba", {0x0ec5, 0x7fca, 0x79b4}, one<&kernels::izamax>},
    {"izamin", "cccccba", {0x930d, 0x2dcc, 0xc28e}, one<&kernels::izamin>},
    {"dasum", "fedcbaa", {0x915e, 0xf16e, 0xe233, 0xb193, 0x2ca7, 0x7ad9}, one<&kernels::dasum>},
    {"dzasum", "fedcbaa", {0xb867, 0xb2f2, 0xf3cc, 0xe712, 0x8371, 0x24d9}, one<&kernels::dzasum>},
    {"ddot", "gfedcba", {0x9437, 0x405f, 0x4dd2, 0xe8ec, 0xdac4, 0xa75f, 0x64c7}, two<&kernels::ddot>},
    {"zdotc", "eedccba", {0xefa8, 0x2e8c, 0xe16d, 0x71c8, 0xf5a0}, two<&kernels::zdotc>},
    {"zdotu", "eedccba", {0x5a48, 0xfc7a, 0x87c3, 0xfdc5, 0x2feb}, two<&kernels::zdotu>},
    {"dnrm2", "bbbbbba", {0xefe7, 0x021a}, many<&kernels::dnrm2>},
    {"dznrm2", "bbbbbba", {0xe4a8, 0xb741}, many<&kernels::dznrm2>},
    {"drot", "bbbbbba", {0x5457, 0x2558}, [](auto& k, auto& c) { k.drot(c.n, c.x, c.incx, c.y, c.incy, 0.7, -0.4); }},
    {"zdrot",
     "cccccba",
     {0x90f2, 0x154a, 0xec11},
     [](auto& k, auto& c) { k.zdrot(c.n, c.x, c.incx, c.y, c.incy, 0.7, -0.4); }},
    {"zrot", "bbbbbba", {0xfc45, 0xf02e}, [](auto& k, auto& c) { k.zrot(c.n, c.x, c.incx, c.y, c.incy, 0.3, factor); }},
    {"drotm",
     "bbbbbba",
     {0x918f, 0x1e94},
     [](auto& k, auto& c) {
       const double param[] = {c.n % 3 - 1.0, 0.7, -0.4, 0.3, 1.1};
       k.drotm(c.n, c.x, c.incx, c.y, c.incy, param);
     }},
    {"drotg",
     "bbbbbba",
     {0x3378, 0x5a6f},
     [](auto& k, auto& c) {
       for (double *x = c.x, *y = c.y, *end = x + c.n; x < end; x += 2, y += 2) k.drotg(x, x + 1, y, y + 1);
     }},
    {"zrotg",
     "bbbbbba",
     {0xb493, 0x007c},
     [](auto& k, auto& c) {
       for (cplx *x = c.x, *y = c.y, *end = x + c.n; x < end; x += 2, y += 2) k.zrotg(x, x + 1, &y->re, y + 1);
     }},
    {"drotmg",
     "bbbbbba",
     {0x50db, 0xad63},
     [](auto& k, auto& c) {
       for (double *x = c.x, *y = c.y, *end = x + c.n; x < end; x += 4, y += 4) k.drotmg(x, x + 1, x + 2, x[3], y);
     }},
};

constexpr std::uint64_t signalling_nan = 0xfff0000000000123;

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
    call c{n, incx, incy, {moved(x, shift_x)}, {moved(y, shift_y)}, {}};
    r.run(k, c);
    std::copy(c.result, c.result + 2, result);
  }
  double result[2] = {};
};

// The prints were taken when every routine agreed with a plain transcript of its steps. They hold for all compilers and
// targets; other ones mean that some result has changed.
void compare_prints(bool own_build) {
  const auto list = levels();
  for (const routine& r : routines) {
    std::string letters = r.letters;
    if (r.two_builds && !own_build) letters[ssse3] = letters[sse42];
    random_numbers numbers;
    std::vector<print> prints(list.size());
    for (const int n : {1, 2, 3, 4, 7, 9, 14, 19, 33, 38, 71, 400})
      for (const auto& [incx, incy] : {std::pair{1, 1}, {-1, -1}, {2, 1}, {0, 1}, {1, 0}, {-2, -1}})
        for (int shifts = 0; shifts < 4; ++shifts) {
          vectors start([&] { return numbers.real(); });
          // Searches differ next to a NaN only, copies where one is signalling.
          if (r.name[0] == 'i' || r.name.find("copy") == 1 || r.name.find("swap") == 1)
            for (int i = n % 7; i < 1700; i += 7) std::memcpy(&start.x[i], &signalling_nan, sizeof(double));
          for (std::size_t l = 0; l < list.size(); ++l) {
            vectors v = start;
            v.run(r, list[l], n, shifts % 2 * 8, incx, shifts / 2 * 8, incy);
            prints[l].add(v.x, std::size(v.x), true);
            prints[l].add(v.y, std::size(v.y), true);
            prints[l].add(v.result, 2, true);
          }
        }
    for (std::size_t l = 0; l < list.size(); ++l)
      EXPECT_EQ(prints[l].value(), r.prints[letters[l] - 'a']) << r.name << ' ' << list[l].level;
  }
}

TEST(level1, results_to_the_last_bit) { compare_prints(true); }

// The processor level is read once, so this takes a process of its own.
TEST(level1, ssse3_takes_the_build_of_sse42_where_it_may) {
  if (!svc_has_sse41()) GTEST_SKIP();
  expect_with_setting("RUV_DEBUG_CPU_TYPE", "4", [] { compare_prints(false); });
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
      {"zdotc", 7, 0, 1, 4, 1, 0, 12, {7, 7, 7, 11, 10, 10, 11}},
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
      EXPECT_EQ(v.result[0] - (c.minus < 0 ? 0x1p53 : 0), c.left[l]) << c.name << ' ' << c.n << ' ' << list[l].level;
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
