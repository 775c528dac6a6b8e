// What the processor says of itself, beside what the system has found out.
#include <fstream>
#include <set>
#include <sstream>

#include "service/service.h"
#include "support/judge.h"

namespace ruv::test {

TEST(processor, has_the_level_that_its_flags_allow) {
  std::ifstream file("/proc/cpuinfo");
  std::set<std::string> flags;
  for (std::string line; flags.empty() && std::getline(file, line);)
    if (line.starts_with("flags"))
      for (std::istringstream words(line); words >> line;) flags.insert(line);
  if (flags.empty()) GTEST_SKIP() << "this system does not tell them";

  struct {
    int level;
    std::vector<std::string> needed;
  } const levels[] = {{processor_type::avx2, {"avx2", "fma", "bmi1", "bmi2", "abm", "pclmulqdq"}},
                      {processor_type::avx, {"avx"}},
                      {processor_type::sse42, {"sse4_2"}},
                      {processor_type::ssse3, {"ssse3"}},
                      {processor_type::sse3, {"pni"}},
                      {processor_type::sse2, {"sse2"}}};
  const auto allowed = [&](const auto& level) {
    return std::all_of(level.needed.begin(), level.needed.end(), [&](const auto& flag) { return flags.count(flag); });
  };
  EXPECT_EQ(svc_instruction_level(), std::find_if(std::begin(levels), std::end(levels), allowed)->level);
  EXPECT_EQ(svc_has_sse41(), flags.count("sse4_1") == 1);
}

}  // namespace ruv::test
