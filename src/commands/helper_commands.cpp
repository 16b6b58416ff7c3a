#include <string>
#include <utility>

#include "async/worker.hpp"
#include "backend/device_directory.hpp"
#include "backend/enrolling.hpp"
#include "backend/input_checks.hpp"
#include "base/encoding.hpp"
#include "base/product.hpp"
#include "base/text.hpp"
#include "commands/asking_person.hpp"
#include "commands/families.hpp"
#include "host/signin_screen.hpp"
#include "platform/helper_program.hpp"

// What needs the rights of the system: reaching this computer while nobody is signed in, and its printer for sessions.
// The helper program does it, after the person has agreed.
namespace zelto::commands {
namespace {

Awaitable<> run_helper(platform::CommandLine arguments, const char* sentence = "Administrator step failed") {
  return async::on_worker([arguments = std::move(arguments)] { platform::run_elevated_helper(arguments); }, sentence);
}

Awaitable<> remote_printing_set(const CommandArgs& args) {
  return run_helper({arg_bool(args, "enabled") ? "--printer-install" : "--printer-remove"},
                    "The printer could not be changed");
}

json::Value status_now() {
  const auto host = host::read_signin_host_status();
  bool has_helper = true;
  try {
    platform::helper_program_path();
  } catch (const EngineError&) {
    has_helper = false;
  }
  return json::object({{"connection_id", host ? json::Value(host->connection_id) : json::Value()},
                       {"name", host ? json::Value(host->name) : json::Value()},
                       {"outdated", host && host::signin_program_outdated()},
                       {"supported", has_helper},
                       {"technician", host::session_active_marker_exists()},
                       {"wayland_greeter", false}});
}

Awaitable<json::Value> signin_screen_status() {
  return async::on_worker(status_now, "Administrator step failed");
}

SecretText checked_computer_name(const SecretText& given) {
  constexpr std::size_t most_characters = 60;
  constexpr std::size_t most_bytes = 200;  // the helper program takes no more
  const std::string_view name = trim(given);
  require(!name.empty() && character_count(name) <= most_characters && name.size() <= most_bytes &&
              !backend::has_control_characters(name),
          "Enter a computer name of up to 60 characters");
  return SecretText(name);
}

/// The device as which the company knows the host on this sign-in screen. It is added when there is none yet.
Awaitable<Uuid> signin_screen_device(const AccountAuthorization& person, const async::StopFlag& stop, Uuid company,
                                     const SecretText& name, const PublicKey& key) {
  const backend::BackendClient& client = person.backend;
  const auto known = require(co_await backend::find_enrollment_by_public_key(client, person.access_token, key),
                             "The enrollment status is unavailable");
  if (known) co_return known->device_id;
  SecretText device_name = name;
  device_name += " (sign-in screen)";
  const Uuid device = require(
      co_await backend::rpc_remote_add_device(client, person.access_token, company, device_name, product::platform),
      "The sign-in screen record could not be added for this company");
  require(co_await backend::rpc_remote_enroll_device(client, person.access_token, stop, device, key),
          "The sign-in screen could not be enrolled");
  co_return device;
}

/// As what the host registers.
Awaitable<wire::SigninSettings> settings_of_host(const AccountAuthorization& person, Uuid device,
                                                 const PublicKey& key) {
  const backend::BackendClient& client = person.backend;
  const auto enrollment = require(co_await backend::find_enrollment_by_device(client, person.access_token, device),
                                  "The sign-in screen enrolment could not be confirmed");
  require(enrollment.key == key, "The sign-in screen enrolment does not match this computer");

  constexpr const char* no_company = "The company of this computer is unavailable";
  const auto identity =
      require(co_await backend::resolve_staff_identity(client, person.access_token, false), no_company);
  const Uuid tenant =
      require(co_await backend::post_backend_json(client, "remote_device_tenant", person.access_token,
                                                  json::object({{"target", device}}), backend::decode_json_uuid),
              no_company);
  const wire::SigninSettings settings{.device = device,
                                      .profile = identity.profile,
                                      .tenant = tenant,
                                      .connection_id = enrollment.connection_id,
                                      .generation = enrollment.generation,
                                      .control = true};
  require(settings.is_valid(), no_company);
  co_return settings;
}

Awaitable<std::uint32_t> signin_screen_enable(const EngineCore& core, const CommandArgs& args) {
  const Uuid company = arg_uuid(args, "company");
  const SecretText given_name = arg_text(args, "name");
  const account::ProtectedOperation operation;  // held to the end, or the account forgets it
  const auto person = co_await current_account_authorization(core.account, operation);
  require(person.identity.is_staff, "Sign-in screen access requires an MFA-verified Zelto team account");
  const SecretText name = checked_computer_name(given_name);

  co_await run_helper({"--signin-provision"});
  const PublicKey key = co_await async::on_worker(host::read_machine_identity_public_key, "Administrator step failed");
  const Uuid device = co_await signin_screen_device(person, operation.stop, company, name, key);
  const wire::SigninSettings settings = co_await settings_of_host(person, device, key);
  const json::Value install = json::object({{"name", name}, {"settings", json::to_value(settings)}});
  co_await run_helper({"--signin-install", to_hex(json::write(install).bytes())});
  co_return settings.connection_id;
}

Awaitable<> signin_screen_update() {
  return run_helper({"--signin-update"});
}

Awaitable<> signin_screen_disable() {
  return run_helper({"--signin-remove"});
}

constexpr Command table[] = {
    command<remote_printing_set>("remote_printing_set"),     command<signin_screen_status>("signin_screen_status"),
    command<signin_screen_enable>("signin_screen_enable"),   command<signin_screen_update>("signin_screen_update"),
    command<signin_screen_disable>("signin_screen_disable"),
};

}  // namespace

const CommandFamily helper_commands = table;

}  // namespace zelto::commands
