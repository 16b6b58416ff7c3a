#include "platform/file_handles.hpp"

#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <optional>
#include <tuple>

#include "base/text.hpp"
#include "platform/linux/descriptor.hpp"

namespace zelto::platform {
namespace {

using Step = FileError::Step;

[[noreturn]] void fail(Step step) {
  throw FileError(step, errno);
}

struct stat info_of(int file) {
  struct stat info{};
  if (::fstat(file, &info) != 0) fail(Step::inspect);
  return info;
}

/// Throws with `not_a_file` for a link and for other things that cannot be opened in this way.
Descriptor open_in_place(const char* path, int flags) {
  Descriptor file(::open(path, flags | O_NOFOLLOW | O_CLOEXEC));
  if (file < 0) fail(errno == ELOOP || errno == ENOTDIR || errno == ENXIO ? Step::not_a_file : Step::open);
  return file;
}

Descriptor open_folder(const std::filesystem::path& folder) {
  // With the slash a link would be followed.
  std::string path = folder.string();
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  return open_in_place(path.empty() ? "." : path.c_str(), O_RDONLY | O_DIRECTORY);
}

/// Whether the name in the folder leads to this very file. Throws when that cannot be found out.
bool leads_to(int folder, const std::string& name, const struct stat& file) {
  struct stat found{};
  if (::fstatat(folder, name.c_str(), &found, AT_SYMLINK_NOFOLLOW) != 0) {
    if (errno == ENOENT) return false;
    fail(Step::inspect);
  }
  return found.st_dev == file.st_dev && found.st_ino == file.st_ino;
}

std::size_t read_at(int file, std::uint64_t position, std::span<std::uint8_t> bytes) {
  std::size_t done = 0;
  while (done < bytes.size()) {
    const ssize_t read = ::pread(file, bytes.data() + done, bytes.size() - done, static_cast<off_t>(position + done));
    if (read < 0 && errno == EINTR) continue;
    if (read < 0) fail(Step::read);
    if (read == 0) break;
    done += static_cast<std::size_t>(read);
  }
  return done;
}

/// What others may do with new files of this process. `umask` would change it for all threads to find out.
mode_t usual_mode() {
  mode_t mask = 077;
  if (std::FILE* const status = std::fopen("/proc/self/status", "re")) {
    char line[256];
    while (std::fgets(line, sizeof(line), status) != nullptr) {
      if (std::sscanf(line, "Umask: %o", &mask) == 1) break;
    }
    std::fclose(status);
  }
  return 0666 & ~mask;
}

/// Nobody can delete a file there any more, or needs to. In some folders one may only add.
bool means_lost_disk(int error) {
  return error == EACCES || error == EPERM || error == EIO || error == ENODEV || error == ENXIO || error == ESTALE ||
         error == ENOTCONN || error == EROFS;
}

/// Deletes what writers left that no longer live: they hold their files locked.
void remove_abandoned(int folder, const TemporaryName& name) {
  const int own_view = ::openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  DIR* const entries = own_view < 0 ? nullptr : ::fdopendir(own_view);
  if (entries == nullptr) {
    if (own_view >= 0) ::close(own_view);
    return;
  }
  const std::size_t size = name.prefix.size() + name.random.size() + name.suffix.size();
  while (const dirent* const entry = ::readdir(entries)) {
    const std::string_view found = entry->d_name;
    if (found.size() != size || !found.starts_with(name.prefix) || !found.ends_with(name.suffix)) continue;
    const Descriptor file(::openat(folder, entry->d_name, O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    struct stat info{};
    if (file < 0 || ::fstat(file, &info) != 0 || !S_ISREG(info.st_mode) || info.st_uid != ::geteuid()) continue;
    // Another computer may write it: not every shared folder tells of its locks. No transfer lasts longer.
    constexpr std::time_t longest_work = 8 * 3600;
    if (std::time(nullptr) - info.st_mtime < longest_work || ::flock(file, LOCK_EX | LOCK_NB) != 0) continue;
    ::unlinkat(folder, entry->d_name, 0);
  }
  ::closedir(entries);
}

/// Gives a file its name on a disk that can neither link it nor leave an older one alone while renaming: an empty file
/// that nobody else made keeps the place for it. False when there is something of that name.
bool rename_to_free_place(int folder, const std::string& from, const std::string& to) {
  const Descriptor place(::openat(folder, to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
  if (place < 0 && errno == EEXIST) return false;
  if (place < 0) fail(Step::persist);
  if (::renameat(folder, from.c_str(), folder, to.c_str()) == 0) return true;
  const int error = errno;
  ::unlinkat(folder, to.c_str(), 0);
  throw FileError(Step::persist, error);
}

}  // namespace

struct SourceFile::State {
  explicit State(const std::filesystem::path& path)
      : file(open_in_place(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY)),
        folder(::open(path.parent_path().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
        name(path.filename().string()),
        opened(info_of(file)) {
    if (!S_ISREG(opened.st_mode)) throw FileError(Step::not_a_file, EINVAL);
    if (folder < 0) fail(Step::open);
  }

  Descriptor file, folder;
  std::string name;
  struct stat opened;
};

SourceFile::SourceFile(const std::filesystem::path& file) : state_(std::make_unique<State>(file)) {}
SourceFile::SourceFile(SourceFile&&) noexcept = default;
SourceFile& SourceFile::operator=(SourceFile&&) noexcept = default;
SourceFile::~SourceFile() = default;

std::uint64_t SourceFile::size() const {
  return static_cast<std::uint64_t>(state_->opened.st_size);
}

bool SourceFile::is_unchanged() const {
  const auto content = [](const struct stat& info) {
    return std::tuple(info.st_size, info.st_mtim.tv_sec, info.st_mtim.tv_nsec, info.st_mode);
  };
  return content(info_of(state_->file)) == content(state_->opened) &&
         leads_to(state_->folder, state_->name, state_->opened);
}

bool SourceFile::is_own() const {
  return ::geteuid() == 0 || state_->opened.st_uid == ::geteuid();
}

std::size_t SourceFile::read(std::uint64_t position, std::span<std::uint8_t> bytes) const {
  return read_at(state_->file, position, bytes);
}

struct UnpublishedFile::State {
  State(const std::filesystem::path& path, const TemporaryName& temporary) : folder(open_folder(path)) {
    if (!temporary.keeps_abandoned) {
      remove_abandoned(folder, temporary);
      // Most disks keep a file without a name, and nothing of it when its program is killed.
      file = Descriptor(::openat(folder, ".", O_RDWR | O_TMPFILE | O_CLOEXEC, 0600));
      if (file >= 0) return;
    }
    name = fmt::format("{}{}{}", temporary.prefix, temporary.random, temporary.suffix);
    file = Descriptor(::openat(folder, name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0600));
    if (file < 0) fail(Step::create);
    ::flock(file, LOCK_EX | LOCK_NB);
  }

  Descriptor folder, file;
  std::string name;                 // none where that is possible
  std::uint64_t written_until = 0;  // the disk has been asked to write the bytes before
};

UnpublishedFile::UnpublishedFile(const std::filesystem::path& folder, const TemporaryName& name)
    : state_(std::make_unique<State>(folder, name)) {}
UnpublishedFile::UnpublishedFile(UnpublishedFile&&) noexcept = default;
UnpublishedFile& UnpublishedFile::operator=(UnpublishedFile&&) noexcept = default;
UnpublishedFile::~UnpublishedFile() = default;

void UnpublishedFile::write(std::uint64_t position, BytesView bytes) {
  constexpr std::uint64_t portion = 8 << 20;
  for (std::size_t done = 0; done < bytes.size();) {
    const ssize_t written =
        ::pwrite(state_->file, bytes.data() + done, bytes.size() - done, static_cast<off_t>(position + done));
    if (written < 0 && errno == EINTR) continue;
    if (written == 0) errno = EIO;
    if (written <= 0) fail(Step::write);
    done += static_cast<std::size_t>(written);
  }
  std::uint64_t& begin = state_->written_until;
  const std::uint64_t end = position + bytes.size();
  if (end < begin + portion) return;
  ::sync_file_range(state_->file, static_cast<off_t>(begin), static_cast<off_t>(end - begin), SYNC_FILE_RANGE_WRITE);
  begin = end;
}

void UnpublishedFile::flush() {
  if (::fsync(state_->file) != 0) fail(Step::flush);
}

void UnpublishedFile::cut(std::uint64_t size) {
  if (::ftruncate(state_->file, static_cast<off_t>(size)) != 0) fail(Step::write);
  state_->written_until = std::min(state_->written_until, size);
}

std::uint64_t UnpublishedFile::size() const {
  return static_cast<std::uint64_t>(info_of(state_->file).st_size);
}

std::size_t UnpublishedFile::read(std::uint64_t position, std::span<std::uint8_t> bytes) const {
  return read_at(state_->file, position, bytes);
}

bool UnpublishedFile::is_intact() const {
  const struct stat info = info_of(state_->file);
  if (state_->name.empty()) return info.st_nlink == 0;
  return info.st_nlink == 1 && leads_to(state_->folder, state_->name, info);
}

bool UnpublishedFile::publish(const std::string& name) {
  auto& [folder, file, temporary_name, written_until] = *state_;
  static_cast<void>(::fchmod(file, usual_mode()));  // some disks know no modes
  const std::string self = fmt::format("/proc/self/fd/{}", static_cast<int>(file));
  if (::linkat(AT_FDCWD, self.c_str(), folder, name.c_str(), AT_SYMLINK_FOLLOW) != 0) {
    if (errno == EEXIST) return false;
    if (temporary_name.empty()) fail(Step::persist);
    // Not every disk gives a file two names.
    if (!is_intact()) throw FileError(Step::persist, ENOENT);
    if (::renameat2(folder, temporary_name.c_str(), folder, name.c_str(), RENAME_NOREPLACE) != 0) {
      if (errno == EEXIST) return false;
      if (errno != EINVAL && errno != ENOSYS) fail(Step::persist);
      if (!rename_to_free_place(folder, temporary_name, name)) return false;
    }
  }
  ::fsync(folder);
  return true;
}

void UnpublishedFile::discard() {
  const auto& [folder, file, name, written_until] = *state_;
  if (name.empty()) return;
  try {
    if (!leads_to(folder, name, info_of(file))) return;
    if (::unlinkat(folder, name.c_str(), 0) != 0 && errno != ENOENT) fail(Step::remove);
  } catch (const FileError& error) {
    if (!means_lost_disk(error.code().value())) throw;
  }
}

}  // namespace zelto::platform
