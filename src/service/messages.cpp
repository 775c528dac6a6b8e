// What the library says: numbered messages on the standard output, reports of bad arguments, progress.
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "service/service.h"

namespace ruv {

static const char* text_of(int number) {
  switch (number) {
    case message::wrong_parameter:
      return "Varen RUV ERROR: Parameter %d was incorrect on entry to %s.\n";
    case message::internal_condition:
      return "Varen RUV INTERNAL ERROR: Condition %d detected in function %s.\n";
    case message::no_workspace:
      return "Varen RUV INTERNAL ERROR: Insufficient workspace available in function %s.\n";
    case message::incompatible_parameters:
      return "Varen RUV ERROR: Incompatible optional parameters on entry to %s.\n";
    case message::no_work_memory:
      return "Varen RUV INTERNAL ERROR: Not enough work memory in function %s\n";
    case message::below_requirements:
      return "Varen RUV FATAL ERROR: This system does not meet the minimum requirements for use of the Varen(R) "
             "Ruvalis.\n";
    case message::needs_sse2:
      return "The processor must support the Streaming SIMD 2 Extensions (SSE2) instructions.\n";
    case message::coprocessor:
      return "Varen RUV INTERNAL ERROR: Issue accessing coprocessor %s.\n";
    case message::unsupported_processor:
      return "Varen RUV ERROR: CPU %d is not supported.\n";
    default:
      return "\n";
  }
}

void svc_print_message(int number, ...) {
  char text[512];
  std::va_list arguments;
  va_start(arguments, number);
  std::vsnprintf(text, sizeof text, text_of(number), arguments);
  va_end(arguments);
  std::fputs(text, stdout);
  std::fflush(stdout);
}

void xerbla(const char* name, int code, int name_length) {
  char routine[21] = "";
  for (int i = 0; i < name_length && i < 20 && name[i]; ++i) routine[i] = name[i];
  svc_print_message(message::blank);
  switch (code) {
    case report::no_workspace:
      return svc_print_message(message::no_workspace, routine);
    case report::incompatible_parameters:
      return svc_print_message(message::incompatible_parameters, routine);
    case report::no_work_memory:
      return svc_print_message(message::no_work_memory, routine);
    case report::coprocessor:
      return svc_print_message(message::coprocessor, routine);
  }
  if (code > 0)
    svc_print_message(message::wrong_parameter, code, routine);
  else
    svc_print_message(message::internal_condition, -code, routine);
}

bool svc_report_alloc_failure(const void* buffer, const char* tag) {
  if (buffer) return false;
  xerbla(tag, report::no_work_memory, static_cast<int>(std::strlen(tag)));
  return true;
}

static std::atomic<progress_callback> progress = nullptr;

void svc_set_progress(progress_callback callback) {
  progress_callback none = nullptr;
  progress.compare_exchange_strong(none, callback);
}

int svc_progress(int thread, int step, const char* stage, int stage_length) {
  const progress_callback callback = progress.load(std::memory_order_acquire);
  return callback ? callback(thread, step, stage, stage_length) : 0;
}

}  // namespace ruv
