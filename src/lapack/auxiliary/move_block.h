// Moves a diagonal block of a real Schur form, order 1 or 2, past its neighbours.
#pragma once

#include "core/types.h"

namespace ruv {

// Where the block started and where it stands; one that comes too close to another stays in front of it.
struct moved {
  index from, to;
  bool refused;
};

// exchange(j, n1, n2) lets the blocks of those orders from row j on change places, and says whether it did. t is the
// matrix that shows which rows belong together.
template <class Exchange>
moved move_block(index n, matrix<const double> t, index from, index to, Exchange exchange) {
  const auto joined = [&](index k) { return k > 0 && k < n && t(k, k - 1) != 0; };  // to the row above
  if (joined(from)) --from;
  if (joined(to)) --to;
  const index size = joined(from + 1) ? 2 : 1, other = joined(to + 1) ? 2 : 1;
  if (from == to) return {from, to, false};
  const bool down = from < to;
  if (down) to += other - size;

  index here = from;
  bool split = false, refused = false;  // a pair may fall apart on its way, and goes on as two
  const auto swap_blocks = [&](index at, index n1, index n2, index advance) {
    refused = refused || !exchange(at, n1, n2);
    if (!refused) here += advance;
  };
  while (!refused && (down ? here < to : here > to)) {
    if (down) {
      const index next = joined(here + size + 1) ? 2 : 1;
      if (!split) {
        swap_blocks(here, size, next, next);
      } else {
        swap_blocks(here + 1, 1, next, 0);
        if (next == 2 && !joined(here + 2))
          swap_blocks(here, 1, 1, 1), swap_blocks(here, 1, 1, 1);
        else
          swap_blocks(here, 1, next, next);
      }
    } else {
      const index next = joined(here - 1) ? 2 : 1;
      if (!split) {
        swap_blocks(here - next, next, size, -next);
      } else {
        swap_blocks(here - next, next, 1, 0);
        if (next == 2 && !joined(here))
          swap_blocks(here, 1, 1, -1), swap_blocks(here, 1, 1, -1);
        else
          swap_blocks(here - next + 1, next, 1, -next);
      }
    }
    split = split || (size == 2 && !joined(here + 1));
  }
  return {from, here, refused};
}

}  // namespace ruv
