#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/bytes.hpp"
#include "platform/files.hpp"

namespace zelto::platform {

// Files that stay open for a long time while others may do with them and their names what they like. All of this
// blocks and throws `FileError`; where the place of a regular file or a folder holds something else, the step is
// `not_a_file`. Links in that place are not followed.

/// A file that a person chose to read.
class SourceFile {
public:
  /// Never waits at a pipe or a device.
  explicit SourceFile(const std::filesystem::path& file);
  SourceFile(SourceFile&&) noexcept;
  SourceFile& operator=(SourceFile&&) noexcept;
  ~SourceFile();

  /// When it was opened.
  std::uint64_t size() const;

  /// False once it was written to, or when another file stands in its place.
  bool is_unchanged() const;

  /// Whether it belongs to this person. To root all files do.
  bool is_own() const;

  /// Gives less than asked for only at the end of the file.
  std::size_t read(std::uint64_t position, std::span<std::uint8_t> bytes) const;

private:
  struct State;
  std::unique_ptr<State> state_;
};

/// How files are called that are not whole yet. `random` tells one from another.
struct TemporaryName {
  std::string_view prefix;
  std::string random;
  std::string_view suffix;
  bool keeps_abandoned = false;  // what programs that were killed left under such names is still of use
};

/// A file that gets its name when it is whole. Until then it stands beside its future place, without a name where the
/// disk allows that and nobody wants what is left of it, else under a temporary one. Only its owner can read it.
class UnpublishedFile {
public:
  /// Creates it, and deletes what programs that were killed left in the folder under such names, unless that is of use.
  UnpublishedFile(const std::filesystem::path& folder, const TemporaryName& name);
  UnpublishedFile(UnpublishedFile&&) noexcept;
  UnpublishedFile& operator=(UnpublishedFile&&) noexcept;
  /// Leaves the file alone: see `discard`.
  ~UnpublishedFile();

  /// On their way to the disk from then on, so that `flush` finds little left to do.
  void write(std::uint64_t position, BytesView bytes);
  void flush();
  /// Leaves only the beginning.
  void cut(std::uint64_t size);

  std::uint64_t size() const;
  std::size_t read(std::uint64_t position, std::span<std::uint8_t> bytes) const;

  /// False when the temporary name is gone or leads to another file, and when this one got further names.
  bool is_intact() const;

  /// Gives the file its name as well. False when there is something of that name, which stays as it is.
  bool publish(const std::string& name);

  /// Takes the temporary name away, and with it a file that has no other one. Nothing is left to do when the name leads
  /// elsewhere, or when its disk is gone; whatever is thrown may pass.
  void discard();

private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace zelto::platform
