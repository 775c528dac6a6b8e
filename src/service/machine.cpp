// Settings, cache sizes and cores.
#include <cstring>

#include "service/service.h"

namespace ruv {

int svc_getenv(const char* name, char* buffer, int size) {
  const char* value = platform::environment(name);
  if (!value || !*value) return 0;
  const std::size_t length = std::strlen(value);
  if (size > 0 && length < static_cast<std::size_t>(size)) {
    std::memcpy(buffer, value, length + 1);
    return static_cast<int>(length);
  }
  if (size > 0) buffer[0] = 0;
  return -static_cast<int>(length) - 1;
}

// While a reproducibility mode is in force the sizes are fixed, so that no block size depends on the machine.
static cache_info read_caches() {
  const int mode = svc_repro_mode();
  if (mode >= repro_mode::sse42 || (mode == repro_mode::automatic && svc_cpu_type() >= processor_type::sse42))
    return {3, {32768, 262144, 4194304, 0}};
  if (mode != repro_mode::none) return {2, {32768, 262144, 0, 0}};

  cache_info caches{};
  unsigned r[4];
  svc_cpuid(0, 0, r);
  if (r[0] < 4) return caches;
  for (unsigned subleaf = 0; caches.levels < 4; ++subleaf) {
    svc_cpuid(4, subleaf, r);
    const unsigned type = r[0] & 31;
    if (r[1] == 0 || r[2] == 0 || type == 0) break;
    if (type == 2) continue;  // holds instructions
    const unsigned ways = (r[1] >> 22) + 1, partitions = (r[1] >> 12 & 1023) + 1, line = (r[1] & 4095) + 1;
    caches.size[caches.levels++] = static_cast<int>(ways * partitions * line * (r[2] + 1));
  }
  return caches;
}

cache_info svc_cache_size() {
  static const cache_info caches = read_caches();
  return caches;
}

// Processors of other vendors than the accepted one count as one core.
int svc_cores_per_package() {
  static const int cores = [] {
    platform::topology t;
    if (!platform::read_topology(t)) return -1;
    return svc_cpu_vendor_check() ? t.cores / t.packages : 1;
  }();
  return cores;
}

}  // namespace ruv
