/*
 * Moves a sign-in between its personal and its company workspace and creates either of them. An
 * operation copies the sign-in out of the locked state, talks to the service without that lock,
 * then locks the state again and compares the generation before it writes, since the person may
 * have signed out meanwhile. The gate keeps switches and creations from overlapping. A switch
 * clears the authorization and lets load_account_state fetch the one for the new workspace.
 */
#include "account/workspaces.hpp"

#include <algorithm>

#include "account/account_load.hpp"
#include "account/failure_of.hpp"
#include "backend/input_checks.hpp"
#include "base/deployment.hpp"
#include "base/text.hpp"

namespace zelto::account {
namespace {

// The result points into the argument, which has to outlive it. "  Ada " gives "Ada", and the
// length is checked after trimming.
std::string_view display_name(std::string_view text) {
  const std::string_view name = trim(text);
  require(backend::checked_display_name(name), "Enter a display name between 1 and 80 characters");
  return name;
}

/// Gives the profile of the new personal space.
async::Awaitable<Uuid> request_personal_account(const SignIn& sign_in, std::string_view name) {
  return identity_request(*sign_in.service,
                          {.path = "/rest/v1/rpc/remote_create_personal_account",
                           .bearer = sign_in.tokens.access_token,
                           .body = json::object({{"requested_name", name}})},
                          backend::decode_json_uuid);
}

/// Decides whether there is anything to change, and leaves the old workspace if so.
std::optional<SignIn> leave_workspace(AccountState& state, bool personal) {
  // Both checks come before any change, so a refused switch leaves the old workspace in use.
  require(state.phase == Phase::authenticated && state.account, "Sign in before switching workspace");
  require(personal ? state.account->has_personal : state.account->has_company,
          "This workspace is not available for your Zelto ID");
  // Without an authorization even a switch to the same workspace goes through, and sign_up_company
  // relies on that to load the account anew.
  if (state.authorization && state.account->personal == personal) return std::nullopt;
  state.prefer_personal_workspace = personal;
  // Operations that run under the old workspace must not go on under the new one.
  cancel_account_operations(state.operations);
  state.authorization.reset();
  return current_sign_in(state);
}

// False both when the service knows no identity and when it knows only a personal one.
async::Awaitable<bool> belongs_to_company(const SignIn& sign_in) {
  const auto identity =
      co_await backend::resolve_staff_identity(sign_in.service->data, sign_in.tokens.access_token, false);
  co_return identity && !identity->is_personal();
}

}  // namespace

async::Awaitable<> switch_account_workspace(std::shared_ptr<Account> account, bool personal) {
  const auto gate = co_await account->gate.lock();
  // The state lock lasts to the end of this statement, so it is free again when the account is
  // loaded.
  auto sign_in = leave_workspace(*co_await account->state.lock(), personal);
  if (sign_in) co_await load_account_state(account, *std::move(sign_in));
}

async::Awaitable<> create_personal_account(std::shared_ptr<Account> account, SecretText name) {
  const std::string_view checked_name = display_name(name);
  {
    // This block ends before the switch below, which takes the gate itself and would otherwise
    // wait for its own caller.
    const auto gate = co_await account->gate.lock();
    SignIn sign_in;
    {
      const auto state = co_await account->state.lock();
      require(state->phase == Phase::authenticated && state->account && !state->account->has_personal,
              "A personal space is already available for this Zelto ID");
      sign_in = current_sign_in(*state);
    }
    co_await request_personal_account(sign_in, checked_name);
    const auto state = co_await account->state.lock();
    state->check_generation(sign_in.generation);
    // leave_workspace refuses a personal workspace until this is set.
    if (state->account) state->account->has_personal = true;
  }
  co_await switch_account_workspace(account, true);
}

async::Awaitable<> complete_account_setup(std::shared_ptr<Account> account, SecretText name) {
  const auto gate = co_await account->gate.lock();
  const std::string_view checked_name = display_name(name);
  SignIn sign_in;
  {
    const auto state = co_await account->state.lock();
    // In this phase the sign-in has no Remote account yet, so only the expiry limits how long the
    // setup may take.
    require(state->phase == Phase::profile_setup && account_unix_time_now(account->clock) < state->authorization_expiry,
            "Verify your Zelto ID again before setting up Remote");
    sign_in = current_sign_in(*state);
  }
  const Uuid profile = co_await request_personal_account(sign_in, checked_name);
  const auto identity = co_await load_account_state(account, std::move(sign_in));
  // The account that was loaded must be the one just created, not merely some personal one.
  require(identity && identity->is_personal() && identity->profile == profile,
          "Remote account could not be verified; sign in again");
}

// The callback runs under the gate but without the state lock. Its failure is held back until it
// is clear whether the company exists; if it does, the state is brought up to date first and the
// failure is thrown at the end.
async::Awaitable<> sign_up_company(std::shared_ptr<Account> account,
                                   std::function<async::Awaitable<>(const SignIn& sign_in)> create) {
  std::optional<backend::SaasError> failure;
  bool has_profile;
  {
    const auto gate = co_await account->gate.lock();
    SignIn sign_in;
    {
      const auto state = co_await account->state.lock();
      const auto& person = state->account;
      // People who are signed in must have neither a company nor staff rank; those still in
      // profile setup pass without this check.
      const bool has_none = state->phase == Phase::authenticated && person && !person->has_company && !person->staff;
      require(has_none || state->phase == Phase::profile_setup, "This Zelto ID already belongs to a company");
      require(account_unix_time_now(account->clock) < state->authorization_expiry,
              "Verify your Zelto ID again before creating a company");
      sign_in = current_sign_in(*state);
    }
    try {
      co_await create(sign_in);
    } catch (const backend::SaasError& error) {
      // Kept for later, because co_await is not allowed inside a catch block.
      failure = error;
    }
    // When only the answer was lost, the company is there all the same.
    if (failure && !co_await belongs_to_company(sign_in)) throw *failure;
    {
      const auto state = co_await account->state.lock();
      state->check_generation(sign_in.generation);
      if (state->account) state->account->has_company = true;
      // Decides the way on: an authenticated person switches after the gate is released, while one
      // in profile setup is loaded here, since leave_workspace accepts only the authenticated
      // phase.
      has_profile = state->phase == Phase::authenticated;
      state->authorization.reset();  // the company before may have been deleted
    }
    if (!has_profile) co_await load_account_state(account, std::move(sign_in));
  }
  if (has_profile) co_await switch_account_workspace(account, false);
  if (failure) throw *failure;
}

async::Awaitable<> notice_deleted_company(std::shared_ptr<Account> account) {
  SignIn sign_in;
  {
    const auto state = co_await account->state.lock();
    if (!state->account || state->account->staff) co_return;
    sign_in = current_sign_in(*state);
  }
  const bool has_company = co_await belongs_to_company(sign_in);
  bool has_home;
  {
    const auto state = co_await account->state.lock();
    // Gives up quietly when the person has signed out or changed during the request, since the
    // answer is about somebody else.
    if (state->generation != sign_in.generation || !state->account) co_return;
    state->account->has_company = has_company;
    // With the company gone and a personal space at hand there is somewhere to go. Without one the
    // flag is still corrected, but no switch is tried.
    has_home = !has_company && state->account->has_personal;
  }
  // In a workspace that is gone the next renewal would end the sign-in.
  if (has_home) co_await failure_of(switch_account_workspace(account, true));
}

async::Awaitable<std::string> company_settings_url(std::shared_ptr<Account> account, Uuid company) {
  SignIn sign_in;
  {
    const auto state = co_await account->state.lock();
    require(state->phase == Phase::authenticated && account_unix_time_now(account->clock) < state->authorization_expiry,
            "Sign in with Zelto ID to manage a company");
    sign_in = current_sign_in(*state);
  }
  const auto companies = co_await rpc_remote_my_company_administration(*sign_in.service, sign_in.tokens.access_token);
  const auto state = co_await account->state.lock();
  const bool is_theirs =
      std::ranges::find(companies, company, &backend::CompanyAdministration::company_id) != companies.end();
  // The phase and the expiry are checked again, because the sign-in may have ended or run out
  // while the service was answering.
  require(is_theirs && state->generation == sign_in.generation && state->phase == Phase::authenticated &&
              account_unix_time_now(account->clock) < state->authorization_expiry,
          "Company administration is unavailable for this account");
  co_return deployment().web_console + "/clients/" + company.text();
}

}  // namespace zelto::account
