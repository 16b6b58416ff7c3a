#pragma once

#include <filesystem>
#include <memory>

namespace zelto::platform {

/// Keeps out everybody else who locks the same file or folder, in this process
/// and in others. It ends with its last copy or with the process, however that
/// happens. What cannot be locked keeps nobody out.
using FileLock = std::shared_ptr<const void>;

/// Waits until the lock is free. Blocks.
FileLock lock_file(const std::filesystem::path& existing);

/// The same without waiting, and the file is made if need be. Nothing when
/// somebody else holds the lock.
FileLock try_lock_file(const std::filesystem::path& file);

}  // namespace zelto::platform
