#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "backend/backend_client.hpp"
#include "backend/enrollment_records.hpp"
#include "backend/paging.hpp"
#include "backend/staff_records.hpp"

// What the operator's staff does for the companies that it serves.
namespace zelto::backend {

/// Saves a note in a support ticket.
async::Awaitable<BackendResult<Saved>> rpc_remote_ticket_note(const BackendClient& client, std::string_view token,
                                                              std::string_view ticket, std::string_view note,
                                                              std::optional<std::uint32_t> remote_id);

async::Awaitable<BackendResult<std::vector<RolloutToken>>> rpc_remote_rollout_tokens(const BackendClient& client,
                                                                                     std::string_view token,
                                                                                     Uuid target_client);

/// Gives the token itself.
async::Awaitable<BackendResult<SecretText>> rpc_remote_create_rollout_token(const BackendClient& client,
                                                                            std::string_view token, Uuid target_client,
                                                                            std::string_view label, std::uint16_t days,
                                                                            std::uint16_t computers);

/// Whether there was one to revoke.
async::Awaitable<BackendResult<bool>> rpc_remote_revoke_rollout_token(const BackendClient& client,
                                                                      std::string_view token, Uuid token_id);

/// The companies into which computers can be enrolled, but for implausible ones.
async::Awaitable<BackendResult<std::vector<EnrollmentCompany>>> rpc_remote_enrollment_companies(
    const BackendClient& client, std::string_view token);

/// Some of a company's devices.
using InventoryPage = Page<InventoryDevice, Uuid>;
constexpr auto json_record(json::Tag<InventoryPage>) {
  return json::record(json::field("devices", &InventoryPage::rows), json::field("next", &InventoryPage::next));
}

async::Awaitable<BackendResult<InventoryPage>> list_company_devices(const BackendClient& client, std::string_view token,
                                                                    std::string_view search_text,
                                                                    std::optional<Uuid> cursor);

// These two have sentences of their own, and throw them.

/// Keeps a computer that was reached by its connection ID under these names.
async::Awaitable<json::Value> rpc_remote_save_connected_device(const BackendClient& client, std::string_view token,
                                                               std::uint32_t connection_id, std::string_view device,
                                                               std::string_view company, std::string_view user,
                                                               std::optional<Uuid> target_client);

/// Reads the settings of a device, or changes those that are given. `expected_update` tells which state the person saw.
async::Awaitable<StaffDeviceSettings> rpc_remote_staff_device_settings(const BackendClient& client,
                                                                       std::string_view token, Uuid target,
                                                                       std::optional<std::string_view> expected_update,
                                                                       std::optional<std::string_view> device_name,
                                                                       std::optional<Uuid> target_client);

}  // namespace zelto::backend
