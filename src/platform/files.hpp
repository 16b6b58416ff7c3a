#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>
#include <system_error>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto::platform {

/// Says which step of work on a file failed, and with which error of the system.
class FileError : public std::system_error {
public:
  enum class Step { create_folder, create, write, flush, persist, open, inspect, not_a_file, read, remove };

  FileError(Step step, int error) : std::system_error(error, std::system_category()), step(step) {}

  const Step step;
};

// All of these block and throw `FileError`.

/// Creates the folder and its parents; what it creates only its owner can enter.
void create_private_folder(const std::filesystem::path& folder);

/// The same for a folder that everybody can look into, and only its owner can change.
void create_common_folder(const std::filesystem::path& folder);

/// Whether a new content must also survive a power cut, which takes time.
enum class Flush { yes, no };

/// Who can read a file. Only its owner can change it.
enum class Readers { owner, everybody };

/// Replaces the file in one step: whatever stops the work, the file holds its old or its new content.
void replace_file(const std::filesystem::path& file, BytesView content, Flush flush = Flush::yes,
                  Readers readers = Readers::owner);

/// Writes over a file, which needs no more room on the disk. Only for one whose old content is of no worth: whatever
/// stops the work may leave a part of each.
void overwrite_file(const std::filesystem::path& file, BytesView content);

/// Gives the file its first content, for its owner. False when it exists already, whoever was faster; it is never
/// replaced.
bool create_file_once(const std::filesystem::path& file, BytesView content);

/// Adds to the end of a file that only its owner can read, and makes it if need be. Others may do so at the same time.
void append_to_file(const std::filesystem::path& file, std::string_view text);

/// Deletes the file, if there is one, and what writers that were stopped left beside it.
void remove_file(const std::filesystem::path& file);

/// Reads the first `limit` bytes of a regular file; nothing when it does not exist. Never waits at a pipe or a device.
std::optional<SecretBytes> read_file(const std::filesystem::path& file, std::size_t limit);

/// Reads its last `limit` bytes.
std::optional<SecretBytes> read_file_tail(const std::filesystem::path& file, std::size_t limit);

}  // namespace zelto::platform
