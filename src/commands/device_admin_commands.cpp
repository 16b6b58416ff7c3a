#include "backend/device_admin_records.hpp"
#include "backend/input_checks.hpp"
#include "base/text.hpp"
#include "commands/families.hpp"
#include "commands/procedure.hpp"

// What an administrator does with the devices of companies. A refusal reaches the application as a whole `AdminError`.
namespace zelto::commands {
namespace {

using namespace backend;
using json::object;

void check(bool condition, Text code, Text sentence) {
  if (!condition) throw AdminError(400, code, sentence);
}

bool fits(Text text, std::size_t most_characters) {
  return character_count(text) <= most_characters && !has_control_characters(text);
}

Call<std::vector<AdminDevice>> rpc_remote_admin_devices(OptionalText search, OptionalId company) {
  search = trimmed(search);
  check(!search || fits(*search, 80), "invalid_search", "Search text too long");
  return {object({{"company", company}, {"search", search}}), decode_admin_device_rows, largest_list};
}

Call<AdminDevice> rpc_remote_admin_rename_device(Text name, OptionalText expected_update, Uuid device) {
  name = trim(name);
  check(!name.empty() && fits(name, 60), "invalid_name", "Enter a device name of 1 to 60 characters");
  return {object({{"device", device}, {"device_name", name}, {"expected_update", expected_update}}),
          decode_admin_device};
}

Call<AdminDevice> rpc_remote_admin_move_device(OptionalText group_name, Uuid device, OptionalId group) {
  group_name = trimmed(group_name);
  check(!group || !group_name, "invalid_group", "Choose a group or a group name, not both");
  check(!group_name || fits(*group_name, 60), "invalid_group", "Enter a group name of 1 to 60 characters");
  return {object({{"device", device}, {"group_id", group}, {"group_name", group_name}}), decode_admin_device};
}

Call<AdminDevice> rpc_remote_admin_set_device_note(OptionalText note, Uuid device) {
  note = trimmed(note);
  check(!note || (character_count(*note) <= 500 && !has_control_characters(*note, true)), "invalid_note",
        "A note has at most 500 characters");
  return {object({{"device", device}, {"note", note}}), decode_admin_device};
}

Call<bool> rpc_remote_admin_set_device_favorite(Uuid device, bool favorite) {
  return {object({{"device", device}, {"favorite", favorite}}), decode_json_bool};
}

Call<AdminDevice> rpc_remote_admin_set_device_unattended(Text setting, Uuid device) {
  check(setting == "default" || setting == "on" || setting == "off", "invalid_setting",
        "The setting is default, on or off");
  return {object({{"device", device}, {"setting", setting}}), decode_admin_device};
}

Call<AdminRemoved> rpc_remote_admin_remove_device(Uuid device, std::uint32_t confirmation) {
  check(is_connection_id(confirmation), "confirm_mismatch", "Enter the device's 9-digit ID to confirm");
  return {object({{"confirm_connection_id", confirmation}, {"device", device}}), decode_admin_removed};
}

Call<std::vector<AdminGrant>> rpc_remote_admin_unattended_grants(Uuid device) {
  return {object({{"device", device}}), decode_admin_grant_rows};
}

Call<bool> rpc_remote_admin_set_unattended_grant(Uuid device, Uuid user, bool granted) {
  return {object({{"device", device}, {"granted", granted}, {"user", user}}), decode_json_bool};
}

constexpr Command table[] = {
    device_admin_command<"remote_admin_devices", rpc_remote_admin_devices, "search", "company">,
    device_admin_command<"remote_admin_rename_device", rpc_remote_admin_rename_device, "device_name", "expected_update",
                         "device">,
    device_admin_command<"remote_admin_move_device", rpc_remote_admin_move_device, "group_name", "device", "group_id">,
    device_admin_command<"remote_admin_set_device_note", rpc_remote_admin_set_device_note, "note", "device">,
    device_admin_command<"remote_admin_set_device_favorite", rpc_remote_admin_set_device_favorite, "device",
                         "favorite">,
    device_admin_command<"remote_admin_set_device_unattended", rpc_remote_admin_set_device_unattended, "setting",
                         "device">,
    device_admin_command<"remote_admin_remove_device", rpc_remote_admin_remove_device, "device",
                         "confirm_connection_id">,
    device_admin_command<"remote_admin_unattended_grants", rpc_remote_admin_unattended_grants, "device">,
    device_admin_command<"remote_admin_set_unattended_grant", rpc_remote_admin_set_unattended_grant, "device", "user",
                         "granted">,
};

}  // namespace

const CommandFamily device_admin_commands = table;

}  // namespace zelto::commands
