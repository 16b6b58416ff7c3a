/*
 * Stores received PDFs in a private folder below the user's cache, and prints or opens them from
 * there. Storing returns a path, which the other functions accept back as text and check before
 * each use, since the file may have gone in the meantime. Files older than a day are removed
 * whenever a new one is stored.
 */
#include "features/printing/received_print_job.hpp"

#include <fmt/format.h>

#include <chrono>
#include <filesystem>

#include "base/error.hpp"
#include "base/product.hpp"
#include "base/text.hpp"
#include "features/printing/print_job.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/printing.hpp"

namespace zelto::features {
namespace {

namespace fs = std::filesystem;

std::optional<fs::path> received_jobs_folder() {
  const auto cache = platform::cache_folder();
  return cache ? std::optional(*cache / "Print") : std::nullopt;
}

/// Of sessions that are long over.
void remove_old_jobs(const fs::path& folder) {
  const auto oldest = fs::file_time_type::clock::now() - std::chrono::hours(24);
  std::error_code ignored;
  // An error while listing turns the iterator into the end, so cleaning up stops quietly and
  // storing goes on.
  for (fs::directory_iterator entry(folder, ignored), end; entry != end; entry.increment(ignored)) {
    std::error_code failed;
    const auto written = entry->last_write_time(failed);
    // An entry whose time can't be read is kept.
    if (!failed && written < oldest) fs::remove(entry->path(), failed);
  }
}

std::int64_t unix_milliseconds() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

}  // namespace

bool printer_is_installed() {
  return platform::has_printer(product::printer_queue);
}

std::string store_received_print_job(BytesView document) {
  constexpr std::string_view failed = "Cannot store the print job";
  require(is_pdf(document), "The received print job is not a PDF");
  const fs::path folder = require(received_jobs_folder(), failed);
  try {
    platform::create_private_folder(folder);
    remove_old_jobs(folder);
    // The time is just a first guess at a free name: if 1000 is in use, 1001 is tried, so jobs of
    // the same millisecond don't overwrite each other.
    for (std::int64_t name = unix_milliseconds();; ++name) {
      std::string path = folder / fmt::format("Remote print {}.pdf", name);
      require(is_valid_utf8(path), failed);
      if (platform::create_file_once(path, document)) return path;
    }
  } catch (const platform::FileError&) {
    throw EngineError(std::string(failed));
  }
}

void validate_print_job_path(const std::string& path) {
  const fs::path file = path;
  std::error_code error;
  // The parent is compared as written, so a path with a detour through ".." does not match.
  // Without a cache folder the optional is empty and equals no path. symlink_status does not
  // follow links, so a link is refused even if it leads to a regular file.
  const bool is_received = file.parent_path() == received_jobs_folder() && file.extension() == ".pdf" &&
                           fs::is_regular_file(fs::symlink_status(file, error));
  require(is_received, "This print job is no longer available");
}

std::string_view print_received_job(const std::string& path) {
  validate_print_job_path(path);
  if (platform::print_document(path, product::printer_queue)) return "printed";
  // Opening is the fallback when printing fails; if that fails too, the caller gets the error.
  open_received_job(path);
  return "opened";
}

void open_received_job(const std::string& path) {
  validate_print_job_path(path);
  require(platform::open_document(path), "The print job could not be opened");
}

}  // namespace zelto::features
