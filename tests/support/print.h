// A short print of many results, to the last bit.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstring>
#include <map>
#include <string>

#include "core/types.h"

namespace ruv::test {

class print {
  std::uint64_t state = 0;

 public:
  // A NaN counts as one, whatever its sign, unless every bit is asked for.
  void add(const double* x, index n, bool every_bit = false) {
    for (index i = 0; i < n; ++i) {
      std::uint64_t word = 0x7ff8000000000000;
      if (every_bit || x[i] == x[i]) std::memcpy(&word, x + i, sizeof word);
      state = (state ^ word) * 0x9e3779b97f4a7c15, state ^= state >> 32;
    }
  }
  unsigned value() const { return static_cast<unsigned>(state >> 48); }
};

// Prints by name; told at the end, in the order of the names.
class named_prints {
  std::map<std::string, print> prints;

 public:
  template <class Array>
  void keep(const std::string& name, const Array& x) {
    using element = std::remove_cvref_t<decltype(x[0])>;
    prints[name].add(reinterpret_cast<const double*>(x.data()), x.size() * sizeof(element) / sizeof(double));
  }
  ~named_prints() {
    for (const auto& [name, of] : prints) std::printf("%s %04x\n", name.c_str(), of.value());
  }
};

}  // namespace ruv::test
