// How much of its thread's stack a call needs.
#pragma once

#include <pthread.h>

#include <algorithm>

#include "support/memory.h"

namespace ruv::test {

// The depth that the work reaches on a stack of its own, in bytes, with what the thread itself takes.
template <class Work>
index stack_depth(Work work) {
  constexpr char untouched = 0x5a;
  const guarded<char> stack(1 << 18);
  std::fill(stack.begin(), stack.end(), untouched);
  pthread_attr_t attributes;
  pthread_t thread;
  const auto run = [](void* w) -> void* { return (*static_cast<Work*>(w))(), nullptr; };
  if (pthread_attr_init(&attributes) != 0 || pthread_attr_setstack(&attributes, stack.data(), stack.size()) != 0 ||
      pthread_create(&thread, &attributes, run, &work) != 0 || pthread_join(thread, nullptr) != 0)
    std::abort();
  pthread_attr_destroy(&attributes);
  return stack.end() - std::find_if(stack.begin(), stack.end(), [](char c) { return c != untouched; });
}

}  // namespace ruv::test
