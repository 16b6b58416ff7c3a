#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.hpp"

namespace zelto::session {

/// How far a file has come.
enum class TransferPhase {
  waiting,  // for the other side to take it
  offered,  // waits for the person here
  transferring,
  verifying,  // everything is there
  paused,     // until there is a connection again
  failed,
  complete,
};
constexpr auto json_words(json::Tag<TransferPhase>) {
  return json::words<TransferPhase>({{"waiting", TransferPhase::waiting},
                                     {"offered", TransferPhase::offered},
                                     {"transferring", TransferPhase::transferring},
                                     {"verifying", TransferPhase::verifying},
                                     {"paused", TransferPhase::paused},
                                     {"failed", TransferPhase::failed},
                                     {"complete", TransferPhase::complete}});
}
constexpr bool is_active(TransferPhase phase) {
  return phase != TransferPhase::failed && phase != TransferPhase::complete;
}

/// One file on its way, as the application sees it.
struct FileTransferEntry {
  Uuid id;
  std::string name;
  std::uint64_t size = 0;
  std::uint64_t offset = 0;  // how much has arrived
  TransferPhase phase = TransferPhase::waiting;
  std::string message;
};
constexpr auto json_record(json::Tag<FileTransferEntry>) {
  using T = FileTransferEntry;
  return json::record(json::field("id", &T::id), json::field("name", &T::name), json::field("size", &T::size),
                      json::field("offset", &T::offset), json::field("phase", &T::phase),
                      json::field("message", &T::message));
}

/// The files that a session carries, at most one in each direction.
struct FileTransferStatus {
  bool connected = false;
  std::optional<FileTransferEntry> incoming;
  std::optional<FileTransferEntry> outgoing;
  std::string message;
};
constexpr auto json_record(json::Tag<FileTransferStatus>) {
  using T = FileTransferStatus;
  return json::record(json::field("connected", &T::connected), json::field("incoming", &T::incoming),
                      json::field("outgoing", &T::outgoing), json::field("message", &T::message));
}

}  // namespace zelto::session
