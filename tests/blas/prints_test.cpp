// The results of all kernels that take a matrix, to the last bit: each gets many random calls and leaves one print of
// what they gave. The prints were taken when every kernel agreed with a plain transcript of its steps, and hold for all
// compilers and targets. Another print means that some result has changed.
#include <algorithm>
#include <initializer_list>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

#include "core/blas.h"
#include "service/service.h"
#include "support/judge.h"
#include "support/levels.h"
#include "support/memory.h"
#include "support/output.h"
#include "support/print.h"

namespace ruv::test {

using dimensions = std::vector<index>;  // of a call, in the order of the parameters

// Makes the arguments of a call from the types of its parameters.
class arguments {
  random_numbers numbers;
  const index largest, room = 2 * largest * (largest + 4);  // of a complex matrix, in doubles
  const guarded<double> input{2 * room}, output{room + 4};
  const char* const transpositions;  // those that the kernel has
  const index* given = nullptr;      // the next dimension; null if this call may have any
  index size = 0;                    // no dimension of this call is larger
  std::vector<std::string> kinds;    // the options of this call, each with its place, and its size
  double* result = nullptr;
  bool after_vector = false;

  template <class T>
  T choose(std::initializer_list<T> from) {
    return from.begin()[static_cast<index>((numbers.real() + 1) / 2 * static_cast<double>(from.size()))];
  }
  index extent() const { return 2 * size * (size + 4); }
  template <class T>
  T* array() {
    const double* const values = input + 4 * choose<index>({0, 1000, 2000, 5000}) + choose<index>({0, 1, 2, 3});
    if constexpr (std::is_const_v<T>) return reinterpret_cast<T*>(values);
    result = output + choose<index>({0, 1, 2, 3});  // doubles beyond a 32-byte boundary
    std::copy_n(values, extent(), result);
    return reinterpret_cast<std::remove_const_t<T>*>(result);
  }
  void note(const std::string& option) { kinds.push_back(std::to_string(kinds.size() + 1) + ": " + option); }
  template <class P>
  P make() {
    if constexpr (std::is_pointer_v<P>) {
      after_vector = true;
      return array<std::remove_pointer_t<P>>();
    } else if constexpr (std::is_same_v<P, index>) {
      if (std::exchange(after_vector, false)) return choose<index>({1, 1, 1, -1, 2, -2});
      const index n = given ? *given++ : choose<index>({1, 2, 3, 4, 5, 7, 8, 9, 15, 16, 18, 33, 70, 153, largest});
      size = std::max(size, n);
      return n;
    } else if constexpr (std::is_same_v<P, op>) {
      const char letter = transpositions[choose<index>({0, 1, 2}) % std::strlen(transpositions)];
      note(std::string("trans ") + letter);
      return letter == 'N' ? op::none : letter == 'T' ? op::trans : op::conj_trans;
    } else if constexpr (std::is_enum_v<P>) {
      const P option = static_cast<P>(choose({0, 1}));
      if constexpr (std::is_same_v<P, side>) note(option == side::left ? "side L" : "side R");
      if constexpr (std::is_same_v<P, uplo>) note(option == uplo::upper ? "uplo U" : "uplo L");
      if constexpr (std::is_same_v<P, diag>) note(option == diag::unit ? "diag U" : "diag N");
      return option;
    } else if constexpr (std::is_same_v<P, double>) {
      return choose({0.0, 1.0, -1.0, 0.7, -1.3, 0.3});
    } else if constexpr (std::is_same_v<P, cplx>) {
      return {make<double>(), make<double>()};
    } else {
      return {array<std::remove_pointer_t<decltype(P::data)>>(), size + choose<index>({1, 2, 4})};
    }
  }

 public:
  arguments(const char* transpositions, index largest) : largest(largest), transpositions(transpositions) {
    numbers.fill(input);
  }

  // Calls the kernel and takes its results into the print.
  template <class... P>
  void call(void (*kernel)(P...), print_by_kind& to, const dimensions& sizes = {}) {
    size = 0, given = sizes.empty() ? nullptr : sizes.data(), after_vector = false, kinds.clear();
    std::apply(kernel, std::tuple<P...>{make<P>()...});
    std::string shape;
    for (const index n : sizes) shape += (shape.empty() ? "" : " x ") + std::to_string(n);
    if (sizes.empty()) shape = size <= 9 ? "sizes to 9" : size <= 33 ? "sizes to 33" : "sizes to 290";
    kinds.push_back(shape);
    print results;
    results.add(result, extent());
    to.add(kinds, results);
  }
};

// Many calls of all shapes; or, if some are given, of each of these, the fewer the larger it is.
template <auto& kernel>
print_by_kind print_of(const char* transpositions, const std::vector<dimensions>& shapes) {
  const auto size = [](const dimensions& shape) { return *std::max_element(shape.begin(), shape.end()); };
  index largest = 290;
  for (const dimensions& shape : shapes) largest = std::max(largest, size(shape));
  arguments a(transpositions, largest);
  print_by_kind of_all;
  if (shapes.empty())
    for (int i = 0; i < 400; ++i) a.call(kernel, of_all);
  for (const dimensions& shape : shapes)
    for (index i = 0; i < 12000 / size(shape); ++i) a.call(kernel, of_all, shape);
  return of_all;
}

// The kernel with all columns of its triangle.
template <auto& kernel, class = std::remove_reference_t<decltype(kernel)>>
struct whole;
template <auto& kernel, class... P>
struct whole<kernel, void (*)(uplo, index, index, P...)> {
  static void call(uplo half, index n, P... rest) { kernel(half, n, n, rest...); }
};

// The kernel where no work buffer can be had: it then sums in other orders.
template <auto& kernel>
print_by_kind print_without_memory(const char* transpositions, const std::vector<dimensions>& shapes) {
  print_by_kind print;
  printed([&] {  // which is reported
    const memory_refused refused;
    print = print_of<kernel>(transpositions, shapes);
  });
  return print;
}

// An update where every third element of both vectors is zero. Some of its columns stay as they are, and their
// neighbours sum on their own.
template <auto& kernel, class = std::remove_reference_t<decltype(kernel)>>
struct with_zeros;
template <auto& kernel, class T>
struct with_zeros<kernel, void (*)(uplo, index, T, const T*, index, const T*, index, matrix<T>)> {
  static void call(uplo half, index n, T alpha, const T* x, index incx, const T* y, index incy, matrix<T> a) {
    const auto thinned = [n](const T* from, index inc) {
      std::vector<T> to(from, from + (n - 1) * std::abs(inc) + 1);
      for (index i = 0; i < n; i += 3) to[(inc < 0 ? i - n + 1 : i) * inc] = T(0);
      return to;
    };
    kernel(half, n, alpha, thinned(x, incx).data(), incx, thinned(y, incy).data(), incy, a);
  }
};

// A solve with a subnormal number on the diagonal, which has no reciprocal: it goes without blocks. The unknown that it
// belongs to comes last, so that the others stay finite.
template <auto& kernel, class = std::remove_reference_t<decltype(kernel)>>
struct subnormal;
template <auto& kernel, class T>
struct subnormal<kernel, void (*)(side, uplo, op, diag, index, index, T, matrix<const T>, matrix<T>)> {
  static void call(side at, uplo half, op trans, diag, index m, index n, T alpha, matrix<const T> a, matrix<T> b) {
    const index order = at == side::left ? m : n;
    const bool forward = (at == side::left) != ((half == uplo::upper) == (trans == op::none));
    const index last = forward ? order - 1 : 0;
    T& diagonal = const_cast<T&>(a(last, last));
    const T before = std::exchange(diagonal, T(0x1p-1074));
    kernel(at, half, trans, diag::non_unit, m, n, alpha, a, b);
    diagonal = before;
  }
};

// Shapes on both sides of the limits from which on a kernel forms its sums in another order, where those are larger
// than the dimensions above or between them.
const std::vector<dimensions> dgemv_limits = {{29, 3}, {30, 3}, {148, 8}, {149, 8}, {589, 7}, {590, 7}},
                              zgemv_limits = {{38, 4},  {39, 4},  {239, 6}, {240, 6}, {243, 4},
                                              {244, 4}, {263, 2}, {264, 2}, {295, 2}, {296, 2}},
                              dsyr2_limits = {{182}, {183}},
                              ztbsv_limits = {{63, 5}, {64, 5}, {399, 5}, {400, 5}, {700, 5}, {701, 5}},
                              dgemm_limits = {{600, 9, 11},    {601, 9, 11},   {111, 101, 11}, {112, 101, 11},
                                              {111, 599, 11},  {111, 601, 11}, {11, 601, 112}, {12, 601, 112},
                                              {299, 81, 299},  {300, 81, 300}, {260, 79, 260}, {260, 81, 259},
                                              {249, 9, 107},   {250, 9, 107},  {300, 100, 11}, {120, 100, 107},
                                              {120, 101, 107}, {150, 9, 100}},
                              dsymm_limits = {{3, 512}, {3, 513}, {5, 1001}},
                              zsymm_limits = {{3, 512}, {3, 513}, {5, 1001}},
                              dtrmm_limits = {{512, 3}, {513, 3}, {131, 1027}, {1027, 131}},
                              ztrmm_limits = {{131, 513}, {513, 131}, {35, 1027}, {1027, 35}},
                              dtrsm_limits = {{512, 3}, {513, 3}, {1027, 131}},
                              dsyrk_limits = {{511, 20}, {512, 20}, {513, 20}};
// Smaller products may find room on the stack, on some systems more of them than on others.
const std::vector<dimensions> gemm_with_buffer = {{3, 9, 70}, {18, 33, 70}, {153, 16, 33}, {70, 153, 290}};

struct {
  const char *name, *transpositions;
  print_by_kind (*print_all)(const char* transpositions, const std::vector<dimensions>& shapes);
  const char* prints;  // of compat, sse2, .. avx2, and of sse42, avx and avx2 under a reproducibility mode
  std::vector<dimensions> shapes = {};
} const table[] = {
    {"dgemv", "NT", print_of<dgemv_slot>,
     "e5ff3iqfB 2dc4WTzfF 2dc4WTzfF 2dc4WTzfF 3dc9WEcNF f596HWc5Y 7a6cIsE5W "
     "a30d3bzFB 15433vrIq 2808EH3JW"},
    {"zgemv", "NTC", print_of<zgemv_slot>,
     "cd0bmYpUUQ cd0bmYpUUQ cd0bmYpUUQ cd0bmYpUUQ f846m+p7L0 337cEKZp-Q a2faUI4yNB "
     "f846m+p7L0 ce8dSZaUZF bbb1mIhD2D"},
    {"dger", "NT", print_of<dger_slot>,
     "bda2Apq bda2Apq bda2Apq 70e6RkD 70e6RkD 70e6RkD 7b67Z9q "
     "70e6RkD 70e6RkD 7b67Z9q"},
    {"zgerc", "NTC", print_of<zgerc_slot>,
     "90d0ZZ5 90d0ZZ5 90d0ZZ5 bddeKxj bddeKxj 90d0ZZ5 c459-x9 "
     "bddeKxj 90d0ZZ5 c459-x9"},
    {"zgeru", "NTC", print_of<zgeru_slot>,
     "94daknm 94daknm 94daknm 2fb0+mG 2fb0+mG 94daknm 31a0KfV "
     "2fb0+mG 94daknm 31a0KfV"},
    {"dsymv", "NT", print_of<dsymv_slot>,
     "425a-CpWL 0534sgR-G 0534sgR-G 0534sgR-G 425a-CpWL c9a2eLWPM 6679Q8Rfs "
     "425a-CpWL c9a2eLWPM 6679Q8Rfs"},
    {"zhemv", "NTC", print_of<zhemv_slot>,
     "e839D+HaI e839D+HaI 8c58Ibydi 8c58Ibydi 8c58Ibydi c40cJI3S0 dc34Vl-Wr "
     "8c58Ibydi c40cJI3S0 dc34Vl-Wr"},
    {"dsyr", "NT", print_of<dsyr_slot>,
     "9223WIQKa 9223WIQKa 9223WIQKa 9223WIQKa 9223WIQKa 9223WIQKa 0a38UxkB2 "
     "9223WIQKa 9223WIQKa 0a38UxkB2"},
    {"zher", "NTC", print_of<zher_slot>,
     "90c5bVmkO 90c5bVmkO 90c5bVmkO 660bOoEWQ 660bOoEWQ 90c5bVmkO cbacLyOaK "
     "660bOoEWQ 90c5bVmkO cbacLyOaK"},
    {"dspr", "NT", print_of<dspr_slot>,
     "bf25mWDbs bf25mWDbs bf25mWDbs bf25mWDbs bf25mWDbs bf25mWDbs ae36po2h9 "
     "bf25mWDbs bf25mWDbs ae36po2h9"},
    {"zhpr", "NTC", print_of<zhpr_slot>,
     "f2b0GY89J f2b0GY89J f2b0GY89J b2df9CbkK b2df9CbkK f2b0GY89J f2e7Sue9k "
     "b2df9CbkK f2b0GY89J f2e7Sue9k"},
    {"dsyr2", "NT", print_of<dsyr2_slot>,
     "b084zSS99 b084zSS99 b084zSS99 b084zSS99 af7bASS98 af7bASS98 0e6cYg9GW "
     "b084zSS99 b084zSS99 88d5iTfVR"},
    {"zher2", "NTC", print_of<zher2_slot>,
     "5859TYNL0 5859TYNL0 082f2hVty 082f2hVty 082f2hVty 082f2hVty 2f50-5Uzs "
     "082f2hVty 082f2hVty 73ffgnyWi"},
    {"dtrmv", "NT", print_of<dtrmv_slot>,
     "91dcnqgZ94LpC ef7agebCd-CZP ef7agebCd-CZP ef7agebCd-CZP c557hAbdswcpC 882bgSIktkSSb a335hUyoWE+Tv "
     "91dcnqgZ94LpC 4db5Zdgs7eOSb d53fNJYoGJ2Tv"},
    {"ztrmv", "NTC", print_of<ztrmv_slot>,
     "84adpGet1b2JYn 84adpGet1b2JYn 84adpGet1b2JYn 84adpGet1b2JYn 84adpGet1b2JYn 82d74XIcrgAdvC 9ef4Dq+ZzCR731 "
     "84adpGet1b2JYn 8d1fIjvRHo9Xk4 59dfaV+cFhKt31"},
    {"dtrsv", "NT", print_of<dtrsv_slot>,
     "466fnf5Lxwc0Q 96d25eezDr02T 96d25eezDr02T 96d25eezDr02T b469AOeYVlv0Q 9f41PuLKhbcxT f64b2B0ONrS4f "
     "466fnf5Lxwc0Q 3c66mK5BvEYLT a3eeGnzBODqcf"},
    {"ztrsv", "NTC", print_of<ztrsv_slot>,
     "0899-x5jp1Fj5y 0899-x5jp1Fj5y 0f67mvijlTTB0b 0f67mvijlTTB0b 9f25pCiWlJ52Mb 3e55BmpZLLIkpa f9eae+N4ecAk-v "
     "9f25pCiWlJ52Mb 4469eYzXNwDeca d4dfn6GEa7XfEv"},
    {"dtpmv", "NT", print_of<dtpmv_slot>,
     "4099e8+tTdp3C afa5Bp+YFSi8U afa5Bp+YFSi8U afa5Bp+YFSi8U 4099e8+tTdp3C be10ki+szDfWC 04e7jgJtZUeP+ "
     "4099e8+tTdp3C be10ki+szDfWC 04e7jgJtZUeP+"},
    {"ztpmv", "NTC", print_of<ztpmv_slot>,
     "99d4NvyZS+HXDf 99d4NvyZS+HXDf 99d4NvyZS+HXDf 99d4NvyZS+HXDf 99d4NvyZS+HXDf 6c1a45Mo-57Vwf e468s2B90THz9H "
     "99d4NvyZS+HXDf 6c1a45Mo-57Vwf e468s2B90THz9H"},
    {"dtpsv", "NT", print_of<dtpsv_slot>,
     "de9fA6U+NnTUx 4bb4A1UtwBiux 4bb4A1UtwBiux 4bb4A1UtwBiux de9fA6U+NnTUx bc7dcWUj3Yerx c386rvHAEtuk6 "
     "de9fA6U+NnTUx bc7dcWUj3Yerx c386rvHAEtuk6"},
    {"ztpsv", "NTC", print_of<ztpsv_slot>,
     "45fbd4n7pcfltv 45fbd4n7pcfltv a646ZetLRFHcch a646ZetLRFHcch a646ZetLRFHcch 4967AVdLMcAopk eaaaFJNeVZ370O "
     "a646ZetLRFHcch 4967AVdLMcAopk eaaaFJNeVZ370O"},
    {"dtbsv", "NT", print_of<dtbsv_slot>,
     "a79dlK2GYkARV 9f75jr2DD1YcV 9f75jr2DD1YcV 9f75jr2DD1YcV a79dlK2GYkARV b5945b2s9W2UO 3fb61kyYfNBc4 "
     "a79dlK2GYkARV 1170i42XpHcRO 3fb61kyYfNBc4"},
    {"ztbsv", "NTC", print_of<ztbsv_slot>,
     "5ccbhBh1MYpenM 5ccbhBh1MYpenM 5ccbhBh1MYpenM 6a60fu5-9DK2nM 5368Wg0G9g1hm- f621rhj1Ywr9rV 39a0foNkuTv+Gz "
     "5368Wg0G9g1hm- f621rhj1Ywr9rV 39a0foNkuTv+Gz"},
    {"dgemm", "NT", print_of<dgemm_slot>,
     "5f1bKsP8llA bc5676563K- f133JukLom- 652a5fzXpP5 376dU+eXxqg 361cH99cjfj 3c4fAQxTFXw "
     "376dU+eXxqg 361cH99cjfj 3c4fAQxTFXw"},
    {"zgemm", "NTC", print_of<zgemm_slot>,
     "83c8mzzGVUcgb 83c8mzzGVUcgb 83c8mzzGVUcgb 3301QUfDm2yki 3301QUfDm2yki 8ebeQSsUQy+mC 7463q3VLoz+iy "
     "3301QUfDm2yki 8ebeQSsUQy+mC 7463q3VLoz+iy"},
    {"dsymm", "NT", print_of<dsymm_slot>,
     "a670tnvSnQA 7ccfh7NLkGh b1de3SFb0-r 8afds3u8nha 360d1yXKZnl 509cZaNXzCY 6baet40J2-K "
     "360d1yXKZnl 509cZaNXzCY 6baet40J2-K"},
    {"zhemm", "NTC", print_of<zhemm_slot>,
     "45f0LZWAOcI 45f0LZWAOcI 45f0LZWAOcI ab49f4UgX-y ab49f4UgX-y 7b31o0ovns5 a5fdUdY0idp "
     "ab49f4UgX-y 7b31o0ovns5 a5fdUdY0idp"},
    {"zsymm", "NTC", print_of<zsymm_slot>,
     "1bbe2uLTr4U 1bbe2uLTr4U 1bbe2uLTr4U 68f2cYN0qsu 68f2cYN0qsu fca3MU1KC01 211bYHqCjXM "
     "68f2cYN0qsu fca3MU1KC01 211bYHqCjXM"},
    {"dsyrk", "NT", print_of<dsyrk_slot>,
     "4960PpABgyh 3018vuAIjs4 91cdNqSyxER 0196XV+xpmx 4279tBFeXUm 7209lLE5fya 5dd6qNjBrBz "
     "4279tBFeXUm 7209lLE5fya 5dd6qNjBrBz"},
    {"zherk", "NC", print_of<zherk_slot>,
     "cdccJXgHNHC cdccJXgHNHC cdccJXgHNHC f61a9Kz0HHC f61a9Kz0HHC f395F6qP7UL a222z8UO0NE "
     "f61a9Kz0HHC f395F6qP7UL a222z8UO0NE"},
    {"zsyrk", "NT", print_of<zsyrk_slot>,
     "772dp4MrlWG 772dp4MrlWG 772dp4MrlWG a15bHR6sWJ4 a15bHR6sWJ4 0d82qR1Q0Rr 2d2aXDW24N+ "
     "a15bHR6sWJ4 0d82qR1Q0Rr 2d2aXDW24N+"},
    {"dsyr2k", "NT", print_of<dsyr2k_slot>,
     "b860-weWQxI 23f1hsevmnK ed023BzOvKx d6d06r+7Uam 1506UZ+VQKW efa6Hr-AQeo 9e51UajfSLd "
     "1506UZ+VQKW efa6Hr-AQeo 9e51UajfSLd"},
    {"zher2k", "NC", print_of<zher2k_slot>,
     "3ed67olIuVI 3ed67olIuVI 3ed67olIuVI ba0eIqkss7Q ba0eIqkss7Q dc5cy7YdNnz 4deaEM0vYGK "
     "ba0eIqkss7Q dc5cy7YdNnz 4deaEM0vYGK"},
    {"zsyr2k", "NT", print_of<zsyr2k_slot>,
     "dead5AVKzxi dead5AVKzxi dead5AVKzxi bf12QQzs9g4 bf12QQzs9g4 f33debm2LgM f9b9mNu30EA "
     "bf12QQzs9g4 f33debm2LgM f9b9mNu30EA"},
    {"dtrmm", "NT", print_of<dtrmm_slot>,
     "ba3dtVkFgs4Ip+U 65e8bD1bQiUj1Bt 719d+ib2s5rcUJt df5e2-wPyierS6t d7b5DdVocRbXomU 622dfHY7IEDRWbr 76d4GB0rEsRmxF3 "
     "d7b5DdVocRbXomU 622dfHY7IEDRWbr 76d4GB0rEsRmxF3"},
    {"ztrmm", "NTC", print_of<ztrmm_slot>,
     "7df7UECOzhFAbxTj 7df7UECOzhFAbxTj 7df7UECOzhFAbxTj 07a4e+yeO9+fdNTj 07a4e+yeO9+fdNTj 4dbfe1eZC7DUAbVD "
     "d275NIVl5H2wSyZm "
     "07a4e+yeO9+fdNTj 4dbfe1eZC7DUAbVD d275NIVl5H2wSyZm"},
    {"dtrsm", "NT", print_of<dtrsm_slot>,
     "c489Ar45Y0oo+-c 2a65CAGxxC733K8 b69d5aXKhte-xK8 ae03KkYejVBDWl3 8b6bxpYsVG7LELv 442a+JUgX4tuXk8 33f83EEmPc7ex32 "
     "8b6bxpYsVG7LELv 442a+JUgX4tuXk8 33f83EEmPc7ex32"},
    {"ztrsm", "NTC", print_of<ztrsm_slot>,
     "264dWEpYdj8GwPzr 264dWEpYdj8GwPzr 264dWEpYdj8GwPzr 676fZ27v1aKT0wzr 676fZ27v1aKT0wzr 12a95c6NTVJe9HMj "
     "b339j8O0dFGlOs3D "
     "676fZ27v1aKT0wzr 12a95c6NTVJe9HMj b339j8O0dFGlOs3D"},
    {"dsymv_lapack", "N", print_of<whole<dsymv_lapack_slot>::call>,
     "3efeDq2a9 dbc64NvHV dbc64NvHV dbc64NvHV dbc64NvHV 2ac5I9IvV 5346R2Wzr "
     "3efeDq2a9 20aaqPg-E e786vbVFk"},
    {"zhemv_lapack", "N", print_of<whole<zhemv_lapack_slot>::call>,
     "9e95LTeMz 56f018Lq9 56f018Lq9 56f018Lq9 56f018Lq9 8944Ey9cy 62fcy1zaO "
     "9e95LTeMz 9b03XzFSX b4d2Ow16s"},
    {"dsyr2_lapack", "N", print_of<whole<dsyr2_lapack_slot>::call>,
     "0b62S48C1 7ae4GVj1u 7ae4GVj1u 7ae4GVj1u 7ae4GVj1u e6f89Cyuy 31a7q55h9 "
     "0b62S48C1 0b62S48C1 fdbeq7gOV"},
    {"zher2_lapack", "N", print_of<whole<zher2_lapack_slot>::call>,
     "f832-+Xi0 a53bN87nM a53bN87nM a53bN87nM a53bN87nM 5c79uA8RT c01241Tc+ "
     "f832-+Xi0 f832-+Xi0 0327oNX9u"},

    {"dsyr2 with zeros", "NT", print_of<with_zeros<dsyr2_slot>::call>,
     "996bUdB-j 996bUdB-j 996bUdB-j 996bUdB-j 4226gdB-C 4226gdB-C 1272x8Lmy "
     "996bUdB-j 996bUdB-j c01feD+EW"},
    {"zher2 with zeros", "NTC", print_of<with_zeros<zher2_slot>::call>,
     "6e1d8HARf 6e1d8HARf 2d13S3l+J 2d13S3l+J 2d13S3l+J 2d13S3l+J 24e62Enad "
     "2d13S3l+J 2d13S3l+J a332FXJst"},
    {"dtrsm with a subnormal diagonal", "NT", print_of<subnormal<dtrsm_slot>::call>,
     "ea96QdM8mViJAqM 9d96GdMBmBk6UKM 9d96GdMBmBk6UKM 9d96GdMBmBk6UKM ea96QdM8mViJAqM 2f6c2dSmmS7SSyM 95dd0utScywX+UN "
     "ea96QdM8mViJAqM 2f6c2dSmmS7SSyM 95dd0utScywX+UN"},
    {"ztrsm with a subnormal diagonal", "NTC", print_of<subnormal<ztrsm_slot>::call>,
     "6f2bapeiQoHqZaAI 6f2bapeiQoHqZaAI 6f2bapeiQoHqZaAI 6f2bapeiQoHqZaAI 6f2bapeiQoHqZaAI 5671Gpx55o8Z3Jcp "
     "5bd6fySb5ow7NslR "
     "6f2bapeiQoHqZaAI 5671Gpx55o8Z3Jcp 5bd6fySb5ow7NslR"},
    {"dgemm without memory", "NT", print_without_memory<dgemm_slot>,
     "c084N8mathqF 26c7qVknhVd1 26c7qVknhVd1 674eRqJxSzXK 19cf2E2ba219 d900Z2m4IYuL e991hUwjcOSs "
     "19cf2E2ba219 d900Z2m4IYuL e991hUwjcOSs",
     gemm_with_buffer},
    {"zgemm without memory", "NTC", print_without_memory<zgemm_slot>,
     "81458XsQspcWBZ 81458XsQspcWBZ 81458XsQspcWBZ 81458XsQspcWBZ 81458XsQspcWBZ 6180G7qWlwboI2 5d01tk2ogjjd4Z "
     "81458XsQspcWBZ 6180G7qWlwboI2 5d01tk2ogjjd4Z",
     gemm_with_buffer},
    {"dsymm without memory", "NT", print_without_memory<dsymm_slot>,
     "709aE2GfOzz e3d5W2bsVqO e3d5W2bsVqO e3d5W2bsVqO 709aE2GfOzz cef0-2MpE8g 3624p3mUGmx "
     "709aE2GfOzz cef0-2MpE8g 3624p3mUGmx"},
    {"zhemm without memory", "NTC", print_without_memory<zhemm_slot>,
     "19450iF-36E 19450iF-36E 19450iF-36E 19450iF-36E 19450iF-36E dc66oiHB7Yr 30d9vLOCb76 "
     "19450iF-36E dc66oiHB7Yr 30d9vLOCb76"},
    {"zsymm without memory", "NTC", print_without_memory<zsymm_slot>,
     "7a11NE2UYXf 7a11NE2UYXf 7a11NE2UYXf 7a11NE2UYXf 7a11NE2UYXf 98c97Ec9jXk 49b2TBU28Yj "
     "7a11NE2UYXf 98c97Ec9jXk 49b2TBU28Yj"},
    {"zsyrk without memory", "NT", print_without_memory<zsyrk_slot>,
     "e4f4DG90n1q e4f4DG90n1q e4f4DG90n1q e4f4DG90n1q e4f4DG90n1q 9c37ew9r+Cm 94d6BisPj7Y "
     "e4f4DG90n1q 9c37ew9r+Cm 94d6BisPj7Y"},

    {"dgemv", "NT", print_of<dgemv_slot>,
     "a2caJTFguu8l 75d8MtPh3dpE 75d8MtPh3dpE 75d8MtPh3dpE 72b3MtP65QC0 1048E4nTqOze 87d2Cq7qYezt "
     "b969JTF1VK8S 4df1tEFWYkFj 6be4oiHTYzwU",
     dgemv_limits},
    {"zgemv", "NTC", print_of<zgemv_slot>,
     "a530PugaY3JI5Yxr7 a530PugaY3JI5Yxr7 a530PugaY3JI5Yxr7 a530PugaY3JI5Yxr7 aa15PzgsYrcI5Yxmh 9c40MIYjO7cKbQOZ8 "
     "9947ogLkhHaEJhbi5 "
     "aa15PzgsYrcI5Yxmh 763co+Hu2-9yTSnRX 1c9eHdSkpHSFcr5iW",
     zgemv_limits},
    {"dsyr2", "NT", print_of<dsyr2_slot>,
     "3c30K6ud 3c30K6ud 3c30K6ud 3c30K6ud 5235KONd 5235KONd fbf7jH0- "
     "3c30K6ud 3c30K6ud 68deOLB1",
     dsyr2_limits},
    {"ztbsv", "NTC", print_of<ztbsv_slot>,
     "cd3dFKV-WApLo719+ cd3dFKV-WApLo719+ cd3dFKV-WApLo719+ 44dbQlAtmIOKC7Hn+ 3adenep3cJyyCz1nj c098AmV-+H-8+hovc "
     "6e167R2z1WsSxQV0I "
     "3adenep3cJyyCz1nj c098AmV-+H-8+hovc 6e167R2z1WsSxQV0I",
     ztbsv_limits},
    {"dgemm", "NT", print_of<dgemm_slot>,
     "463ata0oIi5kUaTxHZ7gA220DT 7e97Dpq23R5mBrzyevnUlO2c+a ea09-r+0OQeQSdk2C9bueAZa5P 9215j5PdHseU52GNuK6CiSZrxL "
     "3c90fc5iHseU5FMXuK6jXSZrxB e92frC9EHseUrkBzwK6S1ZZrx- b828sC9EHseUoHYzkK67ILZrx- "
     "3c90fc5iHseU5FMXuK6jXSZrxB e92frC9EHseUrkBzwK6S1ZZrx- b828sC9EHseUoHYzkK67ILZrx-",
     dgemm_limits},
    {"dsymm", "NT", print_of<dsymm_slot>,
     "8dfetmX2J8Z bfcetWpa1xB 3799txnh1xM a528fZBSE0T 5478fKFpSxt 64012Di3Cwy 46f8YR4Ds-y "
     "5478fKFpSxt 64012Di3Cwy 46f8YR4Ds-y",
     dsymm_limits},
    {"zsymm", "NT", print_of<zsymm_slot>,
     "f71877iHXQp f71877iHXQp f71877iHXQp c1b1Th6XvRu c1b1Th6XvRu df9bZBdsMmJ 36falydAvJL "
     "c1b1Th6XvRu df9bZBdsMmJ 36falydAvJL",
     zsymm_limits},
    {"dtrmm", "NT", print_of<dtrmm_slot>,
     "4c7fxmGxu+pKeUTS 45fbNYSj+bW5uols 8db71sN36OnS5Zls addaS7ueuApM86ce 02f3CvbySceXbYTS 702f5ZM3LiR9DIy1 "
     "3585gBvpsDg420tt "
     "02f3CvbySceXbYTS 702f5ZM3LiR9DIy1 3585gBvpsDg420tt",
     dtrmm_limits},
    {"ztrmm", "NTC", print_of<ztrmm_slot>,
     "7272pxOfYuJ940j1Q 7272pxOfYuJ940j1Q 7272pxOfYuJ940j1Q 86bcFgNUZEXFAe-0y 86bcFgNUZEXFAe-0y 888b1ww4m7+c8l4hj "
     "2805XyX4h41XXLSLZ "
     "86bcFgNUZEXFAe-0y 888b1ww4m7+c8l4hj 2805XyX4h41XXLSLZ",
     ztrmm_limits},
    {"dtrsm", "NT", print_of<dtrsm_slot>,
     "54d4yeZNwrUzcDw fde4uUd9OQJ3-z6 da9e-1q6pfOnOz6 c521jAAovMuyZjy 9c26Ur-bga6rND9 9b9eu-obpY2dIfx aa28TLLkdIT0DDy "
     "9c26Ur-bga6rND9 9b9eu-obpY2dIfx aa28TLLkdIT0DDy",
     dtrsm_limits},
    {"dsyrk", "NT", print_of<dsyrk_slot>,
     "d376I0USqzL a287NcAgCzM 1647YQfJWy5 257fWdxvXvV cc62p2cSDFI ff063AM5DQc 67d9HEOkanv "
     "cc62p2cSDFI ff063AM5DQc 67d9HEOkanv",
     dsyrk_limits},
};

TEST(prints, of_all_kernels) {
  const int level = svc_cpu_type() - processor_type::sse2;
  const int column = !reproducible() ? 1 + level : level <= 2 ? 0 : 4 + level;
  for (const auto& row : table) {
    std::string expected;
    std::istringstream prints(row.prints);
    for (int c = 0; c <= column; ++c) prints >> expected;
    const print_by_kind print = row.print_all(row.transpositions, row.shapes);
    EXPECT_EQ(print.text(), expected) << row.name << " has changed: " << print.changed_since(expected);
  }
}

// Products at ssse3 have a second form, for processors without SSE4.1. A mode that rules this out stands in for them.
TEST(prints, of_products_without_sse41) {
  if (svc_sse41_allowed()) GTEST_SKIP() << "no mode in force that rules out SSE4.1";
  if (!level(ssse3)) GTEST_SKIP() << no_level;
  const print_by_kind real = print_of<ruv::ssse3::dgemm>("NT", {}), complex = print_of<ruv::ssse3::zgemm>("NTC", {});
  EXPECT_EQ(real.text(), "9b15uiGtgyX");
  EXPECT_EQ(complex.text(), "7d73uYIACegqh");
}

}  // namespace ruv::test
