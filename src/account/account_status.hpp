/*
 * Defines what the application gets to know about the sign-in, together with the JSON form of each
 * record. A SignInStatus is a copy put together under the state lock, so it does not change after
 * it was handed out. It carries the phase and a sentence, and, when there are any, the summary of
 * the person and the factors to confirm.
 */
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/awaitable.hpp"
#include "backend/identity_records.hpp"
#include "backend/person_records.hpp"
#include "base/json.hpp"

namespace zelto::account {

// Only declared, because account_state.hpp includes this header for Phase and AccountSummary;
// including it here would close a circle.
struct Account;

// A new browser sign-in begins only from signed_out or error. The phase error does not prove that
// nobody is signed in: with tokens still present, has_person() holds.
enum class Phase {
  signed_out,
  starting,
  waiting_browser,
  verifying,
  mfa_required,
  profile_setup,
  authenticated,
  error,
};
// A new phase needs its word here too, since the list is separate from the enum.
constexpr auto json_words(json::Tag<Phase>) {
  return json::words<Phase>({{"signed_out", Phase::signed_out},
                             {"starting", Phase::starting},
                             {"waiting_browser", Phase::waiting_browser},
                             {"verifying", Phase::verifying},
                             {"mfa_required", Phase::mfa_required},
                             {"profile_setup", Phase::profile_setup},
                             {"authenticated", Phase::authenticated},
                             {"error", Phase::error}});
}

/// The signed-in person in the workspace of the moment.
struct AccountSummary {
  bool remembered = false;
  bool has_company = false;
  bool has_personal = false;
  Uuid profile;
  std::optional<Uuid> organization;
  bool staff = false;
  bool personal = false;
  std::optional<std::string> display_name;
  std::vector<backend::CompanyAdministration> companies;
};
// The keys are written out, so renaming a member does not change the JSON, and a new member stays
// out of it until it is added here.
constexpr auto json_record(json::Tag<AccountSummary>) {
  using T = AccountSummary;
  return json::record(json::field("remembered", &T::remembered), json::field("has_company", &T::has_company),
                      json::field("has_personal", &T::has_personal), json::field("profile", &T::profile),
                      json::field("organization", &T::organization), json::field("staff", &T::staff),
                      json::field("personal", &T::personal), json::field("display_name", &T::display_name),
                      json::field("companies", &T::companies));
}

/// What the application shows of the sign-in.
struct SignInStatus {
  Phase phase = Phase::signed_out;
  std::string message;
  std::optional<AccountSummary> account;
  std::vector<backend::Factor> factors;
};
constexpr auto json_record(json::Tag<SignInStatus>) {
  return json::record(json::field("phase", &SignInStatus::phase), json::field("message", &SignInStatus::message),
                      json::field("account", &SignInStatus::account), json::field("factors", &SignInStatus::factors));
}

// Looking can change the state: when tokens are present, their authorization has run out and
// nothing renews the sign-in, this call revokes it and sets the phase to error before it answers.
async::Awaitable<SignInStatus> read_account_status(std::shared_ptr<Account> account);

/// Whether this run of the engine began with a sign-in of an earlier one.
async::Awaitable<bool> remembered_sign_in_flag(std::shared_ptr<Account> account);

}  // namespace zelto::account
