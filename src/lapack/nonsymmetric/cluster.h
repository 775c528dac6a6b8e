// Brings selected eigenvalues to the front of a Schur form, or of that of a pair.
#pragma once

#include "lapack/nonsymmetric/nonsymmetric.h"

namespace ruv {

// move(from, to) moves a block, and t shows which rows belong to one.
template <class T, class Move>
cluster bring_to_front(index n, matrix<const T> t, const int* selected, Move move) {
  const auto wanted = [&](range rows) { return selected[rows.first] || selected[rows.end() - 1]; };
  cluster found{0, false};
  range rows{0, 0};
  for (index k = 0; k < n; k = rows.end()) {
    rows = block_at(n, t, k);
    if (wanted(rows)) found.size += rows.count;
  }
  if (found.size == 0 || found.size == n) return found;
  index place = 0;
  for (index k = 0; k < n; k = rows.end()) {
    rows = block_at(n, t, k);
    if (!wanted(rows)) continue;
    if (k != place) {
      const moved block = move(k, place);
      if (block.refused) return {found.size, true};
      place = block.to;
    }
    place += rows.count;
  }
  return found;
}

}  // namespace ruv
