#include "peer/session/perf_log.hpp"

#include <fmt/format.h>

#include <filesystem>
#include <fstream>
#include <mutex>

#include "async/blocking.hpp"
#include "base/clock.hpp"
#include "platform/folders.hpp"

namespace zelto::peer {
namespace {

constexpr std::uintmax_t largest_file = 65'536;

void write(const std::string& line) {
  const auto folder = platform::settings_folder();
  if (!folder) return;
  static std::mutex one_writer;
  const std::lock_guard lock(one_writer);
  std::error_code ignored;
  std::filesystem::create_directories(*folder, ignored);
  const std::filesystem::path path = *folder / "perf.log";
  const std::uintmax_t size = std::filesystem::file_size(path, ignored);
  const bool is_full = !ignored && size > largest_file;
  std::ofstream(path, is_full ? std::ios::trunc : std::ios::app) << fmt::format("{} {}\n", unix_seconds(), line);
}

}  // namespace

void append_perf_log(std::string line) {
  async::run_blocking([line = std::move(line)] { write(line); });
}

}  // namespace zelto::peer
