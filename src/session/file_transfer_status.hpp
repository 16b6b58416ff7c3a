#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.hpp"

namespace zelto::session {

/// One file on its way, as the application sees it.
struct FileTransferEntry {
  Uuid id;
  std::string name;
  std::uint64_t size = 0;
  std::uint64_t offset = 0;  // how much has arrived
  std::string phase;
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
