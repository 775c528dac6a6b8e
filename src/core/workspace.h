// Work space that gives itself back: workspace<double> w(n, "xdgemm"); if (!w) take the path without.
#pragma once

#include "core/level.h"
#include "service/service.h"

namespace ruv::RUV_LEVEL {

template <class T>
class workspace {
  T* data;

 public:
  // A refusal is reported once under the tag; without a tag it is silent.
  RUV_INLINE explicit workspace(index n, const char* tag = nullptr) : workspace(n, keep::always) {
    if (tag) svc_report_alloc_failure(data, tag);
  }
  RUV_INLINE workspace(index n, keep which)
      : data(n > 0 && n <= PTRDIFF_MAX / static_cast<index>(sizeof(T))
                 ? static_cast<T*>(svc_alloc(n * sizeof(T), 128, which))
                 : nullptr) {}
  workspace(const workspace&) = delete;
  RUV_INLINE ~workspace() { svc_release(data); }
  RUV_INLINE explicit operator bool() const { return data; }
  RUV_INLINE operator T*() const { return data; }
};

// The same for what is often small: up to Few elements stand on the stack and are there at once.
template <class T, index Few>
class quick_workspace {
  alignas(64) T few[Few];
  const workspace<T> many;
  const bool small;

 public:
  RUV_INLINE quick_workspace(index n, const char* tag)
      : many(n > Few ? n : 0, n > Few ? tag : nullptr), small(n <= Few) {}
  RUV_INLINE explicit operator bool() const { return small || many; }
  RUV_INLINE operator T*() { return small ? few : many; }
};

}  // namespace ruv::RUV_LEVEL
