// Sorting, and merging of sorted lists.
#pragma once

#include "core/types.h"

namespace ruv {

enum class order { ascending, descending };
// Always ends, wherever a NaN stands.
void lasrt(order wanted, index n, double* x);

// The order in which two lists, one behind the other in x, become one ascending list: positions from 0. A list that
// descends is read backwards. Of equal elements that of the first list comes first.
void lamrg(index n1, order first, index n2, order second, const double* x, int* positions);

}  // namespace ruv
