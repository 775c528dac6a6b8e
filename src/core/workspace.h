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
  RUV_INLINE explicit workspace(index n, const char* tag = nullptr)
      : data(n > 0 && n <= PTRDIFF_MAX / static_cast<index>(sizeof(T)) ? static_cast<T*>(svc_alloc(n * sizeof(T), 128))
                                                                       : nullptr) {
    if (tag) svc_report_alloc_failure(data, tag);
  }
  workspace(const workspace&) = delete;
  RUV_INLINE ~workspace() { svc_release(data); }
  RUV_INLINE explicit operator bool() const { return data; }
  RUV_INLINE operator T*() const { return data; }
};

}  // namespace ruv::RUV_LEVEL
