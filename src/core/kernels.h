// The kernels of the level that a file is compiled for, under their own names and under the common ones.
#pragma once

#include "core/level.h"

namespace ruv::RUV_LEVEL {

#define RUV_KERNEL(kind, result, name, common, parameters, arguments) \
  result name parameters;                                             \
  RUV_INLINE result common parameters { return name arguments; }
#include "core/kernels.def"
#undef RUV_KERNEL

}  // namespace ruv::RUV_LEVEL
