#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "backend/backend_client.hpp"
#include "backend/identity_records.hpp"
#include "backend/person_records.hpp"

namespace zelto::backend {

/// Who the signed-in person is in the data service's terms.
struct StaffIdentity {
  Uuid profile;
  std::uint64_t expires_at = 0;  // seconds since 1970
  std::optional<Uuid> organization;
  bool is_staff = false;  // of the operator, not of a company

  /// The owner of a personal account, who is an organisation of their own.
  bool is_personal() const { return !is_staff && organization == profile; }

  bool operator==(const StaffIdentity&) const = default;
};

/// What an access token says, if it still holds for a signed-in person.
std::optional<Claims> read_access_token(std::string_view token, std::uint64_t now);

/// `allow_personal` lets a personal account count before a company is looked for.
async::Awaitable<BackendResult<StaffIdentity>> resolve_staff_identity(const BackendClient& client,
                                                                      std::string_view token, bool allow_personal);

/// The same for what only the operator's staff may do; everybody else is refused.
async::Awaitable<BackendResult<StaffIdentity>> require_staff(const BackendClient& client, std::string_view token);

/// Calls a procedure of the data service that only the staff may call.
template <class T>
async::Awaitable<BackendResult<T>> post_as_staff(const BackendClient& client, std::string_view token,
                                                 std::string_view procedure, json::Value arguments, Decoder<T> decode) {
  const auto staff = co_await require_staff(client, token);
  if (!staff) co_return tl::unexpected(staff.error());
  co_return co_await post_backend_json(client, procedure, token, std::move(arguments), decode);
}

/// Nothing when the person has no personal account; one without members when it still has to be set up.
async::Awaitable<BackendResult<std::optional<PersonalAccount>>> rpc_remote_personal_account(const BackendClient& client,
                                                                                            std::string_view token);

}  // namespace zelto::backend
