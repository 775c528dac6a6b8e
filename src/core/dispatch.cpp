// Chooses the variant of every kernel, once, on the first call of any of them.
#include <cstdlib>
#include <initializer_list>

#include "core/all_levels.h"
#include "core/blas.h"
#include "service/service.h"

namespace ruv {
namespace {

enum class kind { blas, inner };

// A function for each level from sse2 on, after the reproducible one.
template <class Function>
Function* variant(kind k, int level, bool reproducible, std::initializer_list<Function*> by_level) {
  const bool compatible = k == kind::blas && reproducible && level <= processor_type::ssse3;
  return by_level.begin()[compatible ? 0 : level - processor_type::sse2 + 1];
}

// Threads that arrive together store the same pointers.
void choose_kernels() {
  const int level = svc_cpu_type();
  if (level < processor_type::sse2 || level > processor_type::avx2) {
    svc_print_message(message::unsupported_processor, level);
    std::_Exit(1);
  }
  const bool mode = reproducible();
#define RUV_KERNEL(k, result, name, common, parameters, arguments)                                               \
  __atomic_store_n(&name##_slot,                                                                                 \
                   variant<result parameters>(                                                                   \
                       kind::k, level, mode,                                                                     \
                       {compat::name, sse2::name, sse3::name, ssse3::name, sse42::name, avx::name, avx2::name}), \
                   __ATOMIC_RELAXED);
#include "core/kernels.def"
#undef RUV_KERNEL
}

}  // namespace

#define RUV_KERNEL(kind, result, name, common, parameters, arguments) \
  static result name##_first parameters {                             \
    choose_kernels();                                                 \
    return common arguments;                                          \
  }                                                                   \
  result(*name##_slot) parameters = name##_first;
#include "core/kernels.def"
#undef RUV_KERNEL

}  // namespace ruv
