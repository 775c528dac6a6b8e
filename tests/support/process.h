// Work in a process of its own: for settings, which a process reads once, and for what ends it.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

namespace ruv::test {

struct outcome {
  std::string output;  // what it wrote to its standard output
  int exit_code;
};

// The settings, each "NAME=value", replace those of this process, which must not have asked for them before.
template <class Work>
outcome in_process(const std::vector<std::string>& settings, Work work) {
  int ends[2];
  if (pipe(ends) != 0) std::abort();
  std::fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    dup2(ends[1], STDOUT_FILENO);
    for (const char* name : {"RUV_CBWR", "RUV_DEBUG_CPU_TYPE", "RUV_DISABLE_FAST_MM"}) unsetenv(name);
    for (const std::string& s : settings) putenv(const_cast<char*>(s.c_str()));
    work();
    std::fflush(stdout);
    _exit(0);
  }
  close(ends[1]);
  outcome result;
  char part[256];
  for (ssize_t n; (n = read(ends[0], part, sizeof part)) > 0;) result.output.append(part, n);
  close(ends[0]);
  int status;
  waitpid(child, &status, 0);
  result.exit_code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  return result;
}

// The same for expectations, in a process that starts the test afresh: this one may have read its settings already.
template <class Check>
void expect_with_setting(const char* name, const char* value, Check check) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto run = [&] {
    setenv(name, value, 1);
    check();
    std::exit(testing::Test::HasFailure());
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace ruv::test
