#include "backend/device_directory.hpp"

#include <fmt/format.h>

#include "backend/enrollment.hpp"
#include "backend/input_checks.hpp"
#include "base/text.hpp"
#include "net/form.hpp"

namespace zelto::backend {
namespace {

constexpr std::size_t page_size = 50;

async::Awaitable<BackendResult<DirectoryPage>> list_personal(const BackendClient& client, std::string_view token,
                                                             std::string_view search, std::uint32_t after) {
  const auto devices = co_await rpc_remote_personal_devices(client, token);
  if (!devices) co_return tl::unexpected(devices.error());
  const std::string wanted = to_lower(search);
  DirectoryPage page;
  for (const auto& [enrollment, name, os] : *devices) {
    if (enrollment.connection_id > after && to_lower(name).find(wanted) != std::string::npos) {
      page.entries.push_back({name, os, enrollment.device_id, enrollment.connection_id});
    }
  }
  co_return page;
}

SecretText directory_path(std::string_view search, std::optional<std::uint32_t> after) {
  const std::string beyond = fmt::format("gt.{}", after.value_or(0));
  const SecretText pattern = pattern_holding(search);
  net::FormFields fields = {{"select", "device_id,connection_id,generation,devices!inner(id,name,os)"},
                            {"revoked_at", "is.null"},
                            {"order", "connection_id.asc"},
                            {"limit", "51"}};
  if (after) fields.emplace_back("connection_id", beyond);
  if (!search.empty()) fields.emplace_back("devices.name", pattern);
  SecretText path("/rest/v1/remote_device_enrollments?");
  path += net::form_encode(fields);
  return path;
}

bool is_sound(const DirectoryRow& row) {
  return !row.device_id.is_nil() && row.device_id == row.devices.id && row.generation != 0 &&
         is_connection_id(row.connection_id) && is_received_name(row.devices.name) &&
         is_received_name(row.devices.os, 80);
}

/// One row more than a page holds says that there is another page.
BackendResult<DirectoryPage> page_of(std::vector<DirectoryRow> rows, std::uint32_t after) {
  if (rows.size() > page_size + 1) return refused;
  DirectoryPage page;
  for (DirectoryRow& row : rows) {
    if (!is_sound(row) || row.connection_id <= after) return refused;
    after = row.connection_id;
    page.entries.push_back({std::move(row.devices.name), std::move(row.devices.os), row.device_id, row.connection_id});
  }
  if (page.entries.size() > page_size) {
    page.entries.pop_back();
    page.next_after = page.entries.back().connection_id;
  }
  return page;
}

}  // namespace

SecretText pattern_holding(std::string_view text) {
  SecretText pattern("ilike.*");
  for (const char c : text) {
    if (std::string_view("\\%_*").find(c) != std::string_view::npos) pattern.push_back('\\');
    pattern.push_back(c);
  }
  pattern.push_back('*');
  return pattern;
}

async::Awaitable<BackendResult<DirectoryPage>> list_enrolled_devices(const BackendClient& client,
                                                                     std::string_view token, std::string_view search,
                                                                     std::optional<std::uint32_t> after,
                                                                     bool personal) {
  constexpr std::size_t longest_search = 160;
  if (search.size() > longest_search || has_control_characters(search) || (after && !is_connection_id(*after))) {
    co_return refused;
  }
  if (personal) co_return co_await list_personal(client, token, search, after.value_or(0));
  const SecretText path = directory_path(search, after);
  auto rows = co_await get_backend_json(client, path, token, decode_directory_rows);
  if (!rows) co_return tl::unexpected(rows.error());
  co_return page_of(*std::move(rows), after.value_or(0));
}

async::Awaitable<BackendResult<Uuid>> rpc_remote_add_device(const BackendClient& client, std::string_view token,
                                                            Uuid target_client, std::string_view device_name,
                                                            std::string_view device_os) {
  const std::string_view name = trim(device_name);
  if (!checked_display_name(name) || !is_device_os(device_os) || target_client.is_nil()) co_return refused;
  const auto staff = co_await require_staff(client, token);
  if (!staff) co_return tl::unexpected(staff.error());
  const auto device = co_await post_backend_json(
      client, "remote_add_device", token,
      json::object({{"target_client", target_client}, {"device_name", name}, {"device_os", device_os}}),
      decode_json_uuid);
  if (device && device->is_nil()) co_return refused;
  co_return device;
}

async::Awaitable<BackendResult<bool>> rpc_remote_quick_phone_claim(const BackendClient& client, std::string_view token,
                                                                   std::uint32_t connection) {
  if (!is_connection_id(connection)) co_return refused;
  co_return co_await post_backend_json(client, "remote_quick_phone_claim", token,
                                       json::object({{"connection", connection}}), decode_json_bool);
}

}  // namespace zelto::backend
