// The ssse3 level has two builds of some kernels: its own, and that of sse42 for processors with SSE4.1.
#pragma once

#include "core/level.h"
#include "service/service.h"

namespace ruv::RUV_LEVEL {

// Asked on every call.
RUV_INLINE bool own_ssse3_build() {
  return level == tier::ssse3 && !(svc_cpu_type() == processor_type::ssse3 && svc_sse41_allowed());
}

}  // namespace ruv::RUV_LEVEL
