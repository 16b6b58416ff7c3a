#include <gmock/gmock.h>

#include <regex>

#include "sign_in.hpp"

// Each command that asks the services for the signed-in person: what it sends, and what it makes of the answer.
namespace zelto::test {
namespace {

/// In these tables "@7" stands for a whole UUID that ends in 7, and "#61#" for as many characters.
std::string filled_in(std::string_view text) {
  std::string result =
      std::regex_replace(std::string(text), std::regex("@(\\d)"), "00000000-0000-4000-8000-00000000000$1");
  for (std::smatch found; std::regex_search(result, found, std::regex("#(\\d+)#"));) {
    std::string characters;
    for (int i = 0; i < std::stoi(found[1]); ++i) characters += "\u00e9";
    result = found.prefix().str() + characters + found.suffix().str();
  }
  return result;
}

struct Exchange {
  const char* command;
  const char* arguments;
  const char* target;  // of the request; a name is that of a procedure
  const char* body;    // none for what is only read
  const char* reply;
  const char* answer = nullptr;  // none when it is the reply itself
};

constexpr const char* tenant = R"({"tenant":"@1"})";
constexpr const char* admin_device =
    R"({"device_id":"@3","connection_id":null,"name":"Desk","os":"linux","company_id":null,"company_name":null,)"
    R"("company_kind":null,"tenant_id":null,"group_id":null,"group_name":null,"note":null,"favorite":null,)"
    R"("unattended_setting":null,"unattended_default":null,"unattended_allowed":null,"status":null,"last_seen":null,)"
    R"("online_since":null,"app_version":null,"platform":null,"version_seen_at":null,"owner_id":null,)"
    R"("owner_name":null,"enrolled_at":null,"updated_at":null,"can_admin":null})";
constexpr const char* admin_device_reply = R"({"device_id":"@3","os":"linux","name":"Desk","new":[1]})";

const Exchange exchanges[] = {
    // Companies and people.
    {"saas_my_tenants", "{}", "remote_saas_my_tenants", "{}",
     R"([{"tenant_id":"@1","organization_id":"@2","name":"A","slug":"a","role":"r","plan":"p","status":"s",)"
     R"("trial_ends_at":null}])"},
    {"saas_tenant_overview", tenant, "remote_saas_tenant_overview", tenant, R"({"b":1, "a":[null]})",
     R"({"a":[null],"b":1})"},
    {"saas_terms_status", tenant, "remote_saas_terms_status", tenant, "true"},
    {"saas_rename_tenant", R"({"name":" A B ","tenant":"@1"})", "remote_saas_rename_tenant",
     R"({"company_name":"A B","tenant":"@1"})", R"("A B")"},
    {"saas_delete_company", R"({"name":" A ","tenant":"@1"})", "remote_saas_delete_company",
     R"({"confirm_name":"A","tenant":"@1"})", "null"},
    {"saas_delete_my_account", R"({"email":" a@b "})", "remote_saas_delete_my_account", R"({"confirm_email":"a@b"})",
     "{}"},
    {"saas_members", tenant, "remote_saas_members", tenant,
     R"([{"user_id":"@4","name":"M","email":"m@x","role":"admin","created_at":"t"}])"},
    {"saas_set_member_role", R"({"tenant":"@1","member":"@4","role":"owner"})", "remote_saas_set_member_role",
     R"({"member":"@4","member_role":"owner","tenant":"@1"})", "true"},
    {"saas_remove_member", R"({"tenant":"@1","member":"@4"})", "remote_saas_remove_member",
     R"({"member":"@4","tenant":"@1"})", "false"},
    {"saas_invite_member", R"({"tenant":"@1","email":" a@b ","role":"member","locale":"DE_ch"})",
     "remote_saas_invite_member", R"({"invitee_email":"a@b","locale":"de","member_role":"member","tenant":"@1"})",
     R"("@5")"},
    {"saas_invites", tenant, "remote_saas_invites", tenant,
     R"([{"id":"@5","email":"a@b","role":"member","created_at":"t","expires_at":"t"}])",
     R"([{"id":"@5","email":"a@b","role":"member","created_at":"t","expires_at":"t","mail_state":null,)"
     R"("mail_sent_at":null,"mail_locale":null,"mail_sends":null}])"},
    {"saas_resend_invite", R"({"tenant":"@1","invite":"@5","locale":"es"})", "remote_saas_resend_invite",
     R"({"invite":"@5","locale":null,"tenant":"@1"})", "true"},
    {"saas_revoke_invite", R"({"tenant":"@1","invite":"@5"})", "remote_saas_revoke_invite",
     R"({"invite":"@5","tenant":"@1"})", "true"},
    {"saas_deploy_links", tenant, "remote_saas_deploy_links", tenant, "[]"},
    {"saas_revoke_deploy_link", R"({"tenant":"@1","link":"@6"})", "remote_saas_revoke_deploy_link",
     R"({"link":"@6","tenant":"@1"})", "true"},

    // A company's devices.
    {"saas_devices", R"({"tenant":"@1","search":" \t"})", "remote_saas_devices",
     R"({"in_group":null,"search":null,"tenant":"@1"})", "[]"},
    {"saas_devices", R"({"tenant":"@1","search":" Désk ","group":"@2"})", "remote_saas_devices",
     R"({"in_group":"@2","search":"Désk","tenant":"@1"})",
     R"([{"device_id":"@3","name":"Desk","os":"linux","group_id":null,"group_name":null,"connection_id":1,)"
     R"("generation":18446744073709551615,"enrolled_at":null,"revoked":null,"added_via":null}])"},
    {"saas_rename_device", R"({"tenant":"@1","device":"@3","name":" Desk "})", "remote_saas_rename_device",
     R"({"device":"@3","device_name":"Desk","tenant":"@1"})", R"("Desk")"},
    {"saas_move_device", R"({"tenant":"@1","device":"@3"})", "remote_saas_move_device",
     R"({"device":"@3","tenant":"@1","to_group":null})", "true"},
    {"saas_remove_device", R"({"tenant":"@1","device":"@3"})", "remote_saas_remove_device",
     R"({"device":"@3","tenant":"@1"})", "true"},
    {"saas_groups", tenant, "remote_saas_groups", tenant,
     R"([{"group_id":"@2","name":"G","devices":-1,"technicians":["@4"]}])"},
    {"saas_create_group", R"({"tenant":"@1","name":"G"})", "remote_saas_create_group",
     R"({"group_name":"G","tenant":"@1"})", R"("@2")"},
    {"saas_rename_group", R"({"tenant":"@1","group":"@2","name":"G"})", "remote_saas_rename_group",
     R"({"group_name":"G","target":"@2","tenant":"@1"})", "true"},
    {"saas_delete_group", R"({"tenant":"@1","group":"@2"})", "remote_saas_delete_group",
     R"({"target":"@2","tenant":"@1"})", "true"},
    {"saas_set_group_access", R"({"tenant":"@1","group":"@2","technicians":["@5","@4"]})",
     "remote_saas_set_group_access", R"({"target":"@2","technicians":["@5","@4"],"tenant":"@1"})", "-2147483648"},
    {"saas_device_presence", tenant, "remote_saas_device_presence", tenant,
     R"([{"device_id":"@3","connection_id":null,"status":"offline","last_seen":null,"online_since":null,)"
     R"("checked_at":null}])"},
    {"saas_set_favorite", R"({"tenant":"@1","device":"@3","favorite":true})", "remote_saas_set_favorite",
     R"({"device":"@3","favorite":true,"tenant":"@1"})", "true"},
    {"saas_favorites", tenant, "remote_saas_favorites", tenant, R"([{"device_id":"@3","created_at":"t"}])"},
    {"saas_recent_devices", tenant, "remote_saas_recent_devices", R"({"max_count":10,"tenant":"@1"})",
     R"([{"device_id":"@3","last_connected_at":"t"}])"},
    {"saas_recent_devices", R"({"tenant":"@1","maxCount":50})", "remote_saas_recent_devices",
     R"({"max_count":50,"tenant":"@1"})", "[]"},
    {"saas_session_report", R"({"tenant":"@1","from":" 2026-01-02T08:00:00+01:00 ","to":" ","device":"@3"})",
     "remote_saas_session_report",
     R"({"device":"@3","from_at":"2026-01-02T08:00:00+01:00","technician":null,"tenant":"@1","to_at":null})",
     R"([{"session_id":"@7","technician_id":null,"technician_name":null,"technician_email":null,"device_id":"@3",)"
     R"("device_name":"Desk","connection_id":1,"started_at":"t","ended_at":null,"duration_seconds":-1,"kind":"k",)"
     R"("colleague":false,"note":null}])"},
    {"saas_session_note", R"({"tenant":"@1","note":"\r\na\r\n\tb ","connection":999999999})",
     "remote_saas_session_note", R"({"connection":999999999,"note":"a\n\tb","session":null,"tenant":"@1"})", R"("@7")"},

    // Devices as an administrator sees them.
    {"remote_admin_devices", R"({"search":" a ","company":"@2"})", "remote_admin_devices",
     R"({"company":"@2","search":"a"})", "[]"},
    {"remote_admin_rename_device", R"({"device":"@3","device_name":" Desk ","expected_update":" t "})",
     "remote_admin_rename_device", R"({"device":"@3","device_name":"Desk","expected_update":" t "})",
     admin_device_reply, admin_device},
    {"remote_admin_move_device", R"({"device":"@3","group_id":"@2","group_name":"  "})", "remote_admin_move_device",
     R"({"device":"@3","group_id":"@2","group_name":null})", admin_device_reply, admin_device},
    {"remote_admin_set_device_note", R"({"device":"@3","note":" a\n\tb "})", "remote_admin_set_device_note",
     R"({"device":"@3","note":"a\n\tb"})", admin_device_reply, admin_device},
    {"remote_admin_set_device_favorite", R"({"device":"@3","favorite":false})", "remote_admin_set_device_favorite",
     R"({"device":"@3","favorite":false})", "false"},
    {"remote_admin_set_device_unattended", R"({"device":"@3","setting":"on"})", "remote_admin_set_device_unattended",
     R"({"device":"@3","setting":"on"})", admin_device_reply, admin_device},
    {"remote_admin_remove_device", R"({"device":"@3","confirmConnectionId":100000000})", "remote_admin_remove_device",
     R"({"confirm_connection_id":100000000,"device":"@3"})", R"({"removed":true,"device_id":"@3"})",
     R"({"removed":true,"device_id":"@3","connection_id":null})"},
    {"remote_admin_unattended_grants", R"({"device":"@3"})", "remote_admin_unattended_grants", R"({"device":"@3"})",
     R"([{"user_id":"@4","name":"M","role":null,"granted_by":null,"granted_at":null,"source":null}])"},
    {"remote_admin_set_unattended_grant", R"({"device":"@3","user":"@4","granted":true})",
     "remote_admin_set_unattended_grant", R"({"device":"@3","granted":true,"user":"@4"})", "true"},

    // What the staff does, and what anybody does with devices.
    {"remote_devices", R"({"after":200000001,"search":"5%"})",
     "/rest/v1/remote_device_enrollments?select=device_id%2Cconnection_id%2Cgeneration%2Cdevices%21inner%28id%2Cname%2C"
     "os%29&revoked_at=is.null&order=connection_id.asc&limit=51&connection_id=gt.200000001&"
     "devices.name=ilike.*5%5C%25*",
     nullptr, "[]", R"({"devices":[],"next":null})"},
    {"enrollment_devices", R"({"after":"@1","search":"*_"})",
     "/rest/v1/devices?select=id%2Cname%2Cos&order=id.asc&limit=51&id=gt.@1&name=ilike.*%5C*%5C_*", nullptr,
     R"([{"id":"@3","name":"Desk","os":"linux"}])",
     R"({"devices":[{"id":"@3","name":"Desk","os":"linux"}],"next":null})"},
    {"enrollment_companies", "{}", "/rest/v1/rpc/remote_enrollment_companies", nullptr,
     R"([{"client_id":"@2","client_name":"A"}])"},
    {"staff_device_settings", R"({"device":"@3","name":" Desk "})", "remote_staff_device_settings",
     R"({"device_name":" Desk ","expected_update":null,"target":"@3","target_client":null})",
     R"({"name":"Desk","updated_at":"t","current_company":"A","companies":[]})"},
    {"add_this_device", R"({"company":"@2","name":" Desk "})", "remote_add_device",
     R"({"device_name":"Desk","device_os":"windows","target_client":"@2"})", R"("@3")"},
    {"quick_phone_claim", R"({"host":300000001})", "remote_quick_phone_claim", R"({"connection":300000001})", "false"},
    {"save_connected_device",
     R"({"connection_id":200000001,"device_name":" D ","company_name":"C","user_name":"U","target_client":"x"})",
     "remote_save_connected_device",
     R"({"company_name":"C","device_name":"D","target_client":null,"target_connection_id":200000001,"user_name":"U"})",
     R"({"saved":true})"},
    {"ticket_note", R"({"ticket":" T-1 ","note":" a "})", "remote_ticket_note",
     R"({"note":" a ","remote_id":null,"ticket":"T-1"})", R"({"ticket_number":"T-1","title":"Printer"})",
     "\"T-1 \u00b7 Printer\""},
    {"rollout_list", R"({"company":"@2"})", "remote_rollout_tokens", R"({"target_client":"@2"})",
     R"([{"id":"@6","label":"L","created_at":"t","expires_at":"t","max_uses":1,"uses":0,"revoked_at":null}])"},
    {"rollout_revoke", R"({"id":"@6"})", "remote_revoke_rollout_token", R"({"token_id":"@6"})", "false"},
    {"meeting_create", "{}", "/meet/api/rooms", R"({"title":"Zelto Remote session"})",
     R"({"room":"ab12-cd34-ef56","host":"https://localhost:9443/meet/#x"})",
     R"({"host":"https://localhost:9443/meet/#x","invite":"https://localhost:9443/meet/#ab12-cd34-ef56",)"
     R"("room":"ab12-cd34-ef56"})"},
};

class Administration : public SignIn {
protected:
  Result call(const char* command, std::string_view arguments) const {
    return Interface::call(command, filled_in(arguments).c_str());
  }

  static std::string path_of(std::string_view target) {
    const std::string path = target.starts_with('/') ? std::string(target) : "/rest/v1/rpc/" + std::string(target);
    return filled_in(path);
  }
};

TEST_F(Administration, asks_exactly_what_it_is_told) {
  sign_in_staff();
  for (const Exchange& each : exchanges) {
    const std::string target = path_of(each.target);
    const auto fault = json::object({{"unheard", true}, {"body", filled_in(each.reply)}});
    spoil(target.substr(0, target.find('?')), json::write(fault));
    EXPECT_EQ(call(each.command, each.arguments),
              Result(0, filled_in(each.answer == nullptr ? each.reply : each.answer)))
        << each.command << each.arguments;
    const std::string request = requests().back();
    EXPECT_EQ(request.substr(0, request.find(" HTTP")), (each.body == nullptr ? "GET " : "POST ") + target);
    EXPECT_EQ(request.substr(request.find("\r\n\r\n") + 4), filled_in(each.body == nullptr ? "" : each.body));
  }
}

/// These go on with what they get, so a service that answers nothing shows what they send.
TEST_F(Administration, registers_this_computer_by_its_key) {
  const auto key = json::read<json::Value>(ask("open_device_identity", R"({"create":true})"))["public_key"];
  const std::string material = R"("key_material":"\\x)" + std::string(*key.text()) + '"';
  const std::string unavailable = "Zelto Remote is unavailable. Please try again.";
  const std::tuple<const char*, const char*, const char*, std::string, std::string> cases[] = {
      {"enroll_this_device", R"({"device":"@3","confirmed":true})", "remote_enroll_device",
       "{" + material + R"(,"target":"@3"})",
       "Enrollment could not be confirmed. Existing keys are never replaced; check the selected device record and "
       "refresh its enrollment status."},
      {"saas_add_this_device", R"({"tenant":"@1","name":" Desk "})", "remote_saas_add_this_device",
       R"({"device_name":"Desk","device_os":"windows","in_group":null,)" + material + R"(,"tenant":"@1"})",
       unavailable},
      {"saas_create_deploy_link", R"({"tenant":"@1","label":" L ","days":365,"computers":10000,"group":"@2"})",
       "remote_saas_create_deploy_link",
       R"({"computers":10000,"in_group":"@2","link_label":"L","tenant":"@1","valid_days":365})", unavailable},
      {"rollout_create", R"({"company":"@2","label":" L ","days":1,"computers":1})", "remote_create_rollout_token",
       R"({"computers":1,"target_client":"@2","token_label":"L","valid_days":1})",
       "The rollout token could not be created"},
  };
  sign_in_staff();
  const auto last_body = [&] {
    const std::string request = requests().back();
    return request.substr(request.find("\r\n\r\n") + 4);
  };
  for (const auto& [command, arguments, procedure, body, sentence] : cases) {
    spoil(path_of(procedure), R"({"unheard":true,"body":"null"})");
    EXPECT_EQ(call(command, arguments), Result(1, sentence));
    EXPECT_EQ(last_body(), filled_in(body)) << command;
  }

  ask("account_cancel");
  EXPECT_EQ(sign_in("pia@example.com"), "authenticated");
  spoil(path_of("remote_register_personal_device"), R"({"unheard":true,"body":"null"})");
  EXPECT_EQ(ask("register_personal_device", R"({"name":" Desk "})"),
            "Could not register this device. Check the device name and account, then try again.");
  const std::string body = last_body();
  EXPECT_TRUE(body.starts_with(R"({"device_name":"Desk","device_os":"windows","key_material":"\\x)")) << body;
  EXPECT_EQ(body.find(*key.text()), std::string::npos) << "a personal account knows the computer by another key";
}

TEST_F(Administration, sends_nothing_without_all_arguments) {
  sign_in_staff();
  for (const Exchange& each : exchanges) {
    const auto arguments = json::read<json::Value>(each.arguments);
    for (const auto& [key, value] : *arguments.object()) {
      if (key == "target_client") continue;  // anything but a UUID counts as none there
      json::Value changed = arguments;
      changed.object()->find(key)->second = json::object({});
      const std::string name = key == "maxCount"              ? "max_count"
                               : key == "confirmConnectionId" ? "confirm_connection_id"
                                                              : std::string(key.view());
      EXPECT_EQ(call(each.command, json::write(changed)), Result(1, "Missing or invalid argument: " + name))
          << each.command;
    }
  }
  EXPECT_THAT(requests(), testing::IsEmpty());
}

TEST_F(Administration, refuses_by_itself_what_no_service_would_take) {
  const std::string name = "Enter a valid name";
  const std::string company = "Enter a company name of 2 to 80 characters";
  const std::string unsaved = "The note was not saved: check the ticket number";
  const std::string directory = "The enrolled device directory is unavailable for this account";
  const std::string no_token = "The rollout token could not be created";
  const std::tuple<const char*, const char*, std::string> cases[] = {
      {"saas_rename_tenant", R"({"tenant":"@1","name":" A "})", company},
      {"saas_rename_tenant", R"({"tenant":"@1","name":"#81#"})", company},
      {"saas_rename_tenant", R"({"tenant":"@1","name":"A\nB"})", company},
      {"saas_delete_company", R"({"tenant":"@1","name":"#81#"})", "Type the company name exactly to confirm"},
      {"saas_delete_my_account", R"({"email":" "})", "Type your email address exactly to confirm"},
      {"saas_delete_my_account", R"({"email":"#255#"})", "Type your email address exactly to confirm"},
      {"saas_set_member_role", R"({"tenant":"@1","member":"@4","role":"Owner"})", "Invalid role"},
      {"saas_invite_member", R"({"tenant":"@1","email":"a@b","role":"owner"})", "Invalid role"},
      {"saas_invite_member", R"({"tenant":"@1","email":"a@","role":""})", "Invalid email address"},
      {"saas_invite_member", R"({"tenant":"@1","email":"a@b@c","role":""})", "Invalid email address"},
      {"saas_invite_member", R"({"tenant":"@1","email":"a@b\u00a0c","role":""})", "Invalid email address"},
      {"saas_invite_member", R"({"tenant":"@1","email":"#254#@","role":""})", "Invalid email address"},
      {"saas_create_deploy_link", R"({"tenant":"@1","label":"#81#","days":0,"computers":0})", name},
      {"saas_create_deploy_link", R"({"tenant":"@1","label":"L","days":366,"computers":1})", "Invalid deploy link"},
      {"saas_create_deploy_link", R"({"tenant":"@1","label":"L","days":1,"computers":10001})", "Invalid deploy link"},
      {"saas_create_deploy_link", R"({"tenant":"@1","label":"L","days":70000,"computers":1})",
       "Missing or invalid argument: days"},
      {"saas_devices", R"({"tenant":"@1","search":"#81#"})", "Search text too long"},
      {"saas_rename_device", R"({"tenant":"@1","device":"@3","name":"#61#"})", name},
      {"saas_create_group", R"({"tenant":"@1","name":"a\tb"})", name},
      {"saas_rename_group", R"({"tenant":"@1","group":"@2","name":""})", name},
      {"saas_recent_devices", R"({"tenant":"@1","max_count":0})", "Choose 1 to 50 devices"},
      {"saas_recent_devices", R"({"tenant":"@1","max_count":51})", "Choose 1 to 50 devices"},
      {"saas_session_report", R"({"tenant":"@1","from":"2026/01/02"})", "Choose a valid period"},
      {"saas_session_note", R"({"tenant":"@1","note":"#4001#"})", "Enter a note of at most 4000 characters"},
      {"saas_session_note", R"({"tenant":"@1","note":""})", "Choose one session"},
      {"saas_session_note", R"({"tenant":"@1","note":"","connection":99999999})", "Choose one session"},
      {"saas_session_note", R"({"tenant":"@1","note":"","session":"@7","connection":200000001})", "Choose one session"},
      {"remote_admin_devices", R"({"search":"a\tb"})",
       R"({"status":400,"hint":"invalid_search","message":"Search text too long"})"},
      {"remote_admin_rename_device", R"({"device":"@3","device_name":" "})",
       R"({"status":400,"hint":"invalid_name","message":"Enter a device name of 1 to 60 characters"})"},
      {"remote_admin_move_device", R"({"device":"@3","group_id":"@2","group_name":"G"})",
       R"({"status":400,"hint":"invalid_group","message":"Choose a group or a group name, not both"})"},
      {"remote_admin_move_device", R"({"device":"@3","group_name":"#61#"})",
       R"({"status":400,"hint":"invalid_group","message":"Enter a group name of 1 to 60 characters"})"},
      {"remote_admin_set_device_note", R"({"device":"@3","note":"a\rb"})",
       R"({"status":400,"hint":"invalid_note","message":"A note has at most 500 characters"})"},
      {"remote_admin_set_device_unattended", R"({"device":"@3","setting":"On"})",
       R"({"status":400,"hint":"invalid_setting","message":"The setting is default, on or off"})"},
      {"remote_admin_remove_device", R"({"device":"@3","confirm_connection_id":99999999})",
       R"({"status":400,"hint":"confirm_mismatch","message":"Enter the device's 9-digit ID to confirm"})"},
      {"remote_devices", R"({"after":1})", directory},
      {"remote_devices", R"({"search":"#81#"})", directory},  // more than 160 bytes
      {"enrollment_devices", R"({"after":"00000000-0000-0000-0000-000000000000"})",
       "Device enrollment records are unavailable for this account"},
      {"enroll_this_device", R"({"device":"@3","confirmed":false})",
       "Confirm the existing ORVO record for this computer before enrollment"},
      {"enroll_this_device", R"({"device":"00000000-0000-0000-0000-000000000000","confirmed":true})",
       "Confirm the existing ORVO record for this computer before enrollment"},
      {"register_personal_device", R"({"name":"Desk"})", "Set up your Remote account first"},
      {"quick_phone_claim", R"({"host":1})", "The device could not be reached through Zelto. Please try again."},
      {"save_connected_device", R"({"connection_id":1,"device_name":"","company_name":"","user_name":""})",
       "Enter a valid 9-digit connection ID"},
      {"save_connected_device", R"({"connection_id":200000001,"device_name":"#61#","company_name":"","user_name":""})",
       "Enter a device name of 1 to 60 characters"},
      {"save_connected_device", R"({"connection_id":200000001,"device_name":"D","company_name":" ","user_name":""})",
       "Enter a company name of 1 to 60 characters"},
      {"save_connected_device",
       R"({"connection_id":200000001,"device_name":"D","company_name":"C","user_name":"#81#"})",
       "Enter a user name of 1 to 80 characters"},
      {"ticket_note", R"({"ticket":" T1 ","note":"a"})", unsaved},
      {"ticket_note", R"({"ticket":"T-1","note":" "})", unsaved},
      {"ticket_note", R"({"ticket":"T-1","note":"#8001#"})", unsaved},
      {"rollout_create", R"({"company":"@2","label":" ","days":1,"computers":1})", no_token},
      {"rollout_create", R"({"company":"@2","label":"L","days":0,"computers":1})", no_token},
      {"device_self_remove", R"({"confirmed":false})", "Confirm that this computer should be removed"},
      {"device_self_remove", R"({"confirmed":"true"})", "Missing or invalid argument: confirmed"},
  };
  sign_in_staff();
  for (const auto& [command, arguments, sentence] : cases) {
    EXPECT_EQ(call(command, arguments), Result(1, sentence)) << command << arguments;
  }
  EXPECT_THAT(requests(), testing::IsEmpty());
}

TEST_F(Administration, needs_a_signed_in_person) {
  for (const Exchange& each : exchanges) {
    EXPECT_EQ(call(each.command, each.arguments), Result(1, "A current, verified Zelto sign-in is required"))
        << each.command;
  }
  EXPECT_EQ(call("saas_members", "{}").second, "A current, verified Zelto sign-in is required");
  EXPECT_EQ(call("remote_devices", R"({"after":"x"})").second, "Missing or invalid argument: after");
  EXPECT_THAT(requests(), testing::IsEmpty());
}

}  // namespace
}  // namespace zelto::test
