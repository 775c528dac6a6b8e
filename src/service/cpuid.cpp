// What the processor says of itself.
#include <cpuid.h>

#include <cstring>

#include "service/service.h"

namespace ruv {

void svc_cpuid(unsigned leaf, unsigned subleaf, unsigned r[4]) { __cpuid_count(leaf, subleaf, r[0], r[1], r[2], r[3]); }

bool svc_cpu_vendor_check() {
  unsigned r[4];
  svc_cpuid(0, 0, r);
  const unsigned vendor[] = {r[1], r[3], r[2]};
  return std::strncmp(reinterpret_cast<const char*>(vendor), RUV_CPU_VENDOR, sizeof vendor) == 0;
}

bool svc_has_sse41() { return __builtin_cpu_supports("sse4.1"); }

// An instruction set counts only where the system saves its registers, too.
int svc_instruction_level() {
  unsigned r[4] = {};
  __get_cpuid(0x80000001, &r[0], &r[1], &r[2], &r[3]);
  const bool lzcnt = r[2] >> 5 & 1;
  if (lzcnt && __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") && __builtin_cpu_supports("bmi") &&
      __builtin_cpu_supports("bmi2") && __builtin_cpu_supports("pclmul"))
    return processor_type::avx2;
  if (__builtin_cpu_supports("avx")) return processor_type::avx;
  if (__builtin_cpu_supports("sse4.2")) return processor_type::sse42;
  if (__builtin_cpu_supports("ssse3")) return processor_type::ssse3;
  if (__builtin_cpu_supports("sse3")) return processor_type::sse3;
  return __builtin_cpu_supports("sse2") ? processor_type::sse2 : 0;
}

}  // namespace ruv
