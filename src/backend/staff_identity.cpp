#include "backend/staff_identity.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "backend/input_checks.hpp"
#include "base/clock.hpp"
#include "base/encoding.hpp"
#include "base/text.hpp"

namespace zelto::backend {
namespace {

constexpr std::size_t longest_token = 16'000;

bool is_token_character(char c) {
  const char lower = to_ascii_lower(c);
  return (lower >= 'a' && lower <= 'z') || is_ascii_digit(c) || c == '-' || c == '_' || c == '.';
}

bool is_complete(const PersonalAccount& account) {
  return account.profile_id && !account.profile_id->is_nil() && account.display_name &&
         checked_display_name(*account.display_name);
}

bool is_empty(const PersonalAccount& account) {
  return !account.profile_id && !account.display_name;
}

}  // namespace

std::optional<Claims> read_access_token(std::string_view token, std::uint64_t now) {
  if (token.size() > longest_token || !std::ranges::all_of(token, is_token_character)) return std::nullopt;
  const std::size_t first = token.find('.');
  const std::size_t last = token.rfind('.');
  if (std::ranges::count(token, '.') != 2 || first == 0 || last == first + 1 || last + 1 == token.size()) {
    return std::nullopt;
  }
  const auto text = from_base64(token.substr(first + 1, last - first - 1), Base64::url_unpadded);
  if (!text) return std::nullopt;
  auto claims = try_decode(decode_jwt_claims, *text);
  if (!claims || claims->role != "authenticated" || claims->exp <= now) return std::nullopt;
  return claims;
}

async::Awaitable<BackendResult<StaffIdentity>> resolve_staff_identity(const BackendClient& client,
                                                                      std::string_view token, bool allow_personal) {
  const auto claims = read_access_token(token, service_seconds());
  if (!claims) co_return refused;

  const auto user = co_await get_backend_json(client, "/auth/v1/user", token, decode_auth_user_ref);
  if (!user) co_return tl::unexpected(user.error());
  if (user->id != claims->sub) co_return refused;

  if (allow_personal) {
    const auto account = co_await rpc_remote_personal_account(client, token);
    if (!account) co_return tl::unexpected(account.error());
    if (*account && (*account)->profile_id) {
      const Uuid profile = *(*account)->profile_id;
      co_return StaffIdentity{.profile = profile, .expires_at = claims->exp, .organization = profile};
    }
  }

  const std::string profile_path = fmt::format(
      "/rest/v1/users?auth_user_id=eq.{}&is_active=eq.true&select=id,auth_user_id,organization_id,is_active,role"
      "&limit=2",
      user->id.text());
  const auto profile = only_row(co_await get_backend_json(client, profile_path, token, decode_profile_rows));
  if (!profile) co_return tl::unexpected(profile.error());
  if (profile->auth_user_id != user->id || !profile->is_active) co_return refused;
  const bool may_be_staff = profile->role == "admin" || profile->role == "agent";
  if (!may_be_staff && profile->role != "user") co_return refused;
  if (!profile->organization_id) {
    if (!may_be_staff || claims->aal != "aal2") co_return refused;
    co_return StaffIdentity{.profile = profile->id, .expires_at = claims->exp, .is_staff = true};
  }

  const std::string organization_path =
      fmt::format("/rest/v1/organizations?id=eq.{}&select=id,is_active&limit=2", profile->organization_id->text());
  const auto organization =
      only_row(co_await get_backend_json(client, organization_path, token, decode_organization_rows));
  if (!organization) co_return tl::unexpected(organization.error());
  if (organization->id != profile->organization_id || !organization->is_active) co_return refused;
  co_return StaffIdentity{.profile = profile->id, .expires_at = claims->exp, .organization = profile->organization_id};
}

async::Awaitable<BackendResult<StaffIdentity>> require_staff(const BackendClient& client, std::string_view token) {
  const auto identity = co_await resolve_staff_identity(client, token, false);
  if (identity && !identity->is_staff) co_return refused;
  co_return identity;
}

async::Awaitable<BackendResult<std::optional<PersonalAccount>>> rpc_remote_personal_account(const BackendClient& client,
                                                                                            std::string_view token) {
  auto answer = co_await send_to_backend(client, {.path = "/rest/v1/rpc/remote_personal_account", .bearer = token});
  if (answer && answer->status() == 404) co_return std::nullopt;
  const auto rows = co_await read_backend_json(std::move(answer), decode_personal_account_rows);
  if (!rows) co_return tl::unexpected(rows.error());
  if (rows->empty()) co_return std::nullopt;
  const PersonalAccount& account = rows->front();
  if (rows->size() > 1 || !(is_complete(account) || is_empty(account))) co_return refused;
  co_return account;
}

}  // namespace zelto::backend
