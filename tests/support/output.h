// What the library prints.
#pragma once

#include <gtest/gtest.h>

#include <iostream>
#include <string>

namespace ruv::test {

// What is printed during a call. The reports of failed expectations are among it, and are passed on.
template <class Call>
std::string printed(Call call) {
  testing::internal::CaptureStdout();
  call();
  const std::string text = testing::internal::GetCapturedStdout();
  if (testing::Test::HasFailure()) std::cout << text;
  return text;
}

}  // namespace ruv::test
