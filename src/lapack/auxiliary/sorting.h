// Sorting, and merging of sorted lists.
#pragma once

#include <algorithm>
#include <utility>

#include "core/types.h"

namespace ruv {

enum class sequence { ascending, descending };
// Always ends, wherever a NaN stands.
void lasrt(sequence wanted, index n, double* x);
// Makes at most n - 1 exchanges and calls exchange(i, j), i < j, for each, so that what belongs to x[i] can follow it.
template <class Exchange>
void lasrt(sequence wanted, index n, double* x, Exchange exchange) {
  for (index i = 0; i + 1 < n; ++i) {
    const bool ascending = wanted == sequence::ascending;
    const index j = (ascending ? std::min_element(x + i, x + n) : std::max_element(x + i, x + n)) - x;
    if (j == i) continue;
    std::swap(x[i], x[j]);
    exchange(i, j);
  }
}

// The order in which two lists, one behind the other in x, become one ascending list: positions from 0. A list that
// descends is read backwards. Of equal elements that of the first list comes first.
void lamrg(index n1, sequence first, index n2, sequence second, const double* x, int* positions);

}  // namespace ruv
