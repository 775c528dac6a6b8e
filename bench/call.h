#pragma once

#include <string>

#include "core/types.h"

namespace ruv::bench {

// Seconds for a call such as "dgemm NT", where C has m rows and n columns and takes k terms; 0 if there is none of that
// name. apart: columns lie a multiple of so many bytes apart, such as 4096; 0 for columns that do not collide.
double time_of_call(const std::string& name, index m, index n, index k, index apart);

}  // namespace ruv::bench
