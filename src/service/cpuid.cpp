// What the processor says of itself.
#include <cpuid.h>

#include <cstring>
#include <initializer_list>

#include "service/once.h"
#include "service/service.h"

namespace ruv {

void svc_cpuid(unsigned leaf, unsigned subleaf, unsigned r[4]) { __cpuid_count(leaf, subleaf, r[0], r[1], r[2], r[3]); }

bool svc_cpu_vendor_check() {
  unsigned r[4];
  svc_cpuid(0, 0, r);
  const unsigned vendor[] = {r[1], r[3], r[2]};
  return std::strncmp(reinterpret_cast<const char*>(vendor), RUV_CPU_VENDOR, sizeof vendor) == 0;
}

// The compiler's own query answers only after a constructor of its runtime; a program may call before that.
static bool read_sse41() {
  unsigned r[4];
  svc_cpuid(1, 0, r);
  return r[2] >> 19 & 1;
}
bool svc_has_sse41() { return once<read_sse41>(); }

// Does the system save the registers of AVX? Without bit 27 of leaf 1 there is no such instruction.
static bool system_saves_avx() {
  unsigned low, high;
  __asm__ volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  return (low & 6) == 6;
}

// An instruction set counts only where the system saves its registers, too.
int svc_instruction_level() {
  unsigned basic[4] = {}, more[4] = {}, extended[4] = {};
  __get_cpuid(1, &basic[0], &basic[1], &basic[2], &basic[3]);
  __get_cpuid_count(7, 0, &more[0], &more[1], &more[2], &more[3]);
  __get_cpuid(0x80000001, &extended[0], &extended[1], &extended[2], &extended[3]);
  const auto has = [](unsigned bits, std::initializer_list<int> all) {
    for (const int bit : all)
      if (!(bits >> bit & 1)) return false;
    return true;
  };
  if (has(basic[2], {27, 28}) && system_saves_avx()) {  // AVX
    const bool fma_pclmul = has(basic[2], {12, 1}), bmi_avx2_bmi2 = has(more[1], {3, 5, 8}),
               lzcnt = has(extended[2], {5});
    return fma_pclmul && bmi_avx2_bmi2 && lzcnt ? processor_type::avx2 : processor_type::avx;
  }
  if (!has(basic[3], {24})) return 0;  // no instruction to save the registers of SSE
  if (has(basic[2], {20})) return processor_type::sse42;
  if (has(basic[2], {9})) return processor_type::ssse3;
  if (has(basic[2], {0})) return processor_type::sse3;
  return has(basic[3], {26}) ? processor_type::sse2 : 0;
}

}  // namespace ruv
