// The kernels of all levels side by side, for what must agree between levels to the last bit. Tests that use it need no
// run for each level and stand outside tests/blas.
#pragma once

#include <vector>

#include "core/all_levels.h"
#include "service/service.h"

namespace ruv::test {

// Programs that include this file are skipped where the build lacks a level.
extern bool needs_all_levels;
inline const bool needed = needs_all_levels = true;

struct kernels {
  const char* level;
#define RUV_KERNEL(kind, result, name, common, parameters, arguments) result(*name) parameters;
#include "core/kernels.def"
#undef RUV_KERNEL
};

// The levels that this machine can execute, from compat up: levels()[avx2].daxpy(..)
enum { compat, sse2, sse3, ssse3, sse42, avx, avx2 };
inline std::vector<kernels> levels() {
  std::vector<kernels> list(7);
#define RUV_KERNEL(kind, result, name, common, parameters, arguments)                                          \
  list[compat].name = ruv::compat::name, list[sse2].name = ruv::sse2::name, list[sse3].name = ruv::sse3::name, \
  list[ssse3].name = ruv::ssse3::name, list[sse42].name = ruv::sse42::name, list[avx].name = ruv::avx::name,   \
  list[avx2].name = ruv::avx2::name;
#include "core/kernels.def"
#undef RUV_KERNEL
  const char* const names[] = {"compat", "sse2", "sse3", "ssse3", "sse42", "avx", "avx2"};
  for (int l = compat; l <= avx2; ++l) list[l].level = names[l];
  list.resize(svc_hw_cpu_type() - processor_type::sse2 + 2);
  return list;
}

}  // namespace ruv::test
