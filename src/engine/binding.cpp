#include <string_view>
#include <vector>

#include "engine/headless.hpp"
#include "zelto_binding.h"

bool zelto_run_command_line(int argument_count, char* const* arguments, std::int32_t* exit_code) {
  try {
    const std::vector<std::string_view> texts(arguments, arguments + argument_count);
    const auto code = zelto::engine::run_command_line(texts);
    if (code && exit_code != nullptr) *exit_code = *code;
    return code.has_value();
  } catch (...) {
    return false;
  }
}
