// Sorting, and merging of sorted lists.
#pragma once

#include "core/types.h"

namespace ruv {

enum class sequence { ascending, descending };
// Always ends, wherever a NaN stands.
void lasrt(sequence wanted, index n, double* x);

// The order in which two lists, one behind the other in x, become one ascending list: positions from 0. A list that
// descends is read backwards. Of equal elements that of the first list comes first.
void lamrg(index n1, sequence first, index n2, sequence second, const double* x, int* positions);

}  // namespace ruv
