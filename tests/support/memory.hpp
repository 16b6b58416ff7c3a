#pragma once

#include <cstdio>
#include <fstream>
#include <string>
#include <string_view>

#include "base/secret.hpp"

namespace zelto::test {

/// Tells a secret without holding it: each character combined with the fourth after it. That is the same in a masked
/// frame, since the mask repeats every four bytes.
inline std::string trace_of(std::string_view secret) {
  std::string trace;
  for (std::size_t i = 0; i + 4 < secret.size(); ++i) trace.push_back(static_cast<char>(secret[i] ^ secret[i + 4]));
  return trace;
}

/// How often the secret stands anywhere in the memory of this process.
inline int count_in_memory(std::string_view trace) {
  std::ifstream maps("/proc/self/maps");
  std::ifstream memory("/proc/self/mem", std::ios::binary);
  int count = 0;
  for (std::string line; std::getline(maps, line);) {
    std::uint64_t begin = 0;
    std::uint64_t end = 0;
    char access[5] = {};
    if (std::sscanf(line.c_str(), "%lx-%lx %4s", &begin, &end, access) != 3 || access[1] != 'w') continue;
    std::string content(end - begin, 0);
    memory.clear();
    memory.seekg(static_cast<std::streamoff>(begin));
    memory.read(content.data(), static_cast<std::streamsize>(content.size()));
    for (std::size_t at = 0; at + trace.size() + 4 <= content.size(); ++at) {
      std::size_t i = 0;
      while (i < trace.size() && (content[at + i] ^ content[at + i + 4]) == trace[i]) ++i;
      if (i == trace.size()) ++count;
    }
    wipe_container(content);
  }
  return count;
}

}  // namespace zelto::test
