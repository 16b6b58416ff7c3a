#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "backend/backend_client.hpp"

// The computers that a person can reach, and new ones.
namespace zelto::backend {

struct DirectoryEntry {
  std::string name;
  std::string os;
  Uuid device_id;
  std::uint32_t connection_id = 0;

  bool operator==(const DirectoryEntry&) const = default;
};
constexpr auto json_record(json::Tag<DirectoryEntry>) {
  return json::record(json::field("device", &DirectoryEntry::device_id),
                      json::field("connection_id", &DirectoryEntry::connection_id),
                      json::field("name", &DirectoryEntry::name), json::field("os", &DirectoryEntry::os));
}

/// Up to fifty devices, by ascending connection ID.
struct DirectoryPage {
  std::vector<DirectoryEntry> entries;
  std::optional<std::uint32_t> next_after;  // where the next page goes on, if there is more
};
constexpr auto json_record(json::Tag<DirectoryPage>) {
  return json::record(json::field("devices", &DirectoryPage::entries), json::field("next", &DirectoryPage::next_after));
}

/// Lists the devices whose names hold `search`: those of the personal account on one page, or the directory's.
async::Awaitable<BackendResult<DirectoryPage>> list_enrolled_devices(const BackendClient& client,
                                                                     std::string_view token, std::string_view search,
                                                                     std::optional<std::uint32_t> after, bool personal);

/// For the staff: adds a device to a company.
async::Awaitable<BackendResult<Uuid>> rpc_remote_add_device(const BackendClient& client, std::string_view token,
                                                            Uuid target_client, std::string_view device_name,
                                                            std::string_view device_os);

/// Makes a phone that asked for help by itself one of the person's own.
async::Awaitable<BackendResult<bool>> rpc_remote_quick_phone_claim(const BackendClient& client, std::string_view token,
                                                                   std::uint32_t connection);

}  // namespace zelto::backend
