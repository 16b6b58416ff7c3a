#include "features/files/outgoing_file.hpp"

#include <algorithm>
#include <filesystem>

#include "base/text.hpp"
#include "features/files/storage_failure.hpp"
#include "wire/file_record.hpp"

namespace zelto::features {
namespace {

constexpr const char* unsupported = "Choose a regular file with a supported name, up to 16 GiB";
constexpr const char* changed = "The selected file changed during transfer";

std::string name_of(const std::string& path) {
  std::string name = std::filesystem::path(path).filename().string();
  require(is_valid_utf8(name) && wire::file_name_is_transferable(name), unsupported);
  return name;
}

platform::SourceFile open(const std::string& path) {
  try {
    return platform::SourceFile(path);
  } catch (const platform::FileError& error) {
    if (error.step == platform::FileError::Step::not_a_file) throw EngineError(unsupported);
    throw storage_failure(error);
  }
}

}  // namespace

OutgoingFile::OutgoingFile(const std::string& path) : name_(name_of(path)), source_(open(path)) {
  require(size() <= wire::largest_transferred_file, unsupported);
  if (size() > 0) return;
  try {
    chunk_.resize(1);
    require(source_.read(0, chunk_) == 0, unsupported);  // the system's own files do not tell how much is in them
  } catch (const platform::FileError& error) {
    throw storage_failure(error);
  }
}

const SecretBytes& OutgoingFile::read_chunk(std::uint64_t position) {
  chunk_.resize(std::min<std::uint64_t>(wire::largest_file_chunk, size() - position));
  try {
    require(source_.read(position, chunk_) == chunk_.size(), changed);
  } catch (const platform::FileError& error) {
    throw storage_failure(error);
  }
  check_unchanged();
  return chunk_;
}

void OutgoingFile::check_unchanged() const {
  try {
    require(source_.is_unchanged(), changed);
  } catch (const platform::FileError& error) {
    throw storage_failure(error);
  }
}

}  // namespace zelto::features
