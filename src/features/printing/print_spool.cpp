/*
 * Watches a folder for one file name and hands out the document under it once it has rested. The
 * first look at a file notes it as the candidate; a later look takes it if it is unchanged, large
 * enough and 400 ms old. Taking means renaming it to a random name, reading it, and deleting it.
 * The candidate is the only state between looks, so callers must not look from two threads at
 * once.
 */
#include "features/printing/print_spool.hpp"

#include <fmt/format.h>

#include <chrono>

#include "base/uuid.hpp"
#include "features/printing/print_job.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using platform::FileError;
using platform::SourceFile;

constexpr const char* job_name = "job.pdf";
constexpr std::uint64_t smallest_job = 64;
constexpr Duration time_unchanged = 400ms;

/// The whole document; nothing when it can't be read, or is still being written to.
std::optional<SecretBytes> read_whole(const fs::path& path, std::uint64_t size) try {
  const SourceFile file(path);
  if (!file.is_own() || file.size() != size) return std::nullopt;
  // The buffer has one byte to spare so that growth shows: for a size of 100 it asks for 101, and
  // a read that fills it is refused.
  SecretBytes bytes(size + 1);
  if (file.read(0, bytes) != size) return std::nullopt;
  bytes.pop_back();
  return bytes;
} catch (const FileError&) {
  return std::nullopt;
}

/// When another document has come meanwhile, this one has no place any more.
void put_back(const fs::path& taken, const fs::path& job) {
  std::error_code ignored;
  // Making a hard link fails if the name is in use, where a rename would replace the newer
  // document.
  fs::create_hard_link(taken, job, ignored);
  fs::remove(taken, ignored);
}

}  // namespace

void PrintSpoolWatch::clear_print_spool() {
  candidate_.reset();
  const fs::path job = folder_ / job_name;
  try {
    std::error_code ignored;
    if (SourceFile(job).is_own()) fs::remove(job, ignored);
  } catch (const FileError&) {
    // There is none.
  }
}

std::optional<SecretBytes> PrintSpoolWatch::take_spooled_print_job(Instant now) try {
  const fs::path job = folder_ / job_name;
  // A new or changed file starts its wait from the beginning.
  if (!candidate_ || !candidate_->file.is_unchanged()) {
    candidate_.reset();
    SourceFile file(job);
    if (file.is_own()) candidate_.emplace(std::move(file), now);
    return std::nullopt;
  }
  const std::uint64_t size = candidate_->file.size();
  if (size < smallest_job || now - candidate_->first_seen < time_unchanged) return std::nullopt;

  const fs::path taken = folder_ / fmt::format("job-{}.pdf", Uuid::random().text());
  std::error_code error;
  // The rename frees the name for the printer's next document before the slow reading begins. A
  // writer may still hold the file open, which is why read_whole compares the size again.
  fs::rename(job, taken, error);
  if (error) return std::nullopt;
  candidate_.reset();
  if (size > largest_print_job) {
    fs::remove(taken, error);
    return std::nullopt;
  }
  std::optional<SecretBytes> document = read_whole(taken, size);
  if (!document) {
    put_back(taken, job);
    return std::nullopt;
  }
  fs::remove(taken, error);
  return is_pdf(*document) ? std::move(document) : std::nullopt;
} catch (const FileError&) {
  candidate_.reset();
  return std::nullopt;
}

}  // namespace zelto::features
