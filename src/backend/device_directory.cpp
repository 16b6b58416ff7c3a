#include "backend/device_directory.hpp"

#include <fmt/format.h>

#include "backend/enrollment.hpp"
#include "backend/input_checks.hpp"
#include "backend/paging.hpp"
#include "base/text.hpp"
#include "net/form.hpp"

namespace zelto::backend {
namespace {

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
                            {"limit", page_limit}};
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

}  // namespace

async::Awaitable<BackendResult<DirectoryPage>> list_enrolled_devices(const BackendClient& client,
                                                                     std::string_view token, std::string_view search,
                                                                     std::optional<std::uint32_t> after,
                                                                     bool personal) {
  if (!is_search(search) || (after && !is_connection_id(*after))) co_return refused;
  if (personal) co_return co_await list_personal(client, token, search, after.value_or(0));
  const SecretText path = directory_path(search, after);
  auto found = page_of(co_await get_backend_json(client, path, token, decode_directory_rows),
                       &DirectoryRow::connection_id, after.value_or(0), is_sound);
  if (!found) co_return tl::unexpected(found.error());
  DirectoryPage page{.next_after = found->next};
  for (DirectoryRow& row : found->rows) {
    page.entries.push_back({std::move(row.devices.name), std::move(row.devices.os), row.device_id, row.connection_id});
  }
  co_return page;
}

async::Awaitable<BackendResult<Uuid>> rpc_remote_add_device(const BackendClient& client, std::string_view token,
                                                            Uuid target_client, std::string_view device_name,
                                                            std::string_view device_os) {
  const std::string_view name = trim(device_name);
  if (!checked_display_name(name) || !is_device_os(device_os) || target_client.is_nil()) co_return refused;
  const auto device = co_await post_as_staff(
      client, token, "remote_add_device",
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
