#pragma once

#include <functional>
#include <string>

#include "features/files/transfer_state.hpp"
#include "platform/file_handles.hpp"

namespace zelto::features {

/// A file on its way from the other computer. Until it is whole and checked it stands beside its future place under a
/// name of its own, and it never takes the place of anything. All of this blocks, and fails with an `EngineError`.
class IncomingFile {
public:
  IncomingFile(const std::string& destination, std::uint64_t size, Instant now);
  IncomingFile(const IncomingFile&) = delete;
  IncomingFile& operator=(const IncomingFile&) = delete;
  ~IncomingFile();

  void write_chunk(std::uint64_t position, BytesView chunk, Instant now);

  /// What has been written.
  const TransferState& state() const { return state_; }

  /// Lets the transfer go on after a pause, if the file is still as it was left.
  void refresh(Instant now);

  /// Reads the whole file back from the disk, and gives it its name when it has this content. `now` is the time when
  /// the transfer was complete; asks again and again whether it may go on.
  void commit(const Digest& expected, Instant now, const std::function<bool()>& may_go_on);

  /// Deletes what has no name yet. False when that has to be tried again later.
  [[nodiscard]] bool discard();

private:
  void check_intact() const;
  void check_content(const Digest& expected, const std::function<bool()>& may_go_on) const;

  std::string name_;
  platform::UnpublishedFile file_;
  TransferState state_;
  bool is_discarded_ = false;
};

}  // namespace zelto::features
