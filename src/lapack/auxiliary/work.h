// Work arrays as callers hand them in: a start and a length. The length is part of the result, for it decides on paths
// and block widths. A routine takes what it needs and hands on the rest; the size that it wants is a function beside
// it. Callers ask for it up to the largest order, where a few squares pass what 64 bits can count: so it takes the
// orders as double, forms every product from them and returns it.
#pragma once

#include <cassert>

#include "core/workspace.h"

namespace ruv {

template <class T>
struct work {
  T* data;
  index size;

  // Hands out the next n elements.
  T* take(index n) {
    assert(0 <= n && n <= size);
    T* const taken = data;
    data += n;
    size -= n;
    return taken;
  }
  matrix<T> take(index rows, index columns) { return {take(rows * columns), rows}; }
  // What is left behind the next n elements.
  work after(index n) const {
    assert(0 <= n && n <= size);
    return {data + n, size - n};
  }
};

// A work array of the size that a routine wants: the caller's where it is long enough, else a buffer of the library's
// own. Where that is refused it is the caller's after all, and the routine makes do with its length.
template <class T>
class wanted_work {
  const workspace<T> buffer;
  const work<T> chosen;

 public:
  wanted_work(work<T> given, index wanted)
      : buffer(given.size < wanted ? wanted : 0), chosen(buffer ? work<T>{buffer, wanted} : given) {}
  operator work<T>() const { return chosen; }
  index size() const { return chosen.size; }
};

}  // namespace ruv
