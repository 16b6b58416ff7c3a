/*
 * Keeps an incoming file under a temporary name beside its destination until its content is
 * proven. `state_` tracks offset and digest of the accepted chunks, and `file_` holds the bytes on
 * disk; the two are compared before a resume and around the final check. `commit` flushes, reads
 * everything back and only then publishes the chosen name. Failures of the disk are turned into
 * sentences by `on_disk`, except in `discard`, which reports them as false so that the caller can
 * try again.
 */
#include "features/files/incoming_file.hpp"

#include <filesystem>

#include "base/text.hpp"
#include "features/files/storage_failure.hpp"

namespace zelto::features {
namespace {

namespace fs = std::filesystem;

constexpr const char* cancelled = "The file operation was cancelled";
constexpr const char* needs_new_name = "Choose a new destination filename; existing files are preserved";
constexpr const char* partial_file_lost = "The private partial file changed or is no longer available";

/// Does a step of work on files, and lets the person read what went wrong.
template <class Work>
auto on_disk(Work work) {
  try {
    return work();
  } catch (const platform::FileError& error) {
    if (error.step == platform::FileError::Step::not_a_file) throw EngineError(needs_new_name);
    throw storage_failure(error);
  }
}

std::string new_name(const fs::path& destination) {
  std::string name = destination.filename().string();
  require(is_valid_utf8(name) && wire::file_name_is_transferable(name), needs_new_name);
  require(name.find_first_of("<>\"*?|") == std::string::npos, needs_new_name);
  std::error_code failure;
  // Looks at a link itself and not at its target, so even a link that leads nowhere counts as an
  // existing name. `none` means that the question failed, which is no proof that the name is free.
  const fs::file_type type = fs::symlink_status(destination, failure).type();
  if (type == fs::file_type::none) throw storage_failure({platform::FileError::Step::inspect, failure.value()});
  require(type == fs::file_type::not_found, needs_new_name);
  return name;
}

platform::UnpublishedFile create_beside(const fs::path& destination) {
  return on_disk([&] {
    std::error_code failure;
    const fs::path folder = fs::canonical(destination.parent_path(), failure);  // many have theirs on another disk
    // The random part keeps partial files in one folder apart. If the folder can't be resolved,
    // its path is used as given.
    return platform::UnpublishedFile(failure ? destination.parent_path() : folder,
                                     {".zelto-incoming-", Uuid::random().text(), ".part"});
  });
}

}  // namespace

IncomingFile::IncomingFile(const std::string& destination, std::uint64_t size, Instant now)
    : name_(new_name(destination)), file_(create_beside(destination)), state_(size, now) {}

IncomingFile::~IncomingFile() {
  // A failure is lost here, so an owner who wants to retry must call `discard` before letting go
  // of the object.
  if (!is_discarded_) static_cast<void>(discard());
}

void IncomingFile::write_chunk(std::uint64_t position, BytesView chunk, Instant now) {
  // The state moves on before the write. If the write fails the two no longer agree, and the file
  // has to be given up.
  require(state_.accept_chunk(position, chunk, now), invalid_file_transfer);
  on_disk([&] { file_.write(position, chunk); });
}

void IncomingFile::refresh(Instant now) {
  check_intact();
  require(state_.touch(now), invalid_file_transfer);
}

void IncomingFile::check_intact() const {
  require(on_disk([&] { return file_.is_intact() && file_.size() == state_.accepted(); }), partial_file_lost);
}

void IncomingFile::commit(const Digest& expected, Instant now, const std::function<bool()>& may_go_on) {
  require(may_go_on(), cancelled);
  check_intact();
  require(state_.is_complete(expected, now), invalid_file_transfer);
  on_disk([&] { file_.flush(); });
  check_content(expected, may_go_on);
  // Checked once more, because reading a large file back takes time in which it could change.
  check_intact();
  // The last point at which a cancellation counts; after it the file gets its name.
  require(may_go_on(), cancelled);
  // The name was free when the file was created, but may have been taken during the transfer.
  require(on_disk([&] { return file_.publish(name_); }), needs_new_name);
}

// Hashes what is really on disk, not what was received. With full reads, 600 KiB take three rounds
// of 256, 256 and 88 KiB, and a cancellation is noticed before each. An empty file skips the loop
// and is compared by the digest of no bytes.
void IncomingFile::check_content(const Digest& expected, const std::function<bool()>& may_go_on) const {
  SecretBytes portion(256 * 1024);
  Sha256 content;
  for (std::uint64_t position = 0; position < state_.accepted();) {
    require(may_go_on(), cancelled);
    const std::size_t read = on_disk([&] { return file_.read(position, portion); });
    // Nothing read before the accepted size is reached means that the file became shorter; without
    // this check the loop would not end.
    require(read > 0, partial_file_lost);
    content.add(BytesView(portion).first(read));
    position += read;
  }
  require(content.digest() == expected, invalid_file_transfer);
}

bool IncomingFile::discard() {
  try {
    file_.discard();
    return is_discarded_ = true;
  } catch (const platform::FileError&) {
    return false;
  }
}

}  // namespace zelto::features
