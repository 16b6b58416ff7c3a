#include <cstdio>
#include <exception>

#include "backend/service_config.hpp"

/// Run by the build, which fails when its deployment can't be used.
int main() {
  try {
    zelto::backend::built_in_service_config();
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "The deployment can't be used: %s\n", error.what());
    return 1;
  }
}
