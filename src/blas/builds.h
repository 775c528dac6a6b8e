// The ssse3 level has two builds of some kernels: its own, and another for processors with SSE4.1. Which one serves is
// asked on every call.
#pragma once

#include "core/level.h"
#include "service/service.h"

namespace ruv::RUV_LEVEL {

inline constexpr bool two_builds = per_level(false, false, false, true, false, false, false);

// Of vector routines, whose other build is that of sse42. Products ask svc_sse41_allowed() alone.
RUV_INLINE bool own_ssse3_build() {
  return two_builds && (svc_cpu_type() != processor_type::ssse3 || !svc_sse41_allowed());
}

}  // namespace ruv::RUV_LEVEL
