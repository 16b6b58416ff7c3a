#include "platform/files.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <string>

#include "base/crypto.hpp"
#include "base/encoding.hpp"
#include "platform/linux/descriptor.hpp"

namespace zelto::platform {
namespace {

using Step = FileError::Step;

[[noreturn]] void fail(Step step) {
  throw FileError(step, errno);
}

/// Temporary files are named after their destination: ".name-", 32 digits, ".tmp".
std::string temporary_prefix(const std::filesystem::path& destination) {
  return "." + destination.filename().string() + "-";
}
constexpr std::size_t temporary_suffix_size = 36;

/// Deletes temporary files that nobody will move any more, because their writers were stopped.
void remove_temporaries(const std::filesystem::path& destination, std::chrono::seconds age) {
  const std::string prefix = temporary_prefix(destination);
  const auto oldest_in_use = std::filesystem::file_time_type::clock::now() - age;
  std::error_code ignored;
  for (std::filesystem::directory_iterator entry(destination.parent_path(), ignored), end; entry != end;
       entry.increment(ignored)) {
    const std::string name = entry->path().filename().string();
    if (name.size() != prefix.size() + temporary_suffix_size || !name.starts_with(prefix)) continue;
    const auto written = entry->last_write_time(ignored);
    if (!ignored && written <= oldest_in_use) std::filesystem::remove(entry->path(), ignored);
  }
}

void write_all(int file, BytesView rest) {
  while (!rest.empty()) {
    const ssize_t written = ::write(file, rest.data(), rest.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) fail(Step::write);
    rest = rest.subspan(static_cast<std::size_t>(written));
  }
}

/// A file beside its future place, deleted unless it moves there.
class TemporaryFile {
public:
  TemporaryFile(const std::filesystem::path& destination, BytesView content, Flush flush, Readers readers)
      : path_(destination.parent_path() / (temporary_prefix(destination) + to_hex(random_array<16>()) + ".tmp")) {
    remove_temporaries(destination, std::chrono::hours(1));
    Descriptor file(::open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (file < 0) fail(Step::create);
    try {
      if (readers == Readers::everybody && ::fchmod(file, 0644) != 0) fail(Step::create);
      write_all(file, content);
      if (flush == Flush::yes && ::fsync(file) != 0) fail(Step::flush);
      // Errors of a delayed write may only show here.
      if (::close(file.release()) != 0) fail(Step::flush);
    } catch (...) {
      ::unlink(path_.c_str());
      throw;
    }
  }
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;
  ~TemporaryFile() { ::unlink(path_.c_str()); }

  const char* path() const { return path_.c_str(); }

private:
  std::filesystem::path path_;
};

/// A new name in a folder survives a power cut only when the folder itself was written.
void flush_folder(const std::filesystem::path& folder) {
  const Descriptor directory(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (directory >= 0) ::fsync(directory);
}

/// With these rights also when this process withholds some from what it creates.
bool make_folder(const std::filesystem::path& folder, mode_t rights) {
  return ::mkdir(folder.c_str(), rights) == 0 && ::chmod(folder.c_str(), rights) == 0;
}

void create_folder(const std::filesystem::path& folder, mode_t rights) {
  if (make_folder(folder, rights)) return;
  if (errno == ENOENT && folder.has_relative_path()) {
    create_folder(folder.parent_path(), rights);
    if (make_folder(folder, rights)) return;
  }
  const int error = errno;
  if (error == EEXIST && std::filesystem::is_directory(folder)) return;
  throw FileError(Step::create_folder, error);
}

enum class Part { start, end };

std::optional<SecretBytes> read_part(const std::filesystem::path& file, std::size_t limit, Part part) {
  const Descriptor source(::open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (source < 0) {
    if (errno == ENOENT) return std::nullopt;
    fail(Step::open);
  }
  struct stat info{};
  if (::fstat(source, &info) != 0) fail(Step::inspect);
  if (S_ISDIR(info.st_mode)) throw FileError(Step::open, EISDIR);
  if (!S_ISREG(info.st_mode)) throw FileError(Step::not_a_file, EINVAL);
  const auto whole_size = static_cast<std::size_t>(info.st_size);
  if (part == Part::end && whole_size > limit) {
    if (::lseek(source, static_cast<off_t>(whole_size - limit), SEEK_SET) < 0) fail(Step::read);
  }

  // The file may grow meanwhile, and some files of the system state no size.
  SecretBytes content(std::min(limit, whole_size + 1));
  std::size_t size = 0;
  while (size < limit) {
    if (size == content.size()) content.resize(std::min(limit, content.size() * 2));
    const ssize_t read = ::read(source, content.data() + size, content.size() - size);
    if (read < 0 && errno == EINTR) continue;
    if (read < 0) fail(Step::read);
    if (read == 0) break;
    size += static_cast<std::size_t>(read);
  }
  content.resize(size);
  return content;
}

}  // namespace

void create_private_folder(const std::filesystem::path& folder) {
  create_folder(folder, 0700);
}

void create_common_folder(const std::filesystem::path& folder) {
  create_folder(folder, 0755);
}

void replace_file(const std::filesystem::path& file, BytesView content, Flush flush, Readers readers) {
  const TemporaryFile temporary(file, content, flush, readers);
  if (::rename(temporary.path(), file.c_str()) != 0) fail(Step::persist);
  if (flush == Flush::yes) flush_folder(file.parent_path());
}

void overwrite_file(const std::filesystem::path& file, BytesView content) {
  const Descriptor old(::open(file.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
  if (old < 0) fail(Step::open);
  write_all(old, content);
  if (::ftruncate(old, static_cast<off_t>(content.size())) != 0 || ::fsync(old) != 0) fail(Step::flush);
}

bool create_file_once(const std::filesystem::path& file, BytesView content) {
  const TemporaryFile temporary(file, content, Flush::yes, Readers::owner);
  if (::link(temporary.path(), file.c_str()) != 0) {
    if (errno == EEXIST) return false;
    fail(Step::persist);
  }
  flush_folder(file.parent_path());
  return true;
}

void append_to_file(const std::filesystem::path& file, std::string_view text) {
  const Descriptor end(::open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NONBLOCK, 0600));
  if (end < 0) fail(Step::open);
  if (::write(end, text.data(), text.size()) < 0) fail(Step::write);
}

void remove_file(const std::filesystem::path& file) {
  remove_temporaries(file, std::chrono::seconds(0));
  if (::unlink(file.c_str()) == 0) {
    flush_folder(file.parent_path());
  } else if (errno != ENOENT) {
    fail(Step::remove);
  }
}

std::optional<SecretBytes> read_file(const std::filesystem::path& file, std::size_t limit) {
  return read_part(file, limit, Part::start);
}

std::optional<SecretBytes> read_file_tail(const std::filesystem::path& file, std::size_t limit) {
  return read_part(file, limit, Part::end);
}

}  // namespace zelto::platform
