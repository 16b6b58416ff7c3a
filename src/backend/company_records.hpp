#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "backend/record_codec.hpp"

// Companies and the people in them. Times, roles, plans and states are passed on as the service words them.
namespace zelto::backend {

/// A company of the signed-in person.
struct SaasTenant {
  Uuid tenant_id;
  Uuid organization_id;
  std::string name;
  std::string slug;
  std::string role;
  std::string plan;
  std::string status;
  std::optional<std::string> trial_ends_at;
};
constexpr auto json_record(json::Tag<SaasTenant>) {
  using T = SaasTenant;
  return json::record(json::field("tenant_id", &T::tenant_id), json::field("organization_id", &T::organization_id),
                      json::field("name", &T::name), json::field("slug", &T::slug), json::field("role", &T::role),
                      json::field("plan", &T::plan), json::field("status", &T::status),
                      json::field("trial_ends_at", &T::trial_ends_at));
}

/// A company that was just made.
struct SaasSignup {
  Uuid tenant_id;
  Uuid organization_id;
  std::string slug;
  std::string plan;
  std::string status;
  std::optional<std::string> trial_ends_at;
};
constexpr auto json_record(json::Tag<SaasSignup>) {
  using T = SaasSignup;
  return json::record(json::field("tenant_id", &T::tenant_id), json::field("organization_id", &T::organization_id),
                      json::field("slug", &T::slug), json::field("plan", &T::plan), json::field("status", &T::status),
                      json::field("trial_ends_at", &T::trial_ends_at));
}

struct SaasMember {
  Uuid user_id;
  std::string name;
  std::string email;
  std::string role;
  std::string created_at;
};
constexpr auto json_record(json::Tag<SaasMember>) {
  using T = SaasMember;
  return json::record(json::field("user_id", &T::user_id), json::field("name", &T::name),
                      json::field("email", &T::email), json::field("role", &T::role),
                      json::field("created_at", &T::created_at));
}

/// An invitation that nobody has accepted yet, and what became of its mail.
struct SaasInvite {
  Uuid id;
  std::string email;
  std::string role;
  std::string created_at;
  std::string expires_at;
  std::optional<std::string> mail_state;
  std::optional<std::string> mail_sent_at;
  std::optional<std::string> mail_locale;
  std::optional<std::int32_t> mail_sends;
};
constexpr auto json_record(json::Tag<SaasInvite>) {
  using T = SaasInvite;
  return json::record(json::field("id", &T::id), json::field("email", &T::email), json::field("role", &T::role),
                      json::field("created_at", &T::created_at), json::field("expires_at", &T::expires_at),
                      json::field("mail_state", &T::mail_state, json::defaulted),
                      json::field("mail_sent_at", &T::mail_sent_at, json::defaulted),
                      json::field("mail_locale", &T::mail_locale, json::defaulted),
                      json::field("mail_sends", &T::mail_sends, json::defaulted));
}

/// A link by which computers join a company; its token is told only once, when it is made.
struct SaasDeployLink {
  Uuid id;
  std::string label;
  std::optional<Uuid> group_id;
  std::string created_at;
  std::string expires_at;
  std::int32_t max_uses = 0;
  std::int32_t uses = 0;
  std::optional<std::string> revoked_at;
};
constexpr auto json_record(json::Tag<SaasDeployLink>) {
  using T = SaasDeployLink;
  return json::record(json::field("id", &T::id), json::field("label", &T::label), json::field("group_id", &T::group_id),
                      json::field("created_at", &T::created_at), json::field("expires_at", &T::expires_at),
                      json::field("max_uses", &T::max_uses), json::field("uses", &T::uses),
                      json::field("revoked_at", &T::revoked_at));
}

inline constexpr Decoder<std::vector<SaasTenant>> decode_saas_tenant_rows = json::read;
inline constexpr Decoder<SaasSignup> decode_saas_signup = json::read;
inline constexpr Decoder<std::vector<SaasMember>> decode_saas_member_rows = json::read;
inline constexpr Decoder<std::vector<SaasInvite>> decode_saas_invite_rows = json::read;
inline constexpr Decoder<std::vector<SaasDeployLink>> decode_saas_deploy_link_rows = json::read;

inline constexpr Encoder<SaasTenant> encode_saas_tenant = append_record;
inline constexpr Encoder<SaasSignup> encode_saas_signup = append_record;
inline constexpr Encoder<SaasMember> encode_saas_member = append_record;
inline constexpr Encoder<SaasInvite> encode_saas_invite = append_record;
inline constexpr Encoder<SaasDeployLink> encode_saas_deploy_link = append_record;

}  // namespace zelto::backend
