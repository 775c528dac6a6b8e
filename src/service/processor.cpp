// The processor level and the reproducibility mode: what CPUID, RUV_CBWR and RUV_DEBUG_CPU_TYPE say.
#include <cpuid.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "service/service.h"

namespace ruv {

void svc_cpuid(unsigned leaf, unsigned subleaf, unsigned r[4]) { __cpuid_count(leaf, subleaf, r[0], r[1], r[2], r[3]); }

namespace {

enum : std::uint64_t {
  has_sse2 = 0x40,
  has_sse3 = 0x80,
  has_ssse3 = 0x100,
  has_sse41 = 0x200,
  has_sse42 = 0x400,
  has_pclmulqdq = 0x2000,
  has_avx = 0x10000,
  has_fma = 0x40000,
  has_bmi = 0x80000,
  has_lzcnt = 0x100000,
  has_avx2 = 0x800000,
  needs_avx2 = has_avx | has_pclmulqdq | has_fma | has_bmi | has_lzcnt | has_avx2
};

std::uint64_t read_features() {
  enum { eax, ebx, ecx, edx };
  unsigned r[4];
  const unsigned leaves = __get_cpuid_max(0, nullptr);
  if (leaves == 0) return 0;
  std::uint64_t set = 0;
  const auto add = [&](unsigned word, int bit, std::uint64_t feature) { set |= (word >> bit & 1) ? feature : 0; };

  svc_cpuid(1, 0, r);
  const unsigned basic = r[ecx];
  if (r[edx] >> 24 & 1) {  // the system saves SSE registers
    add(r[edx], 26, has_sse2);
    add(basic, 0, has_sse3);
    add(basic, 9, has_ssse3);
    add(basic, 19, has_sse41);
    add(basic, 20, has_sse42);
    add(basic, 1, has_pclmulqdq);
  }
  bool saves_avx = false;
  if (basic >> 27 & 1) {
    unsigned low, high;
    __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
    saves_avx = (low & 6) == 6;
  }
  if (saves_avx) {
    add(basic, 28, has_avx);
    add(basic, 12, has_fma);
  }
  if (leaves >= 7) {
    svc_cpuid(7, 0, r);
    if ((r[ebx] >> 3 & 1) && (r[ebx] >> 8 & 1)) set |= has_bmi;
    if (saves_avx) add(r[ebx], 5, has_avx2);
  }
  if (unsigned(__get_cpuid_max(0x80000000, nullptr)) > 0x80000000) {
    svc_cpuid(0x80000001, 0, r);
    add(r[ecx], 5, has_lzcnt);
  }
  return set;
}

bool has(std::uint64_t features) {
  static const std::uint64_t set = read_features();
  return (set & features) == features;
}

// The highest level that the processor could execute, or 0; avx and avx2 count only where they are admitted.
int highest_level(bool admit_avx) {
  if (admit_avx && has(needs_avx2)) return processor_type::avx2;
  if (admit_avx && has(has_avx)) return processor_type::avx;
  if (has(has_sse42)) return processor_type::sse42;
  if (has(has_ssse3)) return processor_type::ssse3;
  if (has(has_sse3)) return processor_type::sse3;
  return has(has_sse2) ? processor_type::sse2 : 0;
}

// The level that an explicit branch stands for.
int level_of_branch(int mode) {
  switch (mode) {
    case repro_mode::compatible:
    case repro_mode::sse2:
      return processor_type::sse2;
    case repro_mode::sse3:
      return processor_type::sse3;
    case repro_mode::ssse3:
    case repro_mode::sse41:
      return processor_type::ssse3;
    case repro_mode::sse42:
      return processor_type::sse42;
    case repro_mode::avx:
      return processor_type::avx;
    default:
      return processor_type::avx2;
  }
}

int highest_branch() {
  switch (svc_hw_cpu_type()) {
    case processor_type::sse2:
      return repro_mode::sse2;
    case processor_type::sse3:
      return repro_mode::sse3;
    case processor_type::ssse3:
      return svc_has_sse41() ? repro_mode::sse41 : repro_mode::ssse3;
    case processor_type::sse42:
      return repro_mode::sse42;
    case processor_type::avx:
      return repro_mode::avx;
    default:
      return repro_mode::avx2;
  }
}

// A misspelt branch, and one that the processor cannot honour, silently count as "AUTO".
int read_repro_mode() {
  char value[128];
  if (svc_getenv("RUV_CBWR", value, sizeof value) <= 0) return repro_mode::none;
  const char* branch = std::strncmp(value, "BRANCH=", 7) == 0 ? value + 7 : value;
  static const char* const names[] = {"COMPATIBLE", "SSE2", "SSE3", "SSSE3",     "SSE4_1",
                                      "SSE4_2",     "AVX",  "AVX2", "AVX512_QOR"};
  int mode = repro_mode::compatible;
  for (const char* name : names) {
    if (std::strcmp(branch, name) == 0) {
      const int highest = svc_cpu_vendor_check() ? highest_branch() : int{repro_mode::compatible};
      return mode <= highest ? mode : int{repro_mode::automatic};
    }
    ++mode;
  }
  return repro_mode::automatic;
}

int read_cpu_type() {
  const int mode = svc_repro_mode(), hardware = svc_hw_cpu_type();
  char value[32];
  if (svc_getenv("RUV_DEBUG_CPU_TYPE", value, sizeof value) > 0) {
    const int forced = std::atoi(value), possible = highest_level(true);
    if (forced >= processor_type::sse2 && forced <= processor_type::avx2) return forced < possible ? forced : possible;
  }
  return mode <= repro_mode::automatic ? hardware : level_of_branch(mode);
}

}  // namespace

bool svc_has_sse41() { return has(has_sse41); }

bool svc_cpu_vendor_check() {
  unsigned r[4];
  svc_cpuid(0, 0, r);
  const unsigned vendor[] = {r[1], r[3], r[2]};
  return std::memcmp(vendor, RUV_CPU_VENDOR, sizeof vendor) == 0;
}

int svc_hw_cpu_type() {
  const int level = highest_level(svc_cpu_vendor_check());
  if (level == 0) {
    svc_print_message(message::below_requirements);
    svc_print_message(message::needs_sse2);
    platform::terminate();
  }
  return level;
}

int svc_repro_mode() {
  static const int mode = read_repro_mode();
  return mode;
}

int svc_cpu_type() {
  static const int type = read_cpu_type();
  return type;
}

bool svc_sse41_allowed() {
  const int mode = svc_repro_mode();
  return mode <= repro_mode::automatic ? svc_has_sse41() : mode >= repro_mode::sse41;
}

}  // namespace ruv
