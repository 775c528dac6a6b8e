#include "service/service.h"
#include "support/judge.h"
#include "support/output.h"

namespace ruv::test {

TEST(messages, reports_have_their_texts) {
  struct {
    const char* name;
    int length, code;
    const char* want;
  } const cases[] = {
      {"DGEMM ", 6, 8, "\nVaren RUV ERROR: Parameter 8 was incorrect on entry to DGEMM .\n"},
      {"DGEMM and more", 5, 3, "\nVaren RUV ERROR: Parameter 3 was incorrect on entry to DGEMM.\n"},
      {"cblas_with_a_very_long_name", 27, 1,
       "\nVaren RUV ERROR: Parameter 1 was incorrect on entry to cblas_with_a_very_lo.\n"},
      {"DGETRF", -1, 2, "\nVaren RUV ERROR: Parameter 2 was incorrect on entry to .\n"},
      {"DGETRF", 6, -3, "\nVaren RUV INTERNAL ERROR: Condition 3 detected in function DGETRF.\n"},
      {"DGETRF", 6, 0, "\nVaren RUV INTERNAL ERROR: Condition 0 detected in function DGETRF.\n"},
      {"%s%n", 4, 1000, "\nVaren RUV INTERNAL ERROR: Insufficient workspace available in function %s%n.\n"},
      {"DGEEV", 5, 1001, "\nVaren RUV ERROR: Incompatible optional parameters on entry to DGEEV.\n"},
      {"xdgemm", 6, 1089, "\nVaren RUV INTERNAL ERROR: Not enough work memory in function xdgemm\n"},
      {"DGEMM", 5, 1212, "\nVaren RUV INTERNAL ERROR: Issue accessing coprocessor DGEMM.\n"},
  };
  for (const auto& t : cases) EXPECT_EQ(printed([&] { xerbla(t.name, t.code, t.length); }), t.want);
  EXPECT_EQ(printed([] { svc_print_message(message::unsupported_processor, 9); }),
            "Varen RUV ERROR: CPU 9 is not supported.\n");
}

TEST(messages, refused_memory_is_reported) {
  bool refused;
  EXPECT_EQ(printed([&] { refused = svc_report_alloc_failure(&refused, "xgemm"); }), "");
  EXPECT_FALSE(refused);
  EXPECT_EQ(printed([&] { refused = svc_report_alloc_failure(nullptr, "xgemm"); }),
            "\nVaren RUV INTERNAL ERROR: Not enough work memory in function xgemm\n");
  EXPECT_TRUE(refused);
}

TEST(progress, goes_to_the_first_callback_installed) {
  EXPECT_EQ(svc_progress(0, 1, "DGETRF", 6), 0);
  svc_set_progress(
      [](int thread, int step, const char* stage, int length) { return thread + step + stage[length - 1]; });
  svc_set_progress([](int, int, const char*, int) { return -1; });
  EXPECT_EQ(svc_progress(100, 20, "DGETRF", 6), 120 + 'F');
}

}  // namespace ruv::test
