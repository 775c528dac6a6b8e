// The kernels of every level, each in the namespace of its level. A level that was not built stands for the one below
// it.
#pragma once

#include "core/types.h"
#include "service/service.h"

#define RUV_KERNEL(kind, result, name, common, parameters, arguments) result name parameters;
namespace ruv::compat {
#include "core/kernels.def"
}
namespace ruv::sse2 {
#include "core/kernels.def"
}
#if RUV_MISSING_LEVELS >> 3 & 1
namespace ruv {
namespace sse3 = sse2;
}
#else
namespace ruv::sse3 {
#include "core/kernels.def"
}
#endif
#if RUV_MISSING_LEVELS >> 4 & 1
namespace ruv {
namespace ssse3 = sse3;
}
#else
namespace ruv::ssse3 {
#include "core/kernels.def"
}
#endif
#if RUV_MISSING_LEVELS >> 5 & 1
namespace ruv {
namespace sse42 = ssse3;
}
#else
namespace ruv::sse42 {
#include "core/kernels.def"
}
#endif
#if RUV_MISSING_LEVELS >> 6 & 1
namespace ruv {
namespace avx = sse42;
}
#else
namespace ruv::avx {
#include "core/kernels.def"
}
#endif
#if RUV_MISSING_LEVELS >> 7 & 1
namespace ruv {
namespace avx2 = avx;
}
#else
namespace ruv::avx2 {
#include "core/kernels.def"
}
#endif
#undef RUV_KERNEL
