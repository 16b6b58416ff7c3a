#pragma once

#include <optional>
#include <string>
#include <vector>

#include "backend/record_codec.hpp"

// Who a signed-in person is for the data service.
namespace zelto::backend {

struct Profile {
  Uuid id;
  Uuid auth_user_id;  // of the identity service
  std::optional<Uuid> organization_id;
  bool is_active = false;
  std::string role;
};
constexpr auto json_record(json::Tag<Profile>) {
  return json::record(json::field("id", &Profile::id), json::field("auth_user_id", &Profile::auth_user_id),
                      json::field("organization_id", &Profile::organization_id),
                      json::field("is_active", &Profile::is_active), json::field("role", &Profile::role));
}

struct Organization {
  Uuid id;
  bool is_active = false;
};
constexpr auto json_record(json::Tag<Organization>) {
  return json::record(json::field("id", &Organization::id), json::field("is_active", &Organization::is_active));
}

/// The account of a person without a company. Both members, or none when there is no such account yet.
struct PersonalAccount {
  std::optional<Uuid> profile_id;
  std::optional<std::string> display_name;
};
constexpr auto json_record(json::Tag<PersonalAccount>) {
  return json::record(json::field("profile_id", &PersonalAccount::profile_id),
                      json::field("display_name", &PersonalAccount::display_name));
}

/// A company that the person looks after.
struct CompanyAdministration {
  Uuid company_id;
  std::string company_name;

  bool operator==(const CompanyAdministration&) const = default;
};
constexpr auto json_record(json::Tag<CompanyAdministration>) {
  return json::record(json::field("company_id", &CompanyAdministration::company_id),
                      json::field("company_name", &CompanyAdministration::company_name));
}

inline constexpr Decoder<std::vector<Profile>> decode_profile_rows = json::read;
inline constexpr Decoder<std::vector<Organization>> decode_organization_rows = json::read;
inline constexpr Decoder<std::vector<PersonalAccount>> decode_personal_account_rows = json::read;
inline constexpr Decoder<std::vector<CompanyAdministration>> decode_company_administration_rows = json::read;

}  // namespace zelto::backend
