#include <string>

#include "account/failure_of.hpp"
#include "async/worker.hpp"
#include "backend/device_directory.hpp"
#include "backend/enrolling.hpp"
#include "backend/staff_tools.hpp"
#include "base/product.hpp"
#include "base/readable_text.hpp"
#include "base/text.hpp"
#include "commands/asking_person.hpp"
#include "commands/device_records.hpp"
#include "commands/families.hpp"
#include "commands/this_device.hpp"

namespace zelto::commands {
namespace {

constexpr const char* enrollment_needs_staff = "Device enrollment requires an MFA-verified Zelto team account";
constexpr const char* adding_needs_staff = "Adding a computer requires an MFA-verified Zelto team account";

Awaitable<backend::DirectoryPage> remote_devices(const EngineCore& core, const CommandArgs& args) {
  const auto after = arg_optional_u32(args, "after");
  const SecretText search = arg_optional_text(args, "search").value_or(SecretText());
  const auto person = co_await current_account_authorization(core.account);
  auto page = require(co_await backend::list_enrolled_devices(person.backend, person.access_token, search, after,
                                                              person.identity.is_personal()),
                      "The enrolled device directory is unavailable for this account");
  const auto& before = person.identity;
  const auto now = (co_await current_account_authorization(core.account)).identity;
  require(now.profile == before.profile && now.organization == before.organization && now.is_staff == before.is_staff,
          "The signed-in account changed; reload the device directory");
  co_return page;
}

Awaitable<backend::InventoryPage> enrollment_devices(const EngineCore& core, const CommandArgs& args) {
  const auto after = arg_optional_uuid(args, "after");
  const SecretText search = arg_optional_text(args, "search").value_or(SecretText());
  const auto person = co_await staff_authorization(core, enrollment_needs_staff);
  auto page = require(co_await backend::list_company_devices(person.backend, person.access_token, search, after),
                      "Device enrollment records are unavailable for this account");
  co_await require_same_account(core, person, "The enrollment account changed");
  co_return page;
}

Awaitable<std::vector<backend::EnrollmentCompany>> enrollment_companies(const EngineCore& core) {
  const auto person = co_await staff_authorization(core, adding_needs_staff);
  co_return require(co_await backend::rpc_remote_enrollment_companies(person.backend, person.access_token),
                    "Companies are unavailable for this account");
}

Awaitable<backend::StaffDeviceSettings> staff_device_settings(const EngineCore& core, const CommandArgs& args) {
  const auto person =
      co_await staff_authorization(core, "Editing a company device requires an MFA-verified Zelto team account");
  const Uuid device = arg_uuid(args, "device");
  const auto expected_update = arg_optional_text(args, "expected_update");
  const auto name = arg_optional_text(args, "name");
  const auto company = arg_optional_uuid(args, "company");
  auto settings = co_await backend::rpc_remote_staff_device_settings(person.backend, person.access_token, device,
                                                                     expected_update, name, company);
  co_await require_same_account(core, person, "The enrollment account changed");
  co_return settings;
}

/// Nothing for people who can't know, and for a computer without an identity.
Awaitable<std::optional<CurrentEnrollment>> enrollment_current(const EngineCore& core) {
  const auto person = co_await current_account_authorization(core.account);
  if (!person.identity.is_staff || co_await account::failure_of(load_device_identity(core, false)))
    co_return std::nullopt;
  const PublicKey key = account::current_device_identity(*core.device_identity).public_key();
  const auto found = require(co_await backend::find_enrollment_by_public_key(person.backend, person.access_token, key),
                             "This computer’s enrollment status is unavailable");
  if (!found) co_return std::nullopt;
  co_return CurrentEnrollment{found->device_id, found->connection_id, found->devices.name};
}

Awaitable<std::uint32_t> enroll_this_device(const EngineCore& core, const CommandArgs& args) {
  const Uuid device = arg_uuid(args, "device");
  require(arg_bool(args, "confirmed") && !device.is_nil(),
          "Confirm the existing ORVO record for this computer before enrollment");
  require(co_await engine_is_offline(core), "Go offline before enrolling this computer");
  const account::ProtectedOperation operation;  // held to the end, or the account forgets it
  const auto person = co_await current_account_authorization(core.account, operation);
  require(person.identity.is_staff, enrollment_needs_staff);
  co_await load_device_identity(core, false);
  const PublicKey key = account::current_device_identity(*core.device_identity).public_key();
  const auto enrollment = require(
      co_await backend::rpc_remote_enroll_device(person.backend, person.access_token, operation.stop, device, key),
      "Enrollment could not be confirmed. Existing keys are never replaced; check the selected device record and "
      "refresh its enrollment status.");
  co_await require_same_account(core, person, "The account changed; refresh this computer's enrollment status");
  co_return enrollment.connection_id;
}

Awaitable<Uuid> add_this_device(const EngineCore& core, const CommandArgs& args) {
  const Uuid company = arg_uuid(args, "company");
  const SecretText name = arg_text(args, "name");
  const auto person = co_await staff_authorization(core, adding_needs_staff);
  co_return require(
      co_await backend::rpc_remote_add_device(person.backend, person.access_token, company, name, product::platform),
      "This computer could not be added. A computer with this name may already be enrolled for the "
      "company; choose another name or pick it from the list.");
}

Awaitable<std::uint32_t> register_personal_device(const EngineCore& core, const CommandArgs& args) {
  const SecretText name = arg_text(args, "name");
  require(co_await engine_is_offline(core), "Go offline before registering this device");
  const auto person = co_await current_account_authorization(core.account);
  require(person.identity.is_personal(), "Set up your Remote account first");
  // It is the account's own identity, so it stays out of the engine's cell: a company must never get to know it.
  const PublicKey key = co_await async::on_worker(
      [profile = person.identity.profile] {
        return account::load_enrolled_device_identity(profile, true).public_key();
      },
      "Device identity storage is unavailable");
  const std::uint32_t connection_id =
      require(co_await backend::rpc_remote_register_personal_device(person.backend, person.access_token, name,
                                                                    product::platform, key),
              "Could not register this device. Check the device name and account, then try again.");
  co_await require_same_account(core, person, "The signed-in account changed");
  co_return connection_id;
}

Awaitable<bool> quick_phone_claim(const EngineCore& core, const CommandArgs& args) {
  const std::uint32_t host = arg_u32(args, "host");
  const auto person = co_await current_account_authorization(core.account);
  co_return require(co_await backend::rpc_remote_quick_phone_claim(person.backend, person.access_token, host),
                    "The device could not be reached through Zelto. Please try again.");
}

Awaitable<json::Value> save_connected_device(const EngineCore& core, const CommandArgs& args) {
  const std::uint32_t connection_id = arg_u32(args, "connection_id");
  const SecretText device = arg_text(args, "device_name");
  const SecretText company = arg_text(args, "company_name");
  const SecretText user = arg_text(args, "user_name");
  const auto target_client = json::try_read<Uuid>(args.find("target_client").json);  // anything else counts as none
  const auto person = co_await current_account_authorization(core.account);
  co_return co_await backend::rpc_remote_save_connected_device(person.backend, person.access_token, connection_id,
                                                               device, company, user, target_client);
}

/// The name to show for this computer, made from the one that the application knows.
std::string this_computer_name(const CommandArgs& args) {
  const SecretText given = arg_optional_text(args, "device_name").value_or(SecretText());
  const std::string name = readable_text(given, 80);
  const std::string_view trimmed = trim(name);
  return std::string(trimmed.empty() ? "This computer" : trimmed);
}

Awaitable<account::IdentitySummary> open_device_identity(const EngineCore& core, const CommandArgs& args) {
  const bool create = arg_bool(args, "create");
  return async::on_worker(
      [cell = core.device_identity, create] { return account::open_device_identity(*cell, create); },
      "Identity worker failed");
}

constexpr Command table[] = {
    command<remote_devices>("remote_devices"),
    command<enrollment_devices>("enrollment_devices"),
    command<enrollment_companies>("enrollment_companies"),
    command<staff_device_settings>("staff_device_settings"),
    command<enrollment_current>("enrollment_current"),
    command<enroll_this_device>("enroll_this_device"),
    command<add_this_device>("add_this_device"),
    command<register_personal_device>("register_personal_device"),
    command<quick_phone_claim>("quick_phone_claim"),
    command<save_connected_device>("save_connected_device"),
    command<open_device_identity>("open_device_identity"),
    command<this_computer_name>("this_computer_name"),
};

}  // namespace

const CommandFamily device_commands = table;

}  // namespace zelto::commands
