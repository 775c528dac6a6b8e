// At the ssse3 level some kernels have a second form, for processors with SSE4.1. Which one serves is asked on every
// call. SSE4.1 is ruled out where the processor lacks it, or where the reproducibility mode is one without it.
#pragma once

#include "core/level.h"
#include "service/service.h"

namespace ruv::RUV_LEVEL {

inline constexpr bool asks_for_sse41 = level_is(processor_type::ssse3);

// Do the vector routines keep to the forms of ssse3? Otherwise they have those of sse42. Products ask
// svc_sse41_allowed() alone. The level of the process is asked for the sake of tests, which call the kernels of all
// levels in one.
RUV_INLINE bool keeps_ssse3_form() {
  return asks_for_sse41 && (svc_cpu_type() != processor_type::ssse3 || !svc_sse41_allowed());
}

}  // namespace ruv::RUV_LEVEL
