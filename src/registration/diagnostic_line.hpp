#pragma once

#include <cstdio>
#include <string>

namespace zelto::registration {

/// A line for whoever watches the program from outside. Nothing depends on it.
inline void print_diagnostic_line(std::string line) {
  std::fputs((std::move(line) + "\n").c_str(), stderr);
}

}  // namespace zelto::registration
