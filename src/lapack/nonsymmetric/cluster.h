// Brings selected eigenvalues to the front of a Schur form, or of that of a pair.
#pragma once

#include <cmath>

#include "lapack/nonsymmetric/nonsymmetric.h"

namespace ruv {

// 1 / |P| for the projection P = (1 R; 0 0) onto the space of a cluster, from the norm of scale R.
inline double reciprocal_norm(double scale, double norm) {
  return norm == 0 ? 1 : scale / (std::sqrt(scale * scale / norm + norm) * std::sqrt(norm));
}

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
