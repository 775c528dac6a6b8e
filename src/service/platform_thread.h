// What the operating system keeps for each thread; a part of the platform that only the work buffers need.
#pragma once

namespace ruv::platform {

// A pointer that each thread has to itself, null until it is set. When the thread ends, thread_ends gets it; a thread
// that sets it again while it ends has it taken again.
void* thread_value();
bool set_thread_value(void* value);  // false where there is no room for it
void thread_ends(void* value);       // the library's part

}  // namespace ruv::platform
