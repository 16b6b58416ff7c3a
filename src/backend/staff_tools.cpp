#include "backend/staff_tools.hpp"

#include <fmt/format.h>

#include "backend/input_checks.hpp"
#include "backend/paging.hpp"
#include "backend/rollout_token.hpp"
#include "backend/staff_identity.hpp"
#include "base/text.hpp"
#include "net/form.hpp"

namespace zelto::backend {
namespace {

SecretText inventory_path(std::string_view search_text, std::optional<Uuid> cursor) {
  const std::string beyond = "gt." + cursor.value_or(Uuid()).text();
  const SecretText pattern = pattern_holding(search_text);
  net::FormFields fields = {{"select", "id,name,os"}, {"order", "id.asc"}, {"limit", page_limit}};
  if (cursor) fields.emplace_back("id", beyond);
  if (!search_text.empty()) fields.emplace_back("name", pattern);
  SecretText path("/rest/v1/devices?");
  path += net::form_encode(fields);
  return path;
}

std::string_view checked_part(std::string_view name, std::size_t most_characters, std::string_view sentence) {
  name = trim(name);
  require(!name.empty() && character_count(name) <= most_characters && !has_control_characters(name), sentence);
  return name;
}

}  // namespace

async::Awaitable<BackendResult<Saved>> rpc_remote_ticket_note(const BackendClient& client, std::string_view token,
                                                              std::string_view ticket, std::string_view note,
                                                              std::optional<std::uint32_t> remote_id) {
  if (trim(ticket).size() < 3 || ticket.size() > 40 || trim(note).empty() || character_count(note) > 8'000) {
    co_return refused;
  }
  auto saved = co_await post_as_staff(client, token, "remote_ticket_note",
                                      json::object({{"note", note}, {"remote_id", remote_id}, {"ticket", ticket}}),
                                      decode_saved_ticket_note);
  if (saved && (saved->ticket_number.size() > 60 || saved->title.size() > 800)) co_return refused;
  co_return saved;
}

async::Awaitable<BackendResult<std::vector<RolloutToken>>> rpc_remote_rollout_tokens(const BackendClient& client,
                                                                                     std::string_view token,
                                                                                     Uuid target_client) {
  if (target_client.is_nil()) co_return refused;
  co_return co_await post_as_staff(client, token, "remote_rollout_tokens",
                                   json::object({{"target_client", target_client}}), decode_rollout_token_rows);
}

async::Awaitable<BackendResult<SecretText>> rpc_remote_create_rollout_token(const BackendClient& client,
                                                                            std::string_view token, Uuid target_client,
                                                                            std::string_view label, std::uint16_t days,
                                                                            std::uint16_t computers) {
  label = trim(label);
  if (target_client.is_nil() || !checked_display_name(label) || !is_rollout_size(days, computers)) co_return refused;
  co_return co_await post_as_staff(
      client, token, "remote_create_rollout_token",
      json::object(
          {{"computers", computers}, {"target_client", target_client}, {"token_label", label}, {"valid_days", days}}),
      Decoder<SecretText>(decode_rollout_token));
}

async::Awaitable<BackendResult<bool>> rpc_remote_revoke_rollout_token(const BackendClient& client,
                                                                      std::string_view token, Uuid token_id) {
  if (token_id.is_nil()) co_return refused;
  co_return co_await post_as_staff(client, token, "remote_revoke_rollout_token", json::object({{"token_id", token_id}}),
                                   decode_json_bool);
}

async::Awaitable<BackendResult<std::vector<EnrollmentCompany>>> rpc_remote_enrollment_companies(
    const BackendClient& client, std::string_view token) {
  const auto staff = co_await require_staff(client, token);
  if (!staff) co_return tl::unexpected(staff.error());
  auto companies = co_await get_backend_json(client, procedure_path("remote_enrollment_companies"), token,
                                             decode_enrollment_company_rows, largest_list);
  const auto is_unsound = [](const EnrollmentCompany& company) {
    return company.client_id.is_nil() || !is_received_name(company.client_name);
  };
  if (companies) std::erase_if(*companies, is_unsound);
  co_return companies;
}

async::Awaitable<BackendResult<InventoryPage>> list_company_devices(const BackendClient& client, std::string_view token,
                                                                    std::string_view search_text,
                                                                    std::optional<Uuid> cursor) {
  if (!is_search(search_text) || cursor == Uuid()) co_return refused;
  const auto staff = co_await require_staff(client, token);
  if (!staff) co_return tl::unexpected(staff.error());
  const SecretText path = inventory_path(search_text, cursor);
  const auto is_sound = [](const InventoryDevice& device) {
    return is_received_name(device.name) && is_received_name(device.os, 80);
  };
  co_return page_of(co_await get_backend_json(client, path, token, decode_inventory_device_rows), &InventoryDevice::id,
                    cursor.value_or(Uuid()), is_sound);
}

async::Awaitable<json::Value> rpc_remote_save_connected_device(const BackendClient& client, std::string_view token,
                                                               std::uint32_t connection_id, std::string_view device,
                                                               std::string_view company, std::string_view user,
                                                               std::optional<Uuid> target_client) {
  require(is_connection_id(connection_id), "Enter a valid 9-digit connection ID");
  device = checked_part(device, 60, "Enter a device name of 1 to 60 characters");
  company = checked_part(company, 60, "Enter a company name of 1 to 60 characters");
  user = checked_part(user, 80, "Enter a user name of 1 to 80 characters");
  co_return require(co_await post_backend_json(client, "remote_save_connected_device", token,
                                               json::object({{"company_name", company},
                                                             {"device_name", device},
                                                             {"target_client", target_client},
                                                             {"target_connection_id", connection_id},
                                                             {"user_name", user}}),
                                               decode_json_value),
                    "The device could not be saved. Please try again.");
}

async::Awaitable<StaffDeviceSettings> rpc_remote_staff_device_settings(const BackendClient& client,
                                                                       std::string_view token, Uuid target,
                                                                       std::optional<std::string_view> expected_update,
                                                                       std::optional<std::string_view> device_name,
                                                                       std::optional<Uuid> target_client) {
  const std::string path = procedure_path("remote_staff_device_settings");
  auto answer = co_await send_to_backend(client, {.path = path,
                                                  .bearer = token,
                                                  .body = json::object({{"device_name", device_name},
                                                                        {"expected_update", expected_update},
                                                                        {"target", target},
                                                                        {"target_client", target_client}}),
                                                  .largest_answer = largest_list});
  const int status = answer ? answer->status() : 0;
  require(status != 400, "Check the device name and reopen its settings before trying again.");
  require(status != 409, "The device was changed. Open its settings again.");
  co_return require(co_await read_backend_json(std::move(answer), decode_staff_device_settings),
                    "The company device settings are unavailable");
}

}  // namespace zelto::backend
