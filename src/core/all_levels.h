// The kernels of every level, each in the namespace of its level.
#pragma once

#include "core/types.h"

#define RUV_KERNEL(group, result, name, common, parameters, arguments) result name parameters;
namespace ruv::compat {
#include "core/kernels.def"
}
namespace ruv::sse2 {
#include "core/kernels.def"
}
namespace ruv::sse3 {
#include "core/kernels.def"
}
namespace ruv::ssse3 {
#include "core/kernels.def"
}
namespace ruv::sse42 {
#include "core/kernels.def"
}
namespace ruv::avx {
#include "core/kernels.def"
}
namespace ruv::avx2 {
#include "core/kernels.def"
}
#undef RUV_KERNEL
