#include "platform/files.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <utility>

#include "base/crypto.hpp"
#include "base/encoding.hpp"

namespace zelto::platform {
namespace {

using Step = FileError::Step;

[[noreturn]] void fail(Step step) {
  throw FileError(step, errno);
}

class Descriptor {
public:
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;
  ~Descriptor() {
    if (number_ >= 0) ::close(number_);
  }
  operator int() const { return number_; }

  /// Errors of a delayed write may only show here.
  void close() {
    const int number = std::exchange(number_, -1);
    if (::close(number) != 0) fail(Step::flush);
  }

private:
  int number_;
};

/// A file beside its future place, deleted unless it moves there.
class TemporaryFile {
public:
  TemporaryFile(const std::filesystem::path& destination, BytesView content)
      : path_(destination.parent_path() /
              ("." + destination.filename().string() + "-" + to_hex(random_array<16>()) + ".tmp")) {
    Descriptor file(::open(path_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (file < 0) fail(Step::create);
    try {
      write_all(file, content);
      if (::fsync(file) != 0) fail(Step::flush);
      file.close();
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
  static void write_all(int file, BytesView rest) {
    while (!rest.empty()) {
      const ssize_t written = ::write(file, rest.data(), rest.size());
      if (written < 0 && errno == EINTR) continue;
      if (written <= 0) fail(Step::write);
      rest = rest.subspan(static_cast<std::size_t>(written));
    }
  }

  std::filesystem::path path_;
};

/// A new name in a folder survives a power cut only when the folder itself was written.
void flush_folder(const std::filesystem::path& folder) {
  const Descriptor directory(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (directory >= 0) ::fsync(directory);
}

}  // namespace

void create_private_folder(const std::filesystem::path& folder) {
  if (::mkdir(folder.c_str(), 0700) == 0) return;
  if (errno == ENOENT && folder.has_relative_path()) {
    create_private_folder(folder.parent_path());
    if (::mkdir(folder.c_str(), 0700) == 0) return;
  }
  const int error = errno;
  if (error == EEXIST && std::filesystem::is_directory(folder)) return;
  throw FileError(Step::create_folder, error);
}

void replace_file(const std::filesystem::path& file, BytesView content) {
  const TemporaryFile temporary(file, content);
  if (::rename(temporary.path(), file.c_str()) != 0) fail(Step::persist);
  flush_folder(file.parent_path());
}

bool create_file_once(const std::filesystem::path& file, BytesView content) {
  const TemporaryFile temporary(file, content);
  if (::link(temporary.path(), file.c_str()) != 0) {
    if (errno == EEXIST) return false;
    fail(Step::persist);
  }
  flush_folder(file.parent_path());
  return true;
}

std::optional<SecretBytes> read_file(const std::filesystem::path& file, std::size_t limit) {
  const Descriptor source(::open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (source < 0) {
    if (errno == ENOENT) return std::nullopt;
    fail(Step::open);
  }
  struct stat info{};
  if (::fstat(source, &info) != 0) fail(Step::inspect);
  if (!S_ISREG(info.st_mode)) throw FileError(Step::not_a_file, EINVAL);

  SecretBytes content(std::min(limit, static_cast<std::size_t>(info.st_size) + 1));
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

}  // namespace zelto::platform
