// Columns that lie a large power of two apart share a few lines of each cache, where they drive each other out.
#pragma once

#include "core/view.h"
#include "core/workspace.h"

namespace ruv::RUV_LEVEL {

inline constexpr index cache_line = 64;  // in bytes

// Do so many elements collide that lie so many bytes apart? The first cache has 64 sets of eight lines or more, and
// neighbouring lines belong to neighbouring sets. At 4096 bytes all elements are in one set, so nine are too many; at
// 1024 they share four.
RUV_INLINE bool collide(index n, index bytes) {
  const index power = bytes & -bytes;
  return power >= 8 * cache_line && n > 8 * at_least(1, 64 * cache_line / power);
}

// The one of two distances at which more elements collide.
RUV_INLINE index more_crowded(index a, index b) { return (a & -a) > (b & -b) ? a : b; }

// In bytes: writing longer columns takes so long that what was written before is in the cache by then.
inline constexpr index short_column = 288;

// f(range) for n elements or short columns that lie so many bytes apart and are written. They wait for their lines to
// come into the first cache, and the processor fetches more and more of these meanwhile. Where all of them belong to
// one or two sets, they drive each other out before they are written, and take three times as long: so no more than
// eight may wait at a time.
template <class F>
RUV_INLINE void in_turns(index n, index bytes, F f) {
  if (n < 32 || bytes % (32 * cache_line) != 0) [[likely]]
    return f(range{0, n});
  for (const range some : blocks(n, 8)) {
    f(some);
    __builtin_ia32_mfence();
  }
}

// Hosts know nothing of the memory that a copy takes. So the thread keeps small ones only, and none has more bytes than
// this: larger matrices stay where they are, and take up to a seventh longer. Only a routine that would take several
// times as long copies `all`.
inline constexpr index largest_copy = 17'000'000, largest_scratch = 2'000'000;  // together less than 20 MB

// A part of a matrix for a routine that passes over it many times: in a place of its own if its columns would collide.
// What becomes of it there goes back at the end of the block, unless T is const.
template <class T>
class well_spaced {
  using value = std::remove_const_t<T>;
  const part which;
  const index m, n;
  const index distance;  // between the columns of the copy, in bytes: an odd number of lines leads through all sets
  const matrix<T> given;
  const bool filled;
  const workspace<char> buffer;

  void move(range columns, matrix<const value> from, matrix<value> to) const {
    for (index j = columns.first; j < columns.end(); ++j) {
      const range rows = stored(which, j, m, n);
      __builtin_memcpy(to.column(j) + rows.first, from.column(j) + rows.first, rows.count * sizeof(T));
    }
  }
  // As far from a boundary as the original: sums may depend on that.
  matrix<value> copy() const {
    char* const start = buffer + reinterpret_cast<std::uintptr_t>(given.data) % cache_line;
    return {reinterpret_cast<value*>(start), distance / static_cast<index>(sizeof(T))};
  }

 public:
  const matrix<T> block;  // the copy; or the original, where that will do or memory is refused

  well_spaced(part which, index m, index n, matrix<T> a, index largest = largest_copy, bool filled = true)
      : which(which),
        m(m),
        n(n),
        distance((ceiling(m * sizeof(T), cache_line) | 1) * cache_line),
        given(a),
        filled(filled),
        buffer(collide(n, a.ld * sizeof(T)) && n < largest / distance ? (n + 1) * distance : 0, keep::if_small),
        block(buffer ? matrix<T>(copy()) : a) {
    if (buffer && filled) move({0, n}, given, copy());
  }
  ~well_spaced() {
    if constexpr (!std::is_const_v<T>)
      if (buffer && filled) {
        const auto give_back = [this](range columns) { move(columns, copy(), given); };
        if (m * sizeof(T) > short_column)
          give_back({0, n});
        else
          in_turns(n, given.ld * sizeof(T), give_back);
      }
  }
};

// The same for a scratch area, whose elements are not wanted before or afterwards.
template <class T>
well_spaced<T> scratch_area(index m, index n, matrix<T> given) {
  return {part::full, m, n, given, largest_scratch, false};
}

}  // namespace ruv::RUV_LEVEL
