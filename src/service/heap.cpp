#include <cstdlib>

#include "service/platform.h"

void* ruv::platform::allocate(std::size_t bytes) { return std::malloc(bytes); }
void ruv::platform::release(void* block) { std::free(block); }
