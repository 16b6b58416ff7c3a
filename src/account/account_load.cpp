/*
 * Turns fresh tokens into the signed-in state of an account. load_account_state first asks the
 * service who the person is, without holding the state's lock, and find_person gathers the
 * answers. Then enter checks them against the state, which may have changed meanwhile, and writes
 * the outcome under one lock. That is a full sign-in, a profile to set up or a second factor to
 * prove; for the first, the refresh token is handed on to be remembered.
 */
#include "account/account_load.hpp"

#include <algorithm>

#include "account/remembered_sign_in.hpp"
#include "backend/service_address.hpp"

namespace zelto::account {
namespace {

using backend::StaffIdentity;

/// Who holds the tokens, and which of their workspaces they enter.
struct Person {
  backend::User user;
  std::optional<StaffIdentity> identity;  // none: somebody that we know has still to prove or to set up something
  bool needs_setup = false;
  bool has_company = false;
  bool has_personal = false;
  std::optional<std::string> display_name;
  std::vector<backend::CompanyAdministration> companies;
};

/// The value. A service that could not be asked is no refusal; the same question may be answered later.
template <class T>
T answered(backend::BackendResult<T> result) {
  require(result.has_value(), "Remote account service could not be reached");
  return *std::move(result);
}

// A refusal becomes none, which find_person builds on. Any other failure ends the load through
// answered, so that an outage is not taken for a missing account.
async::Awaitable<std::optional<StaffIdentity>> find_identity(const SignIn& sign_in, bool allow_personal) {
  auto identity =
      co_await backend::resolve_staff_identity(sign_in.service->data, sign_in.tokens.access_token, allow_personal);
  if (!identity && identity.error() == backend::BackendFailure::refused) co_return std::nullopt;
  co_return answered(std::move(identity));
}

async::Awaitable<std::optional<backend::PersonalAccount>> find_personal_account(const SignIn& sign_in) {
  co_return answered(co_await backend::rpc_remote_personal_account(sign_in.service->data, sign_in.tokens.access_token));
}

/// Signed in, but without a second factor.
bool is_at_aal1(const SignIn& sign_in) {
  return backend::read_token_claims(sign_in.tokens.access_token)["aal"].text() == "aal1";
}

void keep_verified_factors(std::vector<backend::Factor>& factors) {
  constexpr std::size_t most = 16;
  std::erase_if(factors, [](const backend::Factor& factor) {
    return factor.factor_type != "totp" || factor.status != "verified";
  });
  // Erasing comes first, so that unusable factors take none of the 16 places. The minimum keeps
  // resize from adding empty ones to a shorter list.
  factors.resize(std::min(factors.size(), most));
}

// An answer with a company settles the matter at once. A personal one leads to a second question
// without personal spaces, since a company may exist beside it. The identity stays none after a
// refusal, and also where a person who does not prefer the personal space has a verified factor,
// is at aal1 and got no company.
async::Awaitable<Person> find_person(const SignIn& sign_in, bool prefer_personal) {
  const std::string_view token = sign_in.tokens.access_token;
  Person person;
  person.user = co_await identity_request(*sign_in.service, {.path = "/auth/v1/user", .bearer = token},
                                          backend::decode_identity_user);
  keep_verified_factors(person.user.factors);
  const bool has_factor = !person.user.factors.empty();

  const auto first = co_await find_identity(sign_in, true);
  if (!first) {
    if (!has_factor) {
      const auto account = co_await find_personal_account(sign_in);
      person.needs_setup = account && !account->profile_id;
    }
  } else if (!first->is_personal()) {
    person.has_company = true;
    person.identity = first;
  } else {
    person.has_personal = true;
    const auto second = co_await find_identity(sign_in, false);
    person.has_company = second && !second->is_personal();
    if (prefer_personal) {
      person.identity = first;
    } else if (person.has_company) {
      person.identity = second;
    } else if (!has_factor || !is_at_aal1(sign_in)) {
      person.identity = first;
    }  // else there may be a company that only opens with the second factor
  }

  if (person.identity && person.identity->is_personal()) {
    const auto account = co_await find_personal_account(sign_in);
    if (account) person.display_name = account->display_name;
  }
  require(!sign_in.user || sign_in.user == person.user.id, "Sign-in identity changed; sign in again", Cause::overtaken);
  if (person.identity) {
    try {
      person.companies = co_await rpc_remote_my_company_administration(*sign_in.service, token);
    } catch (const EngineError&) {
      // The person is in without them.
    }
  }
  co_return person;
}

// expires_at is left out, since a renewed identity of the same person may carry a later one.
bool is_same_person(const StaffIdentity& a, const StaffIdentity& b) {
  return a.profile == b.profile && a.is_staff == b.is_staff && a.organization == b.organization;
}

/// The service may be mistaken and is asked again. But nobody goes on for long without access.
[[noreturn]] void deny_access(AccountState& state, std::uint64_t now, const char* sentence) {
  constexpr std::uint64_t time_for_mistakes = 60;
  // This can only shorten the time: refused at 1000 with expiry 4600 it becomes 1060, and refused
  // again at 1030 it stays 1060 instead of 1090.
  state.authorization_expiry = std::min(state.authorization_expiry, now + time_for_mistakes);
  throw EngineError(sentence);
}

/// Lets the person in and changes everything or, when something does not fit, nothing.
void enter(AccountState& state, SignIn sign_in, Person person, std::uint64_t now) {
  state.check_generation(sign_in.generation);
  // Without an identity or a setup, the only way on is a second factor: the token must be at aal1,
  // and a verified factor must be there to prove.
  if (!person.identity && !person.needs_setup) {
    if (!is_at_aal1(sign_in)) deny_access(state, now, "This account has no current Zelto authorization");
    if (person.user.factors.empty()) {
      deny_access(state, now,
                  "This Zelto ID does not have a verified Remote account. Verify your email with Zelto ID or contact "
                  "your company administrator.");
    }
  }
  if (state.authorization && !(person.identity && is_same_person(*person.identity, *state.authorization))) {
    constexpr const char* changed = "Account authorization changed; sign in again";
    // Only a refusal leads people into the space that they do not prefer, or to something to prove or to set up.
    const bool was_refused = !person.identity || person.identity->is_personal() != state.prefer_personal_workspace;
    // When the personal space is not preferred, a company that turns into a personal space
    // shortens the access. A change to another company ends only this load and leaves the expiry
    // alone.
    if (was_refused) deny_access(state, now, changed);
    throw EngineError(changed, Cause::overtaken);
  }

  std::uint64_t expiry = now + sign_in.tokens.expires_in;
  if (person.identity) expiry = std::min(expiry, person.identity->expires_at);
  // Checked before the subtraction, which would wrap to a huge number if the identity had already
  // expired.
  require(expiry > now, "Account authorization expired");
  const std::uint64_t remaining = expiry - now;
  require(remaining > 4, "Account authorization is too close to expiry");

  // Reads the phase before it is overwritten below; a value that is already true stays so.
  state.restored |= state.phase == Phase::verifying || state.phase == Phase::signed_out;
  state.user = person.user.id;
  state.authorization_expiry = expiry;
  // A quarter of the time is kept in reserve, at most 300 seconds: with 3600 left the refresh is
  // due 300 before the end, with 400 left 100 before. Since more than 4 are left, the reserve is
  // at least 1.
  state.refresh_time = expiry - std::min<std::uint64_t>(remaining / 4, 300);
  state.tokens = std::move(sign_in.tokens);
  state.authorization = person.identity;
  state.factors.clear();
  state.account.reset();
  if (person.identity) {
    state.phase = Phase::authenticated;
    state.message = "Zelto account verified";
    state.account = AccountSummary{.remembered = state.stays_signed_in(),
                                   .has_company = person.has_company,
                                   .has_personal = person.has_personal,
                                   .profile = person.identity->profile,
                                   .organization = person.identity->organization,
                                   .staff = person.identity->is_staff,
                                   .personal = person.identity->is_personal(),
                                   .display_name = std::move(person.display_name),
                                   .companies = std::move(person.companies)};
  } else if (person.needs_setup) {
    state.phase = Phase::profile_setup;
    state.message = "Zelto ID verified. Enter your name to set up Remote.";
  } else {
    state.phase = Phase::mfa_required;
    state.message = "Additional verification is required for this Zelto account";
    state.factors = std::move(person.user.factors);
  }
}

}  // namespace

async::Awaitable<std::optional<StaffIdentity>> load_account_state(std::shared_ptr<Account> account, SignIn sign_in) {
  // Nobody issues a token that has ended.
  const auto claims = backend::read_access_token(sign_in.tokens.access_token, 0);
  const bool has_ended = claims && claims->exp <= account_unix_time_now(account->clock);
  require(!has_ended, "The clocks of this computer and of the Zelto identity service differ");

  // The lock is held for this line only, so the requests of find_person don't block others.
  const bool prefer_personal = (co_await account->state.lock())->prefer_personal_workspace;
  Person person = co_await find_person(sign_in, prefer_personal);
  // Copied here, because sign_in and person are moved into enter.
  const auto identity = person.identity;
  const std::uint64_t generation = sign_in.generation;
  const SecretText refresh_token = sign_in.tokens.refresh_token;

  // Taken before the state and kept to the end, so that no other load gets between enter and
  // remember_sign_in. The block below gives the state's lock back before the sign-in is
  // remembered.
  const auto handover = co_await account->handover.lock();
  {
    const auto state = co_await account->state.lock();
    enter(*state, std::move(sign_in), std::move(person), account_unix_time_now(account->clock));
  }
  if (identity) co_await remember_sign_in(account, generation, refresh_token);
  co_return identity;
}

// Hands on the awaitable without waiting for it, so keep the service and the text behind the token
// alive until it has been awaited, as find_person does.
async::Awaitable<std::vector<backend::CompanyAdministration>> rpc_remote_my_company_administration(
    const IdentityService& service, std::string_view token) {
  return identity_request(service,
                          {.path = "/rest/v1/rpc/remote_my_company_administration",
                           .bearer = token,
                           .body = json::object({}),
                           .largest_answer = backend::largest_list},
                          backend::decode_company_administration_rows);
}

}  // namespace zelto::account
