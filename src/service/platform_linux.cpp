#include <sched.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <set>
#include <utility>

#include "service/platform.h"

namespace ruv::platform {

const char* environment(const char* name) { return std::getenv(name); }

void* allocate(std::size_t bytes) { return std::malloc(bytes); }
void release(void* block) { std::free(block); }

void print(const char* text) {
  std::fputs(text, stdout);
  std::fflush(stdout);
}

void terminate() { _exit(1); }

static bool read_number(const char* format, int processor, int& value) {
  char path[96];
  std::snprintf(path, sizeof path, format, processor);
  std::FILE* file = std::fopen(path, "re");
  if (!file) return false;
  const bool read = std::fscanf(file, "%d", &value) == 1;
  std::fclose(file);
  return read;
}

bool read_topology(topology& t) {
  const int processors = static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN));
  cpu_set_t usable;
  if (sched_getaffinity(0, sizeof usable, &usable) != 0 || CPU_COUNT(&usable) != processors) return false;
  std::set<int> packages;
  std::set<std::pair<int, int>> cores;
  for (int p = 0; p < CPU_SETSIZE; ++p) {
    if (!CPU_ISSET(p, &usable)) continue;
    int package, core;
    if (!read_number("/sys/devices/system/cpu/cpu%d/topology/physical_package_id", p, package) ||
        !read_number("/sys/devices/system/cpu/cpu%d/topology/core_id", p, core))
      return false;
    packages.insert(package);
    cores.insert({package, core});
  }
  t = {static_cast<int>(cores.size()), static_cast<int>(packages.size())};
  return !packages.empty();
}

}  // namespace ruv::platform
