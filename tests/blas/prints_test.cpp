// The results of all kernels that take a matrix, to the last bit: each gets many random calls and leaves one print of
// what they gave. The prints were taken when every kernel agreed with a plain transcript of its steps, and hold for all
// compilers and targets. Another print means that some result has changed.
#include <pmmintrin.h>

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

// Some calls get many zeros, and some a few infinities as well: there signs of zero show, and whether a product with 0
// or 1 is formed at all.
enum class special { none, zeros, infinities };

// Makes the arguments of a call from the types of its parameters.
class arguments {
  random_numbers numbers;
  const index largest, room = 2 * largest * (largest + 4);  // of a complex matrix, in doubles
  const guarded<double> input{2 * room}, output{room + 4};
  const char* const transpositions;  // those that the kernel has
  special elements = special::none;
  const index* given = nullptr;    // the next dimension; null if this call may have any
  index size = 0;                  // no dimension of this call is larger
  std::vector<std::string> kinds;  // the options of this call, each with its place, and its size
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
      index n = given ? *given++ : choose<index>({1, 2, 3, 4, 5, 7, 8, 9, 15, 16, 18, 33, 70, 153, largest});
      if (elements != special::none) n = n > 70 ? 0 : at_most(33, n);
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
      return elements == special::none ? choose({0.0, 1.0, -1.0, 0.7, -1.3, 0.3}) : choose({0.0, 1.0, -0.0, 0.7});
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

  // Zeros of either sign, and a few subnormal numbers: half of the input where some arrays begin, all of it where
  // others do, nine in ten, or nothing. Infinities, one in fifty, come to these.
  void fill_with(special wanted) {
    elements = wanted;
    constexpr double zeros[] = {0.5, 1, 0.9, 0.9, 0.9};
    for (index i = 0; i < input.size(); ++i) {
      const double chance = std::fabs(numbers.real());
      if (wanted == special::infinities)
        input[i] = chance < 0.02 ? std::copysign(infinity, input[i]) : input[i];
      else if (i < 20000)
        input[i] *= chance < zeros[i / 4000] ? 0 : chance < zeros[i / 4000] + 0.05 ? 0x1p-1070 : 1;
    }
  }

  // Calls the kernel and takes its results into the print.
  template <class... P>
  void call(void (*kernel)(P...), print_by_kind& to, const dimensions& sizes = {}) {
    size = 0;
    given = sizes.empty() ? nullptr : sizes.data();
    after_vector = false;
    kinds.clear();
    std::apply(kernel, std::tuple<P...>{make<P>()...});
    std::string shape;
    for (const index n : sizes) shape += (shape.empty() ? "" : " x ") + std::to_string(n);
    if (elements != special::none)
      kinds = {elements == special::zeros ? "zeros" : "zeros and infinities"};
    else if (sizes.empty())
      kinds.push_back(size <= 9 ? "sizes to 9" : size <= 33 ? "sizes to 33" : "sizes to 290");
    else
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
    for (const special elements : {special::none, special::zeros, special::infinities}) {
      if (elements != special::none) a.fill_with(elements);
      for (int i = 0; i < 400; ++i) a.call(kernel, of_all);
    }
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
    if (n == 0) return;
    const auto thinned = [n](const T* from, index inc) {
      std::vector<T> to(from, from + (n - 1) * std::abs(inc) + 1);
      for (index i = 0; i < n; i += 3) to[(inc < 0 ? i - n + 1 : i) * inc] = T(0);
      return to;
    };
    kernel(half, n, alpha, thinned(x, incx).data(), incx, thinned(y, incy).data(), incy, a);
  }
};

// A panel of an LU factorization. Its rows tell the pivots.
template <auto& kernel, class = std::remove_reference_t<decltype(kernel)>>
struct panel;
template <auto& kernel, class T>
struct panel<kernel, index (*)(index, index, matrix<T>, int*)> {
  static void call(index m, index n, matrix<T> a) { kernel(m, n, a, std::vector<int>(m).data()); }
};

// A solve with a subnormal number on the diagonal, which has no reciprocal: it goes without blocks, also where a host
// has such numbers read as zero. The unknown that it belongs to comes last, so that the others stay finite.
template <auto& kernel, class = std::remove_reference_t<decltype(kernel)>>
struct subnormal;
template <auto& kernel, class T>
struct subnormal<kernel, void (*)(side, uplo, op, diag, index, index, T, matrix<const T>, matrix<T>)> {
  static void call(side at, uplo half, op trans, diag, index m, index n, T alpha, matrix<const T> a, matrix<T> b) {
    const index order = at == side::left ? m : n;
    const bool forward = (at == side::left) != ((half == uplo::upper) == (trans == op::none));
    const index last = forward ? order - 1 : 0;
    if (order == 0) return;
    T& diagonal = const_cast<T&>(a(last, last));
    const T before = std::exchange(diagonal, T(0x1p-1074));
    const unsigned mode = _mm_getcsr();
    _mm_setcsr(mode | _MM_DENORMALS_ZERO_ON);
    kernel(at, half, trans, diag::non_unit, m, n, alpha, a, b);
    _mm_setcsr(mode);
    diagonal = before;
  }
};

// A row or two times a symmetric or Hermitian matrix, which is summed without unfolding it.
template <auto& kernel, index Rows = 1, class = std::remove_reference_t<decltype(kernel)>>
struct row_times;
template <auto& kernel, index Rows, class T>
struct row_times<kernel, Rows, void (*)(side, uplo, index, index, T, matrix<const T>, matrix<const T>, T, matrix<T>)> {
  static void call(uplo half, index n, matrix<const T> a, matrix<const T> b, T beta, matrix<T> c) {
    kernel(side::right, half, Rows, n, T(1), a, b, beta, c);
  }
};

// Shapes on both sides of the limits from which on a kernel forms its sums in another order, where those are larger
// than the dimensions above, between them, or for a single column. Beside a triangle a long matrix is taken in parts:
// two columns or rows behind whole parts are so few that they are summed in another way, which tells where a part ends.
const std::vector<dimensions>
    dgemv_limits = {{29, 3}, {30, 3}, {148, 8}, {149, 8}, {589, 7}, {590, 7}},
    zgemv_limits = {{38, 4}, {39, 4}, {239, 6}, {240, 6}, {243, 4}, {244, 4}, {263, 2}, {264, 2}, {295, 2}, {296, 2}},
    dsyr2_limits = {{182}, {183}}, ztbsv_limits = {{63, 5}, {64, 5}, {399, 5}, {400, 5}, {700, 5}, {701, 5}},
    dgemm_limits = {{600, 9, 11},   {601, 9, 107},  {111, 101, 11}, {112, 101, 11},  {111, 599, 11},  {111, 601, 11},
                    {11, 601, 112}, {12, 601, 112}, {299, 81, 299}, {300, 81, 300},  {260, 79, 260},  {260, 81, 259},
                    {249, 9, 107},  {250, 9, 107},  {300, 100, 11}, {120, 100, 107}, {120, 101, 107}, {150, 9, 100}},
    dsymm_limits = {{3, 512}, {3, 513}, {5, 1001}}, zsymm_limits = {{3, 512}, {3, 513}, {5, 1001}},
    dtrmm_limits = {{512, 3}, {513, 3}, {130, 80}, {80, 514}, {140, 514}, {280, 1026}, {520, 1026}, {1026, 140}},
    ztrmm_limits = {{70, 258},   {258, 70},   {140, 514},  {150, 514}, {514, 140}, {70, 1026},
                    {140, 1026}, {150, 1026}, {160, 1026}, {1026, 70}, {1026, 140}},
    dtrsm_limits = {{300, 70}, {512, 3}, {513, 3}, {258, 80}, {1026, 280}, {15, 1}, {17, 1}},
    dsyrk_limits = {{511, 20}, {512, 20}, {513, 20}, {512, 2}};
// A row of C that takes four terms, a matrix that is read in parts for three columns, few rows beside one whose columns
// collide in some of the calls, and few columns beside one that is not packed if it is transposed.
const std::vector<dimensions> thin_dgemm = {{1, 33, 4},    {261, 3, 255}, {1, 511, 500},
                                            {3, 511, 500}, {207, 5, 300}, {207, 14, 300}};
// From 512 columns on a matrix is halved first.
const std::vector<dimensions> halved_row = {{513}};
// Few complex rows or columns beside a matrix that comes from memory, and rows whose depth is cut. Two rows come twice:
// options change from shape to shape, and so these meet all of them.
const std::vector<dimensions> thin_zgemm = {{900, 2, 903}, {2, 900, 900}, {3, 900, 900},
                                            {2, 900, 900}, {5, 70, 290},  {2, 511, 500}};
// A single column, with many options and places.
const std::vector<dimensions> single_column = {{9, 1},  {18, 1}, {17, 1}, {33, 1}, {16, 1}, {15, 1},
                                               {70, 1}, {9, 1},  {33, 1}, {18, 1}, {19, 1}, {20, 1}};
// Rows of C that take a single term.
const std::vector<dimensions> single_term = {{1, 9, 1}, {3, 9, 1}};
// Smaller products may find room on the stack, on some systems more of them than on others.
const std::vector<dimensions> gemm_with_buffer = {{11, 9, 400}, {18, 33, 70}, {153, 16, 33}, {70, 153, 290}};
// So do squares for symmetric matrices up to order 16.
const std::vector<dimensions> squares_with_buffer = {{18, 33, 70}, {33, 18, 20}, {70, 153, 290}};

struct {
  const char *name, *transpositions;
  print_by_kind (*print_all)(const char* transpositions, const std::vector<dimensions>& shapes);
  const char* prints;  // of compat, sse2, .. avx2, and of sse42, avx and avx2 under a reproducibility mode
  std::vector<dimensions> shapes = {};
} const table[] = {
    {"dgemv", "NT", print_of<dgemv_slot>,
     "fa9b3iqfBCy 4d07WTzfFem 4d07WTzfFem 4d07WTzfFem 9d80WEcNFlm 2311HWc5Ytb e245IsE5WKb "
     "7d1c3bzFBCy 0ee93vrIq25 0ae6EH3JWxb"},
    {"zgemv", "NTC", print_of<zgemv_slot>,
     "b778mYpUUQEv b778mYpUUQEv b778mYpUUQEv b778mYpUUQEv 9376m+p7L0sv 5c0cEKZp-Qjt 4460UI4yNBFI "
     "9376m+p7L0sv f617SZaUZFEo 817fmIhD2D7t"},
    {"dger", "NT", print_of<dger_slot>,
     "a709Apq1A a709Apq1A a709Apq1A 1160RkDG+ 1160RkDG+ 1160RkDG+ 1441Z9q1A "
     "1160RkDG+ 1160RkDG+ 1441Z9q1A"},
    {"zgerc", "NTC", print_of<zgerc_slot>,
     "4269ZZ5ey 4269ZZ5ey 4269ZZ5ey f2f3Kxjls f2f3Kxjls 4269ZZ5ey 730a-x9gV "
     "f2f3Kxjls 4269ZZ5ey 730a-x9gV"},
    {"zgeru", "NTC", print_of<zgeru_slot>,
     "fd9eknmDS fd9eknmDS fd9eknmDS 6c75+mGVw 6c75+mGVw fd9eknmDS 5465KfVEt "
     "6c75+mGVw fd9eknmDS 5465KfVEt"},
    {"dsymv", "NT", print_of<dsymv_slot>,
     "0e8c-CpWLk7 8528sgR-G7o 8528sgR-G7o 8528sgR-G7o 0e8c-CpWLk7 7c5feLWPM06 b34aQ8Rfsme "
     "0e8c-CpWLk7 7c5feLWPM06 b34aQ8Rfsme"},
    {"zhemv", "NTC", print_of<zhemv_slot>,
     "327cD+HaILT 327cD+HaILT e830Ibydiay e830Ibydiay e830Ibydiay d4caJI3S0t6 62b8Vl-Wr2n "
     "e830Ibydiay d4caJI3S0t6 62b8Vl-Wr2n"},
    {"dsyr", "NT", print_of<dsyr_slot>,
     "6b5dWIQKaSk 6b5dWIQKaSk 6b5dWIQKaSk 6b5dWIQKaSk 6b5dWIQKaSk 6b5dWIQKaSk 3f85UxkB2hV "
     "6b5dWIQKaSk 6b5dWIQKaSk 3f85UxkB2hV"},
    {"zher", "NTC", print_of<zher_slot>,
     "6410bVmkOhc 6410bVmkOhc 6410bVmkOhc 1974OoEWQfm 1974OoEWQfm 6410bVmkOhc 4830LyOaKJ3 "
     "1974OoEWQfm 6410bVmkOhc 4830LyOaKJ3"},
    {"dspr", "NT", print_of<dspr_slot>,
     "959dmWDbsFb 959dmWDbsFb 959dmWDbsFb 959dmWDbsFb 959dmWDbsFb 959dmWDbsFb 547bpo2h9Pd "
     "959dmWDbsFb 959dmWDbsFb 547bpo2h9Pd"},
    {"zhpr", "NTC", print_of<zhpr_slot>,
     "28acGY89JH0 28acGY89JH0 28acGY89JH0 f8aa9CbkKne f8aa9CbkKne 28acGY89JH0 3e1bSue9k-B "
     "f8aa9CbkKne 28acGY89JH0 3e1bSue9k-B"},
    {"dsyr2", "NT", print_of<dsyr2_slot>,
     "d972zSS990F d972zSS990F d972zSS990F d972zSS990F 6858ASS980b 6858ASS980b dfb7Yg9GW-a "
     "d972zSS990F d972zSS990F 35aciTfVRuh"},
    {"zher2", "NTC", print_of<zher2_slot>,
     "f951TYNL0T4 f951TYNL0T4 10642hVtyRu 10642hVtyRu 10642hVtyRu 10642hVtyRu bfcc-5UzsyU "
     "10642hVtyRu 10642hVtyRu 8b76gnyWica"},
    {"dtrmv", "NT", print_of<dtrmv_slot>,
     "4ac4nqgZ94LpCR5 56edgebCd-CZPmI 56edgebCd-CZPmI 56edgebCd-CZPmI 71b6hAbdswcpCR5 5bcagSIktkSSblf 519chUyoWE+TvMU "
     "4ac4nqgZ94LpCR5 0148Zdgs7eOSblf 5bf6NJYoGJ2TvMU"},
    {"ztrmv", "NTC", print_of<ztrmv_slot>,
     "a0fepGet1b2JYnw2 a0fepGet1b2JYnw2 a0fepGet1b2JYnw2 a0fepGet1b2JYnw2 a0fepGet1b2JYnw2 c5d74XIcrgAdvCMN "
     "cbbcDq+ZzCR731Vo "
     "a0fepGet1b2JYnw2 b56dIjvRHo9Xk49+ 1ea3aV+cFhKt31Vo"},
    {"dtrsv", "NT", print_of<dtrsv_slot>,
     "7d4enf5Lxwc0QRE 485a5eezDr02TDE 485a5eezDr02TDE 485a5eezDr02TDE 75abAOeYVlv0QmE bff2PuLKhbcxTAh 1afb2B0ONrS4fJH "
     "7d4enf5Lxwc0QRE 11famK5BvEYLTbh 2138GnzBODqcfJH"},
    {"ztrsv", "NTC", print_of<ztrsv_slot>,
     "6fb4-x5jp1Fj5yXw 6fb4-x5jp1Fj5yXw e7e0mvijlTTB0bCl e7e0mvijlTTB0bCl 7656pCiWlJ52Mbnl 5cb5BmpZLLIkpaAi "
     "152de+N4ecAk-vx5 "
     "7656pCiWlJ52Mbnl 01b7eYzXNwDecavi 8906n6GEa7XfEvW5"},
    {"dtpmv", "NT", print_of<dtpmv_slot>,
     "a7cae8+tTdp3Ceu ebe3Bp+YFSi8UW3 ebe3Bp+YFSi8UW3 ebe3Bp+YFSi8UW3 a7cae8+tTdp3Ceu 8291ki+szDfWC0o 24dbjgJtZUeP+zH "
     "a7cae8+tTdp3Ceu 8291ki+szDfWC0o 24dbjgJtZUeP+zH"},
    {"ztpmv", "NTC", print_of<ztpmv_slot>,
     "6d16NvyZS+HXDfUe 6d16NvyZS+HXDfUe 6d16NvyZS+HXDfUe 6d16NvyZS+HXDfUe 6d16NvyZS+HXDfUe 090545Mo-57Vwfsk "
     "50dds2B90THz9HEA "
     "6d16NvyZS+HXDfUe 090545Mo-57Vwfsk 50dds2B90THz9HEA"},
    {"dtpsv", "NT", print_of<dtpsv_slot>,
     "3e99A6U+NnTUx-6 32deA1UtwBiuxwo 32deA1UtwBiuxwo 32deA1UtwBiuxwo 3e99A6U+NnTUx-6 005dcWUj3YerxV6 d093rvHAEtuk6rH "
     "3e99A6U+NnTUx-6 005dcWUj3YerxV6 d093rvHAEtuk6rH"},
    {"ztpsv", "NTC", print_of<ztpsv_slot>,
     "aa4bd4n7pcfltvL4 aa4bd4n7pcfltvL4 0f21ZetLRFHcchDu 0f21ZetLRFHcchDu 0f21ZetLRFHcchDu 4145AVdLMcAopkJa "
     "7695FJNeVZ370Osw "
     "0f21ZetLRFHcchDu 4145AVdLMcAopkJa 7695FJNeVZ370Osw"},
    {"dtbsv", "NT", print_of<dtbsv_slot>,
     "9000lK2GYkARVPh 5041jr2DD1YcVPO 5041jr2DD1YcVPO 5041jr2DD1YcVPO 9000lK2GYkARVPh f9925b2s9W2UOci e36b1kyYfNBc4a3 "
     "9000lK2GYkARVPh 39b5i42XpHcROci e36b1kyYfNBc4a3"},
    {"ztbsv", "NTC", print_of<ztbsv_slot>,
     "5748hBh1MYpenMCC 5748hBh1MYpenMCC 5748hBh1MYpenMCC 8714fu5-9DK2nMCC cb47Wg0G9g1hm--R f30brhj1Ywr9rVMw "
     "499afoNkuTv+Gz+M "
     "cb47Wg0G9g1hm--R f30brhj1Ywr9rVMw 499afoNkuTv+Gz+M"},
    {"dgemm", "NT", print_of<dgemm_slot>,
     "9ebcKsP8llA3S 859676563K-xI 4c1aJukLom-ff 95f35fzXpP5l- 52d3U+eXxqgCY 7632H99cjfj+W c8ffAQxTFXwR- "
     "52d3U+eXxqgCY 7632H99cjfj+W c8ffAQxTFXwR-"},
    {"zgemm", "NTC", print_of<zgemm_slot>,
     "5754mzzGVUcgb+a 5754mzzGVUcgb+a 5754mzzGVUcgb+a 8441QUfDm2ykiXC 8441QUfDm2ykiXC 3ca7QSsUQy+mCdX bfdeq3VLoz+iykG "
     "8441QUfDm2ykiXC 3ca7QSsUQy+mCdX bfdeq3VLoz+iykG"},
    {"dsymm", "NT", print_of<dsymm_slot>,
     "7984tnvSnQAef 829fh7NLkGhAI b80b3SFb0-rn2 470cs3u8nhaRU 2c151yXKZnldc 6958ZaNXzCYEf 66c3t40J2-KYa "
     "2c151yXKZnldc 6958ZaNXzCYEf 66c3t40J2-KYa"},
    {"zhemm", "NTC", print_of<zhemm_slot>,
     "1c1eLZWAOcIN+ 1c1eLZWAOcIN+ 1c1eLZWAOcIN+ 0904f4UgX-yjx 0904f4UgX-yjx f6b8o0ovns50h 11e0UdY0idpEc "
     "0904f4UgX-yjx f6b8o0ovns50h 11e0UdY0idpEc"},
    {"zsymm", "NTC", print_of<zsymm_slot>,
     "d0902uLTr4U7R d0902uLTr4U7R d0902uLTr4U7R f326cYN0qsudE f326cYN0qsudE b8efMU1KC01+Y ced9YHqCjXMhp "
     "f326cYN0qsudE b8efMU1KC01+Y ced9YHqCjXMhp"},
    {"dsymm of a row", "N", print_of<row_times<dsymm_slot>::call>,
     "2420dAWVN1I 2420dAWVN1I 2420dAWVN1I 2420dAWVN1I 2420dAWVN1I 94fb5AKVN1I 9ba4otXilr8 "
     "2420dAWVN1I 94fb5AKVN1I 9ba4otXilr8"},
    {"zhemm of a row", "N", print_of<row_times<zhemm_slot>::call>,
     "e392Ng+O-PU e392Ng+O-PU e392Ng+O-PU e392Ng+O-PU e392Ng+O-PU 685fr844PYr 3b5b5INzLAp "
     "e392Ng+O-PU 685fr844PYr 3b5b5INzLAp"},
    {"zhemm of two rows", "N", print_of<row_times<zhemm_slot, 2>::call>,
     "76c9Odn33Ca 76c9Odn33Ca 76c9Odn33Ca a4b22eAwqfB a4b22eAwqfB 8c45NWCHJ1R 9d52EUYXalu "
     "a4b22eAwqfB 8c45NWCHJ1R 9d52EUYXalu"},
    {"zsymm of a row", "N", print_of<row_times<zsymm_slot>::call>,
     "fd5b8BXS8-R fd5b8BXS8-R fd5b8BXS8-R fd5b8BXS8-R fd5b8BXS8-R 56c4ZwqF-E9 5ca3PYbxCB0 "
     "fd5b8BXS8-R 56c4ZwqF-E9 5ca3PYbxCB0"},
    {"zsymm of two rows", "N", print_of<row_times<zsymm_slot, 2>::call>,
     "2d0bpslS1T6 2d0bpslS1T6 2d0bpslS1T6 24b8IUA2ekb 24b8IUA2ekb 57b6r4ewYhI ec2euEXpsNY "
     "24b8IUA2ekb 57b6r4ewYhI ec2euEXpsNY"},
    {"dsyrk", "NT", print_of<dsyrk_slot>,
     "40d1PpABgyhst 8d7fvuAIjs4Ee 0dc5NqSyxERO8 a4bfXV+xpmxu7 976btBFeXUm-o 1724lLE5fyaHh 9e45qNjBrBzXM "
     "976btBFeXUm-o 1724lLE5fyaHh 9e45qNjBrBzXM"},
    {"zherk", "NC", print_of<zherk_slot>,
     "c1efJXgHNHCfL c1efJXgHNHCfL c1efJXgHNHCfL bb5c9Kz0HHCfL bb5c9Kz0HHCfL 88edF6qP7ULEq d402z8UO0NE5v "
     "bb5c9Kz0HHCfL 88edF6qP7ULEq d402z8UO0NE5v"},
    {"zsyrk", "NT", print_of<zsyrk_slot>,
     "7530p4MrlWGlb 7530p4MrlWGlb 7530p4MrlWGlb 01eeHR6sWJ4Tn 01eeHR6sWJ4Tn b670qR1Q0Rri2 dbc3XDW24N+yl "
     "01eeHR6sWJ4Tn b670qR1Q0Rri2 dbc3XDW24N+yl"},
    {"dsyr2k", "NT", print_of<dsyr2k_slot>,
     "f1fd-weWQxI0d b86ahsevmnKuT 993e3BzOvKxpi abbb6r+7UamMp 3a17UZ+VQKWup a242Hr-AQeoBG 1ff0UajfSLddt "
     "3a17UZ+VQKWup a242Hr-AQeoBG 1ff0UajfSLddt"},
    {"zher2k", "NC", print_of<zher2k_slot>,
     "eae37olIuVIPi eae37olIuVIPi eae37olIuVIPi 5abbIqkss7Qrz 5abbIqkss7Qrz d19cy7YdNnzcJ 3f52EM0vYGKDR "
     "5abbIqkss7Qrz d19cy7YdNnzcJ 3f52EM0vYGKDR"},
    {"zsyr2k", "NT", print_of<zsyr2k_slot>,
     "fa935AVKzxiPh fa935AVKzxiPh fa935AVKzxiPh ed3bQQzs9g4KZ ed3bQQzs9g4KZ 9084ebm2LgM8W 3023mNu30EAOw "
     "ed3bQQzs9g4KZ 9084ebm2LgM8W 3023mNu30EAOw"},
    {"dtrmm", "NT", print_of<dtrmm_slot>,
     "e3b7tVkFgs4Ip+UpQ 15b6bD1bQiUj1BtB0 f07b+ib2s5rcUJtl0 e0312-wPyierS6tyW ad1cDdVocRbXomU7x b762fHY7IEDRWbrak "
     "9771GB0rEsRmxF3DR "
     "ad1cDdVocRbXomU7x b762fHY7IEDRWbrak 9771GB0rEsRmxF3DR"},
    {"ztrmm", "NTC", print_of<ztrmm_slot>,
     "4f12UECOzhFAbxTjBP 4f12UECOzhFAbxTjBP 4f12UECOzhFAbxTjBP ede2e+yeO9+fdNTjBP ede2e+yeO9+fdNTjBP "
     "ff8fe1eZC7DUAbVDtE 896cNIVl5H2wSyZmn4 "
     "ede2e+yeO9+fdNTjBP ff8fe1eZC7DUAbVDtE 896cNIVl5H2wSyZmn4"},
    {"dtrsm", "NT", print_of<dtrsm_slot>,
     "22a9Ar45Y0oo+-cVu 11c2CAGxxC733K8ru fc1d5aXKhte-xK8ru 789aKkYejVBDWl3Ju 79e7xpYsVG7LELvJu b31c+JUgX4tuXk8yu "
     "4a373EEmPc7ex32au "
     "79e7xpYsVG7LELvJu b31c+JUgX4tuXk8yu 4a373EEmPc7ex32au"},
    {"ztrsm", "NTC", print_of<ztrsm_slot>,
     "1a2bWEpYdj8GwPzrP+ 1a2bWEpYdj8GwPzrP+ 1a2bWEpYdj8GwPzrP+ 9ee2Z27v1aKT0wzrP+ 9ee2Z27v1aKT0wzrP+ "
     "73475c6NTVJe9HMjfM 5b59j8O0dFGlOs3DFl "
     "9ee2Z27v1aKT0wzrP+ 73475c6NTVJe9HMjfM 5b59j8O0dFGlOs3DFl"},
    {"dsymv_lapack", "N", print_of<whole<dsymv_lapack_slot>::call>,
     "2f17Dq2a9KT 265c4NvHVx0 265c4NvHVx0 265c4NvHVx0 265c4NvHVx0 8fe5I9IvV7U beecR2WzrbU "
     "2f17Dq2a9KT c0b0qPg-EL1 8dc3vbVFkD1"},
    {"zhemv_lapack", "N", print_of<whole<zhemv_lapack_slot>::call>,
     "2444LTeMzgM 69cd18Lq9eP 69cd18Lq9eP 69cd18Lq9eP 69cd18Lq9eP a458Ey9cymI 8ef8y1zaOTv "
     "2444LTeMzgM de0bXzFSXd2 638cOw16sOA"},
    {"dsyr2_lapack", "N", print_of<whole<dsyr2_lapack_slot>::call>,
     "ba5eS48C1Zo c0efGVj1uhV c0efGVj1uhV c0efGVj1uhV c0efGVj1uhV a6449CyuyJr 75cdq55h9-a "
     "ba5eS48C1Zo ba5eS48C1Zo afbeq7gOVmm"},
    {"zher2_lapack", "N", print_of<whole<zher2_lapack_slot>::call>,
     "c014-+Xi09F 0070N87nM76 0070N87nM76 0070N87nM76 0070N87nM76 148auA8RTl7 d3f141Tc+yz "
     "c014-+Xi09F c014-+Xi09F 8240oNX9umP"},

    {"dsyr2 with zeros", "NT", print_of<with_zeros<dsyr2_slot>::call>,
     "c59eUdB-j22 c59eUdB-j22 c59eUdB-j22 c59eUdB-j22 cb11gdB-C22 cb11gdB-C22 ac95x8Lmy3s "
     "c59eUdB-j22 c59eUdB-j22 8148eD+EWJI"},
    {"zher2 with zeros", "NTC", print_of<with_zeros<zher2_slot>::call>,
     "49a48HARfpu 49a48HARfpu ed3fS3l+Jjb ed3fS3l+Jjb ed3fS3l+Jjb ed3fS3l+Jjb 6b322Enadb9 "
     "ed3fS3l+Jjb ed3fS3l+Jjb eb69FXJstrY"},
    {"dtrsm with a subnormal diagonal", "NT", print_of<subnormal<dtrsm_slot>::call>,
     "d8970MNjMVXqgsUra fbf6tM08MBeTZnUni fbf6tM08MBeTZnUni fbf6tM08MBeTZnUni d8970MNjMVXqgsUra c91ePM27MSTEsIUxn "
     "de23Hv1JryBkWQGqp "
     "d8970MNjMVXqgsUra c91ePM27MSTEsIUxn de23Hv1JryBkWQGqp"},
    {"ztrsm with a subnormal diagonal", "NTC", print_of<subnormal<ztrsm_slot>::call>,
     "0be7apeiQoHqZaAIms 0be7apeiQoHqZaAIms 0be7apeiQoHqZaAIms 0be7apeiQoHqZaAIms 0be7apeiQoHqZaAIms "
     "5eafGpx55o8Z3Jcpa1 055bfySb5ow7NslRv9 "
     "0be7apeiQoHqZaAIms 5eafGpx55o8Z3Jcpa1 055bfySb5ow7NslRv9"},
    {"dgemm without memory", "NT", print_without_memory<dgemm_slot>,
     "87acm6mf-s4T f0c3NY7rm0Fe f0c3NY7rm0Fe d873oCj7EbHg 59f09rEfHHRC 94fbvTpfD3RT 90dc7d9LkOBZ "
     "59f09rEfHHRC 94fbvTpfD3RT 90dc7d9LkOBZ",
     gemm_with_buffer},
    {"zgemm without memory", "NTC", print_without_memory<zgemm_slot>,
     "3bffzby1KmSo0A 3bffzby1KmSo0A 3bffzby1KmSo0A 3bffzby1KmSo0A 3bffzby1KmSo0A afa0SmoC6rT8eS e27b7r55xnWfQa "
     "3bffzby1KmSo0A afa0SmoC6rT8eS e27b7r55xnWfQa",
     gemm_with_buffer},
    {"dsymm without memory", "NT", print_without_memory<dsymm_slot>,
     "1d22KktL-cb a5778Ht10cL a5778Ht10cL a5778Ht10cL 1d22KktL-cb cb66K7tus40 efffeNKZ+Lj "
     "1d22KktL-cb cb66K7tus40 efffeNKZ+Lj",
     squares_with_buffer},
    {"zhemm without memory", "NTC", print_without_memory<zhemm_slot>,
     "2bb5-aBjAW5 2bb5-aBjAW5 2bb5-aBjAW5 2bb5-aBjAW5 2bb5-aBjAW5 94ddfoBnnvT 5494zQ7-GkB "
     "2bb5-aBjAW5 94ddfoBnnvT 5494zQ7-GkB",
     squares_with_buffer},
    {"zsymm without memory", "NTC", print_without_memory<zsymm_slot>,
     "a72aIgoSFMs a72aIgoSFMs a72aIgoSFMs a72aIgoSFMs a72aIgoSFMs 028ehMoCm9n 39a4llsfTTO "
     "a72aIgoSFMs 028ehMoCm9n 39a4llsfTTO",
     squares_with_buffer},
    {"zsyrk without memory", "NT", print_without_memory<zsyrk_slot>,
     "e565HggJTLv e565HggJTLv e565HggJTLv e565HggJTLv e565HggJTLv 12e0UHCJUaT f537g+aHFrr "
     "e565HggJTLv 12e0UHCJUaT f537g+aHFrr",
     squares_with_buffer},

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
     "7537ta0oIi5kUN8xHZ7gsG20DK 1f7aDpq23R5mBrsyevnU5N2c+J 3fda-r+0OQeQSQX2C9bumUZa5s c0d9j5PdHseU5UQNuK6ChTZrx0 "
     "4458fc5iHseU5MqXuK6jcTZrxy 4dfcrC9EHseUr13zwK6SraZrxB d5d0sC9EHseUoYOzkK67OaZrxB "
     "4458fc5iHseU5MqXuK6jcTZrxy 4dfcrC9EHseUr13zwK6SraZrxB d5d0sC9EHseUoYOzkK67OaZrxB",
     dgemm_limits},
    {"dgemm", "NT", print_of<dgemm_slot>,
     "3348oXb9WQobz2 884eoxZXWbKoY5 2e88oxT9-bKKG5 185cobCf6Rik3p f234oO+lh0nyBo b9f9oFfRCz4isf 8303xj+4su2LDf "
     "f234oO+lh0nyBo b9f9oFfRCz4isf 8303xj+4su2LDf",
     thin_dgemm},
    {"zgemm", "NTC", print_of<zgemm_slot>,
     "5fdeKzRJtop3-zl 5fdeKzRJtop3-zl 5fdeKzRJtop3-zl e5a1L5KpyYfFXpl e5a1L5KpyYfFXpl 7e54iibKqyrWdcv "
     "07d5If7uI7LsHTG "
     "e5a1L5KpyYfFXpl 7e54iibKqyrWdcv 07d5If7uI7LsHTG",
     thin_zgemm},
    {"zgemm", "NTC", print_of<zgemm_slot>,
     "899a44BQJmIn 899a44BQJmIn 899a44BQJmIn 899a44BQJmIn 899a44BQJmIn 899a44BQJmIn 09e4T-3zUcBI "
     "899a44BQJmIn 899a44BQJmIn 09e4T-3zUcBI",
     single_term},
    {"dsymm", "NT", print_of<dsymm_slot>,
     "8dfetmX2J8Z bfcetWpa1xB 3799txnh1xM a528fZBSE0T 5478fKFpSxt 64012Di3Cwy 46f8YR4Ds-y "
     "5478fKFpSxt 64012Di3Cwy 46f8YR4Ds-y",
     dsymm_limits},
    {"zsymm", "NT", print_of<zsymm_slot>,
     "f71877iHXQp f71877iHXQp f71877iHXQp c1b1Th6XvRu c1b1Th6XvRu df9bZBdsMmJ 36falydAvJL "
     "c1b1Th6XvRu df9bZBdsMmJ 36falydAvJL",
     zsymm_limits},
    {"zsymm of a row", "N", print_of<row_times<zsymm_slot>::call>,
     "e59bsjV e59bsjV e59bsjV e59bsjV e59bsjV bb25dlK 4f09Idj "
     "e59bsjV bb25dlK 4f09Idj",
     halved_row},
    {"dtrmm", "NT", print_of<dtrmm_slot>,
     "14593KevhAuDvmXvYemM 197d3X5Ih2wWfHQpAHeJ d978ucqL5OA676aLAHtD 53a5B-mA9ixjOCtPwYW7 d1c4BsNE9MLz052eYemK "
     "f25bMiJHR72Z76RFxSqx f5b0OHcg3BbUlTu6hl7l "
     "d1c4BsNE9MLz052eYemK f25bMiJHR72Z76RFxSqx f5b0OHcg3BbUlTu6hl7l",
     dtrmm_limits},
    {"dtrmm", "NT", print_of<dtrmm_slot>,
     "7a21G27pmCNyd2bJ2NSCF bcc3BJM0nyNJFQhJGeJKC bcc3BJM0nyNJFQhJGeJKC bcc3BJM0nyNJFQhJGeJKC 7a21G27pmCNyd2bJ2NSCF "
     "dcfe+vy26vNikl1RwVEpi a8c7QxwbVyNdNz-W2B-9j "
     "7a21G27pmCNyd2bJ2NSCF dcfe+vy26vNikl1RwVEpi a8c7QxwbVyNdNz-W2B-9j",
     single_column},
    {"ztrmm", "NTC", print_of<ztrmm_slot>,
     "ed8emN-8lJtwDPcRpJLgM3AD ed8emN-8lJtwDPcRpJLgM3AD ed8emN-8lJtwDPcRpJLgM3AD 9c77l-tO5wTAZIKVAsewtOhn "
     "9c77l-tO5wTAZIKVAsewtOhn 8322S7M97uRaCS6s3yghEUmV 702dYsmKWxBP6v8v6pLFJKVY "
     "9c77l-tO5wTAZIKVAsewtOhn 8322S7M97uRaCS6s3yghEUmV 702dYsmKWxBP6v8v6pLFJKVY",
     ztrmm_limits},
    {"dtrsm", "NT", print_of<dtrsm_slot>,
     "5834e8rt7x1CLlc5KWc fe43hG8B-gfIyCWw9LN 62a0DG8yZI8JQ8EsQLN dcc8jG8bnhV5F45YWik f422j8rLnh7AFzEm8WB "
     "94aauGEnlov9FSVjXrR 4f05KdCogyfAx-VTA03 "
     "f422j8rLnh7AFzEm8WB 94aauGEnlov9FSVjXrR 4f05KdCogyfAx-VTA03",
     dtrsm_limits},
    {"dsyrk", "NT", print_of<dsyrk_slot>,
     "5e42EQPbq1zL 86b3G1q7C1zM 9f8bjX6-W1y5 3ae9ficOXcvV ae14ZKQ+DcFI 1edeZVQgDcQc 342ctNgxaLnv "
     "ae14ZKQ+DcFI 1edeZVQgDcQc 342ctNgxaLnv",
     dsyrk_limits},
    {"dgetf2", "N", print_of<panel<dgetf2_slot>::call>,
     "a1a1XIp9o 0d33MFpgS 0d33MFpgS 0d33MFpgS 0d33MFpgS ad3d2WpaA da45S86I6 "
     "a1a1XIp9o 5e6cAApJ- 60d1-36Sy"},
    {"zgetf2", "N", print_of<panel<zgetf2_slot>::call>,
     "0d66fwe5T 0d66fwe5T 0d66fwe5T 0d66fwe5T fc5aa68tT 2a369cTL8 fb66JMiyX "
     "fc5aa68tT 2c4bAnlM8 e78cEgYVX"},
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
  EXPECT_EQ(real.text(), "d283uiGtgyXOE");
  EXPECT_EQ(complex.text(), "53fauYIACegqh-1");
}

}  // namespace ruv::test
