// Declared on its own, as kernels ask for it, too: there the blocks of src/core belong to a level.
#pragma once

#include "core/types.h"

namespace ruv {

// Divides a column by its pivot, which may be as small as a number can be.
template <class T>
void divide_by_pivot(index n, T pivot, T* x);

}  // namespace ruv
