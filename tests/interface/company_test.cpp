#include "sign_in.hpp"

// A person makes a company and looks after it, through the application alone.
namespace zelto::test {
namespace {

class Company : public SignIn {
protected:
  /// The answer of a command that has to succeed. The company goes along with all arguments.
  json::Value tell(const char* command, json::Value arguments = json::object({})) const {
    if (tenant_) arguments.object()->emplace("tenant", *tenant_);
    const Result result = call(command, std::string(json::write(arguments).view()).c_str());
    EXPECT_EQ(result.first, 0) << command << ": " << result.second;
    return result.first == 0 ? json::read<json::Value>(result.second) : json::Value();
  }

  /// The only row of a list.
  json::Value row(const char* command, json::Value arguments = json::object({})) const {
    const json::Value rows = tell(command, std::move(arguments));
    EXPECT_EQ(rows.array()->size(), 1u) << command;
    return rows.array()->front();
  }

  std::optional<json::Value> tenant_;
};

TEST_F(Company, lasts_from_its_sign_up_to_its_end) {
  EXPECT_EQ(sign_in("tim@example.com"), "profile_setup");
  tell("saas_signup", json::object({{"company", "Harbour Dental"}, {"terms", true}}));
  EXPECT_EQ(phase(), "authenticated");
  const json::Value company = row("saas_my_tenants");
  EXPECT_EQ(*company["role"].text(), "owner");
  tenant_ = company["tenant_id"];

  const json::Value invite = tell(
      "saas_invite_member", json::object({{"email", "max@example.com"}, {"role", "technician"}, {"locale", "de"}}));
  EXPECT_EQ(row("saas_invites")["id"], invite);
  const json::Value group = tell("saas_create_group", json::object({{"name", "Surgery"}}));
  const json::Value link = tell("saas_create_deploy_link",
                                json::object({{"label", "New"}, {"days", 30}, {"computers", 5}, {"group", group}}));
  EXPECT_TRUE(link["token"].text()->starts_with("zrt_"));
  EXPECT_EQ(row("saas_deploy_links")["group_id"], group);

  tell("open_device_identity", json::object({{"create", true}}));
  const json::Value device = tell("saas_add_this_device", json::object({{"name", "Desk"}}))["device_id"];
  tell("saas_rename_device", json::object({{"device", device}, {"name", "Front desk"}}));
  tell("saas_move_device", json::object({{"device", device}, {"group", group}}));
  EXPECT_EQ(*row("saas_devices", json::object({{"search", "front"}, {"group", group}}))["group_name"].text(),
            "Surgery");

  const json::Value member = row("saas_members")["user_id"];
  tell("remote_admin_set_device_note", json::object({{"device", device}, {"note", "Behind the counter"}}));
  tell("remote_admin_set_unattended_grant", json::object({{"device", device}, {"user", member}, {"granted", true}}));
  EXPECT_EQ(*row("remote_admin_devices")["note"].text(), "Behind the counter");
  EXPECT_EQ(row("remote_admin_unattended_grants", json::object({{"device", device}}))["user_id"], member);

  tell("saas_delete_company", json::object({{"name", "Harbour Dental"}}));
  tenant_.reset();
  EXPECT_EQ(ask("saas_my_tenants"), "[]");
  const json::Value next = tell("saas_signup", json::object({{"company", "Harbour Surgery"}, {"terms", true}}));
  EXPECT_EQ(*row("saas_my_tenants")["name"].text(), "Harbour Surgery");
  EXPECT_EQ(tell("account_status")["account"]["organization"], next["organization_id"]) << "the person is in it";
}

TEST_F(Company, cannot_be_made_without_the_terms_or_by_somebody_who_has_one) {
  const std::string taken = "This Zelto ID already belongs to a company";
  EXPECT_EQ(ask("saas_signup", R"({"company":"A B"})"), taken);
  EXPECT_EQ(sign_in("max@example.com"), "authenticated");
  EXPECT_EQ(ask("saas_signup", R"({"company":"A B","terms":true})"), taken);
  ask("account_cancel");
  EXPECT_EQ(sign_in("pia@example.com"), "authenticated");
  EXPECT_EQ(ask("saas_signup", R"({"company":" A "})"), "Enter a company name of 2 to 80 characters");
  EXPECT_EQ(ask("saas_signup", R"({"company":"A B"})"),
            "Accept the Terms of Service and the Data Processing Agreement to create a company");
  spoil("/rest/v1/rpc/remote_saas_signup", R"({"unheard":true,"body":"{}"})");
  EXPECT_EQ(ask("saas_signup", R"({"company":"A B","terms":true})"), "Zelto Remote is unavailable. Please try again.");
  EXPECT_EQ(ask("saas_my_tenants"), "[]");
}

}  // namespace
}  // namespace zelto::test
