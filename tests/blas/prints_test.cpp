// The results of all kernels that take a matrix, to the last bit: each gets many random calls and leaves one print of
// what they gave. The prints were taken when every kernel agreed with a plain transcript of its steps, and hold for all
// compilers and targets. Another print means that some result has changed.
#include <algorithm>
#include <memory>
#include <string>
#include <tuple>

#include "core/blas.h"
#include "service/service.h"
#include "support/judge.h"
#include "support/print.h"

namespace ruv::test {

constexpr index largest = 290, room = 2 * largest * (largest + 4);  // of a complex matrix, in doubles

// Makes the arguments of a call from the types of its parameters.
class arguments {
  random_numbers numbers;
  alignas(32) double input[2 * room], output[room + 4];
  const char* const transpositions;  // those that the kernel has
  index size = 0;                    // no dimension of this call is larger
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
  template <class P>
  P make() {
    if constexpr (std::is_pointer_v<P>) {
      after_vector = true;
      return array<std::remove_pointer_t<P>>();
    } else if constexpr (std::is_same_v<P, index>) {
      if (std::exchange(after_vector, false)) return choose<index>({1, 1, 1, -1, 2, -2});
      const index n = choose<index>({1, 2, 3, 4, 5, 7, 8, 9, 15, 16, 18, 33, 70, 153, largest});
      size = std::max(size, n);
      return n;
    } else if constexpr (std::is_same_v<P, op>) {
      const char letter = transpositions[choose<index>({0, 1, 2}) % std::strlen(transpositions)];
      return letter == 'N' ? op::none : letter == 'T' ? op::trans : op::conj_trans;
    } else if constexpr (std::is_enum_v<P>) {
      return static_cast<P>(choose({0, 1}));
    } else if constexpr (std::is_same_v<P, double>) {
      return choose({0.0, 1.0, -1.0, 0.7, -1.3, 0.3});
    } else if constexpr (std::is_same_v<P, cplx>) {
      return {make<double>(), make<double>()};
    } else {
      return {array<std::remove_pointer_t<decltype(P::data)>>(), size + choose<index>({1, 2, 4})};
    }
  }

 public:
  explicit arguments(const char* transpositions) : transpositions(transpositions) { numbers.fill(input); }

  // Calls the kernel and takes its results into the print.
  template <class... P>
  void call(void (*kernel)(P...), print& to) {
    size = 0, after_vector = false;
    std::apply(kernel, std::tuple<P...>{make<P>()...});
    to.add(result, extent());
  }
};

template <auto& kernel>
unsigned print_of(const char* transpositions) {
  const auto a = std::make_unique<arguments>(transpositions);
  print of_all;
  for (int i = 0; i < 400; ++i) a->call(kernel, of_all);
  return of_all.value();
}

struct {
  const char *name, *transpositions;
  unsigned (*print_all)(const char* transpositions);
  const char* prints;  // of compat, sse2, .. avx2, and of sse42, avx and avx2 under a reproducibility mode
} const table[] = {
    {"dgemv", "NT", print_of<dgemv_slot>, "2de3 b40f b40f b40f 6141 eeed 301c c643 7984 a611"},
    {"zgemv", "NTC", print_of<zgemv_slot>, "4e6e 4e6e 4e6e 4e6e 40f1 fcaa 6b51 40f1 bddd 1d91"},
    {"dger", "NT", print_of<dger_slot>, "4164 4164 4164 7c18 7c18 7c18 c889 7c18 7c18 c889"},
    {"zgerc", "NTC", print_of<zgerc_slot>, "9ef7 9ef7 9ef7 65c8 65c8 9ef7 3456 65c8 9ef7 3456"},
    {"zgeru", "NTC", print_of<zgeru_slot>, "953e 953e 953e 008c 008c 953e 8f0a 008c 953e 8f0a"},
    {"dsymv", "NT", print_of<dsymv_slot>, "6470 ee8c ee8c ee8c 6470 8387 1e02 6470 8387 1e02"},
    {"zhemv", "NTC", print_of<zhemv_slot>, "5c25 5c25 d34f d34f d34f 6663 b35a d34f 6663 b35a"},
    {"dsyr", "NT", print_of<dsyr_slot>, "0df1 0df1 0df1 0df1 0df1 0df1 702f 0df1 0df1 702f"},
    {"zher", "NTC", print_of<zher_slot>, "d6ff d6ff d6ff 84bf 84bf d6ff 72f3 84bf d6ff 72f3"},
    {"dspr", "NT", print_of<dspr_slot>, "8681 8681 8681 8681 8681 8681 5c8f 8681 8681 5c8f"},
    {"zhpr", "NTC", print_of<zhpr_slot>, "22cd 22cd 22cd f665 f665 22cd 78a0 f665 22cd 78a0"},
    {"dsyr2", "NT", print_of<dsyr2_slot>, "5a64 5a64 5a64 5a64 de42 de42 0053 5a64 5a64 e43f"},
    {"zher2", "NTC", print_of<zher2_slot>, "88fb 88fb 02cf 02cf 02cf 02cf 4983 02cf 02cf a1a4"},
    {"dtrmv", "NT", print_of<dtrmv_slot>, "7a60 ab75 ab75 ab75 18a3 f515 c887 7a60 38e2 50ed"},
    {"ztrmv", "NTC", print_of<ztrmv_slot>, "5ad8 5ad8 5ad8 5ad8 5ad8 960a 90ca 5ad8 7c47 634f"},
    {"dtrsv", "NT", print_of<dtrsv_slot>, "f151 a1af a1af a1af 7068 c1bc f4d0 f151 c16c f817"},
    {"ztrsv", "NTC", print_of<ztrsv_slot>, "53b3 53b3 8080 8080 3cc4 57d4 91b8 3cc4 9ff0 495d"},
    {"dtpmv", "NT", print_of<dtpmv_slot>, "2251 b516 b516 b516 2251 0a72 7b75 2251 0a72 7b75"},
    {"ztpmv", "NTC", print_of<ztpmv_slot>, "3e74 3e74 3e74 3e74 3e74 0cbf 1008 3e74 0cbf 1008"},
    {"dtpsv", "NT", print_of<dtpsv_slot>, "b06e 2620 2620 2620 b06e d3b5 26d8 b06e d3b5 26d8"},
    {"ztpsv", "NTC", print_of<ztpsv_slot>, "0166 0166 e36e e36e e36e 795d c58e e36e 795d c58e"},
    {"dtbsv", "NT", print_of<dtbsv_slot>, "2166 64b9 64b9 64b9 2166 6b59 d9f5 2166 fd58 d9f5"},
    {"ztbsv", "NTC", print_of<ztbsv_slot>, "6dd8 6dd8 6dd8 83fc 3678 b060 dc36 3678 b060 dc36"},
    {"dgemm", "NT", print_of<dgemm_slot>, "9eaf 8c4a 924e 03cf 50ca 5dbf db9d 50ca 5dbf db9d"},
    {"zgemm", "NTC", print_of<zgemm_slot>, "d77a d77a d77a 7260 7260 525a 4031 7260 525a 4031"},
    {"dsymm", "NT", print_of<dsymm_slot>, "ce93 8654 34b3 763f f973 7d38 474e f973 7d38 474e"},
    {"zhemm", "NTC", print_of<zhemm_slot>, "2b44 2b44 2b44 4e49 4e49 1c17 34d8 4e49 1c17 34d8"},
    {"zsymm", "NTC", print_of<zsymm_slot>, "4b48 4b48 4b48 434e 434e 517f 4261 434e 517f 4261"},
    {"dsyrk", "NT", print_of<dsyrk_slot>, "c1cd c5e2 237d f516 5c93 0ffc c53d 5c93 0ffc c53d"},
    {"zherk", "NC", print_of<zherk_slot>, "cea9 cea9 cea9 6703 6703 7cf4 4195 6703 7cf4 4195"},
    {"zsyrk", "NT", print_of<zsyrk_slot>, "8bc0 8bc0 8bc0 50b6 50b6 5bcf ffc3 50b6 5bcf ffc3"},
    {"dsyr2k", "NT", print_of<dsyr2k_slot>, "0609 0a22 e9f5 eb29 0789 fd99 755c 0789 fd99 755c"},
    {"zher2k", "NC", print_of<zher2k_slot>, "4dbb 4dbb 4dbb cdff cdff f08c bae2 cdff f08c bae2"},
    {"zsyr2k", "NT", print_of<zsyr2k_slot>, "1276 1276 1276 958a 958a 35b4 7e45 958a 35b4 7e45"},
    {"dtrmm", "NT", print_of<dtrmm_slot>, "3bda 4c9c 8906 b3e3 e784 adba c6c5 e784 adba c6c5"},
    {"ztrmm", "NTC", print_of<ztrmm_slot>, "2368 2368 2368 f80b f80b e35b 3a85 f80b e35b 3a85"},
    {"dtrsm", "NT", print_of<dtrsm_slot>, "cac1 be1f 150b 8c6f 9379 4a7a 68c1 9379 4a7a 68c1"},
    {"ztrsm", "NTC", print_of<ztrsm_slot>, "adc2 adc2 adc2 fa31 fa31 d474 82f7 fa31 d474 82f7"},
    {"dsymv_lapack", "N", print_of<dsymv_lapack_slot>, "0308 82c2 82c2 82c2 82c2 bf4e bea3 0308 d19c 11e9"},
    {"zhemv_lapack", "N", print_of<zhemv_lapack_slot>, "c8a8 d7bd d7bd d7bd d7bd d4ab 0a4e c8a8 b607 5b99"},
    {"dsyr2_lapack", "N", print_of<dsyr2_lapack_slot>, "bba2 1459 1459 1459 1459 bf7f b1fe bba2 bba2 867a"},
    {"zher2_lapack", "N", print_of<zher2_lapack_slot>, "26d9 2671 2671 2671 2671 3e98 7b45 26d9 26d9 af7c"},
};

TEST(prints, of_all_kernels) {
  const int level = svc_cpu_type() - processor_type::sse2;
  const int column = !reproducible() ? 1 + level : level <= 2 ? 0 : 4 + level;
  for (const auto& row : table) {
    char text[5];
    std::snprintf(text, sizeof text, "%04x", row.print_all(row.transpositions));
    EXPECT_EQ(text, std::string(row.prints).substr(5 * column, 4)) << row.name;
  }
}

}  // namespace ruv::test
