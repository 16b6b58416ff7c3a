#include <gtest/gtest.h>

#include <fmt/format.h>

#include "backend/assistant_records.hpp"
#include "backend/company_device_records.hpp"
#include "backend/company_records.hpp"
#include "backend/device_admin_records.hpp"
#include "backend/enrollment_records.hpp"
#include "backend/error_records.hpp"
#include "backend/identity_records.hpp"
#include "backend/person_records.hpp"
#include "backend/staff_records.hpp"

namespace zelto::backend {
namespace {

/// The text with a UUID in the place of each "#".
std::string with_ids(std::string_view text) {
  std::string filled;
  for (const char c : text) filled += c == '#' ? "\"00000000-0000-4000-8000-00000000000a\"" : std::string(1, c);
  return filled;
}

/// What the record writes again, or "refused".
template <class T>
std::string read(std::string_view body) {
  const auto record = json::try_read<T>(body);
  return record ? std::string(json::write(*record).view()) : "refused";
}

struct Case {
  std::string (*read)(std::string_view body);
  std::string body;
  std::string written;
};

TEST(Records, each_keeps_its_own_rules) {
  const std::string signature(128, 'a');
  const std::string upper_signature(128, 'A');
  const std::string removal = R"({"device":#,"connection_id":1,"generation":2,"issued_at":3,"signature":")";
  const std::string invite = R"([#,"a@b","member","1","2")";
  const Case cases[] = {
      {read<Tokens>, R"({"user":{},"access_token":"a","refresh_token":"b","expires_in":0})",
       R"({"access_token":"a","refresh_token":"b","expires_in":0})"},
      {read<Tokens>, R"({"access_token":"a","refresh_token":"b","expires_in":-1})", "refused"},
      {read<User>, R"([#])", R"({"id":#,"factors":[]})"},
      {read<User>, R"({"id":#,"factors":null})", "refused"},
      {read<IdentitySettings>, "[]", R"({"external":{}})"},
      {read<IdentitySettings>, R"({"external":{"a":true,"a":false}})", R"({"external":{"a":false}})"},
      {read<IdentitySettings>, R"({"external":{"a":1}})", "refused"},
      {read<Claims>, R"({"sub":#,"role":"authenticated","exp":1.7e9})", "refused"},
      {read<PersonalAccount>, "{}", R"({"profile_id":null,"display_name":null})"},

      {read<EnrollmentRow>, R"([#,1,2,"\\x",null])",
       R"({"device_id":#,"connection_id":1,"generation":2,"public_key":"\\x","revoked_at":null})"},
      {read<EnrollmentRow>, R"([#,1,2,"\\x"])", "refused"},
      {read<EnrollmentLookupRow>, R"({"device_id":#,"connection_id":1,"devices":null})", "refused"},
      {read<SelfRemoval>, removal + upper_signature + "\"}", removal + signature + "\"}"},
      {read<SelfRemoval>, removal + signature.substr(2) + "\"}", "refused"},

      {read<ApiError>, "{}", R"({"code":null,"message":null})"},
      {read<ApiError>, R"([null,"b"])", R"({"code":null,"message":"b"})"},
      {read<ApiError>, R"(["a"])", "refused"},
      {read<AdminApiError>, R"(["a"])", "refused"},

      {read<SaasTenant>, R"([#,#,"","","","",""])", "refused"},
      {read<SaasInvite>, invite + "]",
       R"({"id":#,"email":"a@b","role":"member","created_at":"1","expires_at":"2","mail_state":null,)"
       R"("mail_sent_at":null,"mail_locale":null,"mail_sends":null})"},
      {read<SaasInvite>, R"([#,"a@b","member","1"])", "refused"},
      {read<SaasGroup>, R"({"group_id":#,"name":"","devices":-5,"technicians":[]})",
       R"({"group_id":#,"name":"","devices":-5,"technicians":[]})"},

      {read<AdminDevice>, R"([#])",
       R"({"device_id":#,"connection_id":null,"name":"","os":"","company_id":null,"company_name":null,)"
       R"("company_kind":null,"tenant_id":null,"group_id":null,"group_name":null,"note":null,"favorite":null,)"
       R"("unattended_setting":null,"unattended_default":null,"unattended_allowed":null,"status":null,)"
       R"("last_seen":null,"online_since":null,"app_version":null,"platform":null,"version_seen_at":null,)"
       R"("owner_id":null,"owner_name":null,"enrolled_at":null,"updated_at":null,"can_admin":null})"},
      {read<AdminDevice>, R"({"device_id":#,"name":null})", "refused"},
      {read<AdminRemoved>, R"([true,#])", R"({"removed":true,"device_id":#,"connection_id":null})"},
      {read<AdminGrant>, R"([#])",
       R"({"user_id":#,"name":null,"role":null,"granted_by":null,"granted_at":null,"source":null})"},

      {read<Reply>, R"({"model":"m","message":{"role":"assistant","content":"yes"}})",
       R"({"message":{"content":"yes"}})"},
      {read<Tags>, R"({"models":[{"name":"a"},{}]})", "refused"},
  };
  for (const auto& [read, body, written] : cases) EXPECT_EQ(read(with_ids(body)), with_ids(written)) << body;
}

TEST(Records, a_personal_device_holds_its_enrolment_in_the_same_object) {
  const std::string enrollment = R"("device_id":#,"connection_id":1,"generation":2,"public_key":"k")";
  const auto names = [](const std::string& members) {
    std::string text;
    const auto devices =
        try_decode<std::vector<PersonalDevice>>(decode_personal_device_rows, as_bytes(with_ids(members)));
    if (!devices) return std::string("refused");
    for (const auto& device : *devices) text += fmt::format("{} {} ", device.enrollment.connection_id, device.name);
    return text;
  };
  EXPECT_EQ(
      names("[{" + enrollment + R"(,"name":"a","more":[{}],"os":"linux"},{"os":"","name":"b",)" + enrollment + "}]"),
      "1 a 1 b ");
  EXPECT_EQ(names("[{" + enrollment + R"(,"name":"a"}])"), "refused");
  EXPECT_EQ(names("[{" + enrollment + "," + enrollment + R"(,"name":"a","os":"linux"}])"), "refused");
  EXPECT_EQ(names(R"([[#,1,2,"k",null,"a","linux"]])"), "refused");
}

}  // namespace
}  // namespace zelto::backend
