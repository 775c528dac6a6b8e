// What the processor says of itself, beside what the system has found out.
#include <algorithm>
#include <fstream>
#include <set>
#include <sstream>

#include "service/service.h"
#include "support/judge.h"

namespace ruv::test {

// The words behind a name in the system's description of the first processor.
std::set<std::string> words_of(const std::string& name) {
  std::ifstream file("/proc/cpuinfo");
  std::set<std::string> found;
  for (std::string line; found.empty() && std::getline(file, line);)
    if (line.starts_with(name))
      for (std::istringstream words(line.substr(line.find(':') + 1)); words >> line;) found.insert(line);
  return found;
}

TEST(processor, has_the_level_that_its_flags_allow) {
  const std::set<std::string> flags = words_of("flags");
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
