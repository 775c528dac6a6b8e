// The kernels of all levels side by side, for what must agree between levels to the last bit. Tests that use it need no
// run for each level and stand outside tests/blas.
#pragma once

#include <optional>
#include <vector>

#include "core/all_levels.h"
#include "service/service.h"

namespace ruv::test {

enum { compat, sse2, sse3, ssse3, sse42, avx, avx2 };

struct kernels {
  int number;  // of the level, one of these
  const char* name;
#define RUV_KERNEL(kind, result, name, common, parameters, arguments) result(*name) parameters;
#include "core/kernels.def"
#undef RUV_KERNEL
};

// The levels that this machine can execute and this build has, from compat up; the first two are always there.
inline std::vector<kernels> levels() {
  std::vector<kernels> list(7);
#define RUV_KERNEL(kind, result, name, common, parameters, arguments)                                          \
  list[compat].name = ruv::compat::name, list[sse2].name = ruv::sse2::name, list[sse3].name = ruv::sse3::name, \
  list[ssse3].name = ruv::ssse3::name, list[sse42].name = ruv::sse42::name, list[avx].name = ruv::avx::name,   \
  list[avx2].name = ruv::avx2::name;
#include "core/kernels.def"
#undef RUV_KERNEL
  const char* const names[] = {"compat", "sse2", "sse3", "ssse3", "sse42", "avx", "avx2"};
  for (int l = compat; l <= avx2; ++l) list[l].number = l, list[l].name = names[l];
  list.resize(svc_hw_cpu_type() - processor_type::sse2 + 2);
  std::erase_if(list, [](const kernels& k) {
    const int type = k.number - sse2 + processor_type::sse2;
    return svc_built_level(type) != type;
  });
  return list;
}
// One of them; a test that cannot do without it is skipped: if (!level(avx2)) GTEST_SKIP() << no_level;
inline std::optional<kernels> level(int number) {
  for (const kernels& k : levels())
    if (k.number == number) return k;
  return {};
}
inline constexpr char no_level[] = "this processor or this build lacks the level";

}  // namespace ruv::test
