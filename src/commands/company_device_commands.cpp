#include "backend/company_device_records.hpp"
#include "backend/input_checks.hpp"
#include "base/product.hpp"
#include "base/text.hpp"
#include "commands/asking_person.hpp"
#include "commands/families.hpp"
#include "commands/procedure.hpp"
#include "commands/this_device.hpp"

// The computers of a company, and the sessions on them.
namespace zelto::commands {
namespace {

using namespace backend;
using json::object;

/// Of a device or a group.
std::string short_name(Text name) {
  return checked_name(name, 60);
}

Call<std::vector<SaasDevice>> rpc_remote_saas_devices(OptionalText search, Uuid tenant, OptionalId group) {
  search = trimmed(search);
  require_input(!search || character_count(*search) <= 80, "Search text too long");
  return {object({{"in_group", group}, {"search", search}, {"tenant", tenant}}), decode_saas_device_rows, largest_list};
}

Call<SecretText> rpc_remote_saas_rename_device(Text name, Uuid tenant, Uuid device) {
  return {object({{"device", device}, {"device_name", short_name(name)}, {"tenant", tenant}}), decode_json_string};
}

/// Without a group the device leaves the one in which it was.
Call<bool> rpc_remote_saas_move_device(Uuid tenant, Uuid device, OptionalId group) {
  return {object({{"device", device}, {"tenant", tenant}, {"to_group", group}}), decode_json_bool};
}

Call<bool> rpc_remote_saas_remove_device(Uuid tenant, Uuid device) {
  return {object({{"device", device}, {"tenant", tenant}}), decode_json_bool};
}

Call<std::vector<SaasGroup>> rpc_remote_saas_groups(Uuid tenant) {
  return {object({{"tenant", tenant}}), decode_saas_group_rows, largest_list};
}

Call<Uuid> rpc_remote_saas_create_group(Text name, Uuid tenant) {
  return {object({{"group_name", short_name(name)}, {"tenant", tenant}}), decode_json_uuid};
}

Call<bool> rpc_remote_saas_rename_group(Text name, Uuid tenant, Uuid group) {
  return {object({{"group_name", short_name(name)}, {"target", group}, {"tenant", tenant}}), decode_json_bool};
}

Call<bool> rpc_remote_saas_delete_group(Uuid tenant, Uuid group) {
  return {object({{"target", group}, {"tenant", tenant}}), decode_json_bool};
}

Call<std::int32_t> rpc_remote_saas_set_group_access(const std::vector<Uuid>& technicians, Uuid tenant, Uuid group) {
  require_input(technicians.size() <= 500, "Too many technicians");
  return {object({{"target", group}, {"technicians", json::to_value(technicians)}, {"tenant", tenant}}),
          decode_json_i32};
}

Call<std::vector<SaasDevicePresence>> rpc_remote_saas_device_presence(Uuid tenant) {
  return {object({{"tenant", tenant}}), decode_saas_device_presence_rows, largest_list};
}

Call<bool> rpc_remote_saas_set_favorite(Uuid tenant, Uuid device, bool favorite) {
  return {object({{"device", device}, {"favorite", favorite}, {"tenant", tenant}}), decode_json_bool};
}

Call<std::vector<SaasFavorite>> rpc_remote_saas_favorites(Uuid tenant) {
  return {object({{"tenant", tenant}}), decode_saas_favorite_rows};
}

Call<std::vector<SaasRecentDevice>> rpc_remote_saas_recent_devices(Uuid tenant,
                                                                   std::optional<std::uint32_t> max_count) {
  const std::uint32_t count = max_count.value_or(10);
  require_input(count >= 1 && count <= 50, "Choose 1 to 50 devices");
  return {object({{"max_count", count}, {"tenant", tenant}}), decode_saas_recent_device_rows};
}

Call<std::vector<SaasSessionRow>> rpc_remote_saas_session_report(Uuid tenant, OptionalText from, OptionalText to,
                                                                 OptionalId technician, OptionalId device) {
  return {object({{"device", device},
                  {"from_at", parse_report_period(from)},
                  {"technician", technician},
                  {"tenant", tenant},
                  {"to_at", parse_report_period(to)}}),
          decode_saas_session_rows, largest_list};
}

/// The session is named by its id or by the connection ID of its computer.
Call<Uuid> rpc_remote_saas_session_note(Text note, Uuid tenant, OptionalId session,
                                        std::optional<std::uint32_t> connection) {
  const std::string text = normalize_session_note(note);
  require_input(session ? !connection : connection && is_connection_id(*connection), "Choose one session");
  return {object({{"connection", connection}, {"note", text}, {"session", session}, {"tenant", tenant}}),
          decode_json_uuid};
}

Call<std::vector<SaasEnrollment>> rpc_remote_saas_add_this_device(Text name, Uuid tenant, const PublicKey& key,
                                                                  OptionalId group) {
  const std::string device_name = short_name(name);
  require_input(is_sound_public_key(key), "Invalid device key");
  return {object({{"device_name", device_name},
                  {"device_os", product::platform},
                  {"in_group", group},
                  {"key_material", bytea_hex_literal(key)},
                  {"tenant", tenant}}),
          decode_saas_enrollment_rows};
}

bool is_sound(const SaasEnrollment& enrollment) {
  return !enrollment.device_id.is_nil() && !enrollment.tenant_org.is_nil() && enrollment.generation != 0 &&
         is_connection_id(enrollment.connection_id);
}

Awaitable<SaasEnrollment> saas_add_this_device(const EngineCore& core, const CommandArgs& args) {
  require(co_await engine_is_offline(core), "Go offline before adding this computer");
  const auto person = co_await current_account_authorization(core.account);
  co_await load_device_identity(core, false);
  const SecretText name = arg_text(args, "name");
  const Uuid tenant = arg_uuid(args, "tenant");
  const PublicKey key = account::current_device_identity(*core.device_identity).public_key();
  const auto group = arg_optional_uuid(args, "group");
  const auto made = co_await ask_company(person, "remote_saas_add_this_device",
                                         rpc_remote_saas_add_this_device(name, tenant, key, group));
  if (made.size() != 1 || !is_sound(made.front())) throw saas_unavailable_error();
  co_await require_same_account(core, person, "The signed-in account changed");
  co_return made.front();
}

constexpr Command table[] = {
    company_command<"saas_devices", rpc_remote_saas_devices, "search", "tenant", "group">,
    command<saas_add_this_device>("saas_add_this_device"),
    company_command<"saas_rename_device", rpc_remote_saas_rename_device, "name", "tenant", "device">,
    company_command<"saas_move_device", rpc_remote_saas_move_device, "tenant", "device", "group">,
    company_command<"saas_remove_device", rpc_remote_saas_remove_device, "tenant", "device">,
    company_command<"saas_groups", rpc_remote_saas_groups, "tenant">,
    company_command<"saas_create_group", rpc_remote_saas_create_group, "name", "tenant">,
    company_command<"saas_rename_group", rpc_remote_saas_rename_group, "name", "tenant", "group">,
    company_command<"saas_delete_group", rpc_remote_saas_delete_group, "tenant", "group">,
    company_command<"saas_set_group_access", rpc_remote_saas_set_group_access, "technicians", "tenant", "group">,
    company_command<"saas_device_presence", rpc_remote_saas_device_presence, "tenant">,
    company_command<"saas_set_favorite", rpc_remote_saas_set_favorite, "tenant", "device", "favorite">,
    company_command<"saas_favorites", rpc_remote_saas_favorites, "tenant">,
    company_command<"saas_recent_devices", rpc_remote_saas_recent_devices, "tenant", "max_count">,
    company_command<"saas_session_report", rpc_remote_saas_session_report, "tenant", "from", "to", "technician",
                    "device">,
    company_command<"saas_session_note", rpc_remote_saas_session_note, "note", "tenant", "session", "connection">,
};

}  // namespace

const CommandFamily company_device_commands = table;

}  // namespace zelto::commands
