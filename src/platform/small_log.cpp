#include "platform/small_log.hpp"

#include <fmt/format.h>

#include <fstream>
#include <mutex>

#include "base/clock.hpp"

namespace zelto::platform {

void append_small_log(const std::filesystem::path& file, std::string_view message) {
  constexpr std::uintmax_t largest_file = 65'536;
  static std::mutex one_writer;
  const std::lock_guard lock(one_writer);
  std::error_code ignored;
  std::filesystem::create_directories(file.parent_path(), ignored);
  const std::uintmax_t size = std::filesystem::file_size(file, ignored);
  const bool is_full = !ignored && size > largest_file;
  std::ofstream(file, is_full ? std::ios::trunc : std::ios::app) << fmt::format("{} {}\n", unix_seconds(), message);
}

}  // namespace zelto::platform
