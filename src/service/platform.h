// What the library asks of the operating system, in its own terms. Nothing else includes a system header.
#pragma once

#include <cstddef>

namespace ruv::platform {

// The value of an environment variable, or null.
const char* environment(const char* name);

void* allocate(std::size_t bytes);  // null when there is no such memory
void release(void* block);

// Writes the text to the standard output of the process and flushes it.
void print(const char* text);

[[noreturn]] void terminate();

// -1 where it cannot be told, or where the process may not use all processors.
int cores_per_package();

}  // namespace ruv::platform
