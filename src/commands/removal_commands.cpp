/*
 * Removes this computer's registrations once it is offline. Unless the caller names a
 * registration, one is found by comparing this computer's public keys with the account's devices
 * and then with company enrolments. A signed removal is submitted for it, and the search is
 * repeated under the same key until no other device turns up. Submitting, flushing and the check
 * for a pending removal share one path, so they must keep taking it from
 * `pending_self_removal_path`.
 */
#include <filesystem>
#include <system_error>

#include "async/worker.hpp"
#include "backend/enrollment.hpp"
#include "commands/asking_person.hpp"
#include "commands/families.hpp"
#include "commands/this_device.hpp"
#include "upkeep/self_removal.hpp"

namespace zelto::commands {
namespace {

using account::IdentityCell;
using backend::PersonalDevice;
using session::RegistrationRef;

/// What this computer is registered as, and the identity that proves it.
struct OwnRegistration {
  RegistrationRef registration;
  // Shared, because it is either the engine's own cell or one opened for a personal account alone.
  std::shared_ptr<IdentityCell> identity;
};

/// What was found; otherwise the command ends, and the person hears whether nobody could look.
template <class T>
T require_found(backend::BackendResult<T> found) {
  // `refused` is taken as the answer that nothing is there and leads to the second message. Other
  // failures lead to the first.
  const bool was_asked = found || found.error() == backend::BackendFailure::refused;
  require(was_asked, "This computer's registration is unavailable");
  return require(std::move(found), "This computer has no Zelto Remote registration to remove");
}

/// The identity under which this computer belongs to a personal account; none when it was never registered there.
Awaitable<std::shared_ptr<IdentityCell>> open_personal_identity(Uuid profile) {
  const auto open = [profile] {
    return std::make_shared<IdentityCell>(account::load_enrolled_device_identity(profile, false));
  };
  // The `co_await` has to be inside the `try`: an error from the worker then becomes a null
  // pointer, and the caller goes on with the computer's identity.
  try {
    co_return co_await async::on_worker(open, "Device identity storage is unavailable");
  } catch (const EngineError&) {
    co_return nullptr;
  }
}

std::optional<Uuid> find_device(const std::vector<PersonalDevice>& devices, IdentityCell& identity) {
  // Devices are matched by their verifying key, and the first match wins. An empty list gives
  // none.
  const PublicKey key = account::current_device_identity(identity).public_key();
  for (const PersonalDevice& device : devices) {
    if (backend::enrollment_verifying_key(device.enrollment) == key) return device.enrollment.device_id;
  }
  return std::nullopt;
}

/// The device that a company has enrolled with this identity. Earlier enrolments may have had the same one.
Awaitable<Uuid> find_company_device(const AccountAuthorization& person, IdentityCell& identity) {
  const PublicKey key = account::current_device_identity(identity).public_key();
  co_return require_found(co_await backend::read_enrollment_by_key(person.backend, person.access_token, key)).device_id;
}

/// A personal account has an identity of its own on this computer. Every other registration uses the computer's.
Awaitable<OwnRegistration> find_own_registration(const EngineCore& core) {
  const auto person = co_await current_account_authorization(core.account);
  std::shared_ptr<IdentityCell> identity;
  std::optional<Uuid> device;
  std::vector<PersonalDevice> devices;
  // The list is fetched once and can be searched twice: with the profile's identity here, and with
  // the computer's below if this finds nothing.
  if (person.identity.is_personal()) {
    devices = require_found(co_await backend::rpc_remote_personal_devices(person.backend, person.access_token));
    identity = co_await open_personal_identity(person.identity.profile);
    if (identity) device = find_device(devices, *identity);
  }
  // Without a personal account `devices` is still empty, so this step finds nothing but leaves the
  // computer's identity loaded for the company lookup after it.
  if (!device) {
    co_await load_device_identity(core, false);
    identity = core.device_identity;
    device = find_device(devices, *identity);
  }
  if (!device) device = co_await find_company_device(person, *identity);
  // The searches above give only a device id. The connection id and generation that a removal also
  // names are read here, whichever search succeeded.
  const auto enrollment =
      require(co_await backend::find_enrollment_by_device(person.backend, person.access_token, *device),
              "This computer's registration is unavailable");
  co_return OwnRegistration{{enrollment.device, enrollment.connection_id, enrollment.generation}, identity};
}

Awaitable<upkeep::RemovalQueueState> remove(const EngineCore& core, const OwnRegistration& own) {
  // A time of zero counts as no time at all and ends the command before a removal is built from
  // it.
  const std::uint64_t now = service_seconds();
  require(now != 0, "The clock of this computer is wrong");
  const auto removal = upkeep::build_self_removal(own.registration, now, *own.identity);
  // Checks the signature against the public key of the identity that has just signed, so a removal
  // that does not verify is not submitted.
  require(upkeep::verify_self_removal(removal, account::current_device_identity(*own.identity).public_key()),
          "The removal request could not be signed");
  co_return co_await upkeep::submit_self_removal(session::pending_self_removal_path(core), removal);
}

/// Where the computer was added more than once, any other registration would keep it within reach.
Awaitable<upkeep::RemovalQueueState> remove_all(const EngineCore& core) {
  OwnRegistration own = co_await find_own_registration(core);
  const auto person = co_await current_account_authorization(core.account);
  // Taken once: the key and the identity stay the same through the loop, and only
  // `own.registration` moves on.
  const PublicKey key = account::current_device_identity(*own.identity).public_key();
  while (true) {
    const auto outcome = co_await remove(core, own);
    // An outcome other than `removed` is passed on at once, without a search for further
    // registrations.
    if (outcome != upkeep::RemovalQueueState::removed) co_return outcome;
    const auto next = co_await backend::read_enrollment_by_key(person.backend, person.access_token, key);
    // One registration is already gone here, so a failed lookup needs a message of its own. A
    // refusal means that none is left.
    require(next || next.error() == backend::BackendFailure::refused,
            "One registration of this computer was removed, but it may have another: please try again");
    // Getting the same device back also ends the loop, which would otherwise remove it over and
    // over. If devices A and B share the key, A is removed, the lookup gives B, B is removed, and
    // a refused lookup ends the second round.
    if (!next || next->device_id == own.registration.device) co_return outcome;
    own.registration = {next->device_id, next->connection_id, next->generation};
  }
}

Awaitable<upkeep::RemovalQueueState> device_self_remove(const EngineCore& core, const CommandArgs& args) {
  require(arg_bool(args, "confirmed"), "Confirm that this computer should be removed");
  require(co_await engine_is_offline(core), "Go offline before removing this computer");
  // Null means that the caller names no registration, so they are searched for. Otherwise just the
  // named one is removed, signed with the computer's identity, which must be loaded before
  // `remove` uses it.
  if (args.get<json::Value>("registration").is_null()) co_return co_await remove_all(core);
  co_await load_device_identity(core, false);
  co_return co_await remove(core, {*arg_registration_ref(args, "registration"), core.device_identity});
}

Awaitable<std::optional<upkeep::RemovalQueueState>> device_self_remove_flush(const EngineCore& core) {
  return upkeep::flush_self_removal(session::pending_self_removal_path(core));
}

bool device_removal_pending(const EngineCore& core) {
  // With an error code to fill, `exists` gives false instead of throwing when the path cannot be
  // examined.
  std::error_code unknown;
  return std::filesystem::exists(session::pending_self_removal_path(core), unknown);
}

constexpr Command table[] = {
    command<device_self_remove>("device_self_remove"),
    command<device_self_remove_flush>("device_self_remove_flush"),
    command<device_removal_pending>("device_removal_pending"),
};

}  // namespace

const CommandFamily removal_commands = table;

}  // namespace zelto::commands
