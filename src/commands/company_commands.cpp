/*
 * Turns company commands into calls to the service. Each `rpc_` function takes decoded arguments,
 * trims or checks those that need it, and returns the JSON parameters together with the decoder
 * for the reply. The table ties such a function to a command name and to the keys its arguments
 * are read from. Signing up, deleting a company and creating a deploy link need further steps, so
 * they have command functions of their own.
 */
#include "account/workspaces.hpp"
#include "backend/company_records.hpp"
#include "backend/input_checks.hpp"
#include "backend/rollout_token.hpp"
#include "base/text.hpp"
#include "commands/families.hpp"
#include "commands/install_commands.hpp"
#include "commands/procedure.hpp"

// Companies and the people in them. Who may do what in which company is for the service to decide.
namespace zelto::commands {
namespace {

using namespace backend;
using json::object;

// Shared by renaming and signing up, so both refuse a name in the same words.
constexpr Text name_sentence = "Enter a company name of 2 to 80 characters";

bool is_company_name(Text name) {
  // Counts characters, not bytes: "éé" has 2 characters in 4 bytes and is long enough.
  const std::size_t length = character_count(name);
  return length >= 2 && length <= 80 && !has_control_characters(name);
}

// A rough check, not a full address parser: "a@b" passes, while "a@@b" and "a b@c" do not. Callers
// trim first, since white space at either end is refused too.
bool is_address(Text email) {
  const std::size_t length = character_count(email);
  const bool has_one_at = std::ranges::count(email, '@') == 1;
  // `take_character` shortens `rest`, which ends the loop; `email` itself stays whole for the
  // length check.
  for (Text rest = email; !rest.empty();) {
    const char32_t character = take_character(rest);
    if (is_white_space(character) || is_control(character)) return false;
  }
  return length >= 3 && length <= 254 && has_one_at;
}

/// What a person typed to confirm that something may go for good. The service compares it.
Text confirmation(Text typed, std::size_t most_characters, Text sentence) {
  typed = trim(typed);
  // The length is limited here, so an empty or overlong text is refused without asking the
  // service. The callers pass the same upper limits that names and addresses have above, 80 and
  // 254.
  require_input(!typed.empty() && character_count(typed) <= most_characters, sentence);
  return typed;
}

Call<std::vector<SaasTenant>> rpc_remote_saas_my_tenants() {
  return {object({}), decode_saas_tenant_rows};
}

Call<json::Value> rpc_remote_saas_tenant_overview(Uuid tenant) {
  return {object({{"tenant", tenant}}), decode_json_value};
}

Call<json::Value> rpc_remote_saas_terms_status(Uuid tenant) {
  return {object({{"tenant", tenant}}), decode_json_value};
}

Call<SecretText> rpc_remote_saas_rename_tenant(Text name, Uuid tenant) {
  // Trimming comes before the check, so spaces around a name count neither towards the 2
  // characters needed nor towards the 80 allowed.
  name = trim(name);
  require_input(is_company_name(name), name_sentence);
  return {object({{"company_name", name}, {"tenant", tenant}}), decode_json_string};
}

Call<json::Value> rpc_remote_saas_delete_company(Text name, Uuid tenant) {
  name = confirmation(name, 80, "Type the company name exactly to confirm");
  return {object({{"confirm_name", name}, {"tenant", tenant}}), decode_json_value};
}

Call<json::Value> rpc_remote_saas_delete_my_account(Text email) {
  email = confirmation(email, 254, "Type your email address exactly to confirm");
  return {object({{"confirm_email", email}}), decode_json_value};
}

Call<std::vector<SaasMember>> rpc_remote_saas_members(Uuid tenant) {
  return {object({{"tenant", tenant}}), decode_saas_member_rows, largest_list};
}

Call<bool> rpc_remote_saas_set_member_role(Text role, Uuid tenant, Uuid member) {
  return {object({{"member", member}, {"member_role", parse_member_role(role, true)}, {"tenant", tenant}}),
          decode_json_bool};
}

Call<bool> rpc_remote_saas_remove_member(Uuid tenant, Uuid member) {
  return {object({{"member", member}, {"tenant", tenant}}), decode_json_bool};
}

Call<Uuid> rpc_remote_saas_invite_member(Text email, Text role, OptionalText locale, Uuid tenant) {
  email = trim(email);
  require_input(is_address(email), "Invalid email address");
  return {object({{"invitee_email", email},
                  {"locale", mail_locale(locale)},
                  {"member_role", parse_member_role(role, false)},
                  {"tenant", tenant}}),
          decode_json_uuid};
}

Call<std::vector<SaasInvite>> rpc_remote_saas_invites(Uuid tenant) {
  return {object({{"tenant", tenant}}), decode_saas_invite_rows};
}

Call<bool> rpc_remote_saas_resend_invite(OptionalText locale, Uuid tenant, Uuid invite) {
  return {object({{"invite", invite}, {"locale", mail_locale(locale)}, {"tenant", tenant}}), decode_json_bool};
}

Call<bool> rpc_remote_saas_revoke_invite(Uuid tenant, Uuid invite) {
  return {object({{"invite", invite}, {"tenant", tenant}}), decode_json_bool};
}

Call<SecretText> rpc_remote_saas_create_deploy_link(Text label, Uuid tenant, std::uint16_t days,
                                                    std::uint16_t computers, OptionalId group) {
  // The label is judged before the numbers, so when both are wrong the refusal is about the label.
  const std::string name = checked_name(label, 80);
  require_input(is_rollout_size(days, computers), "Invalid deploy link");
  return {object({{"computers", computers},
                  {"in_group", group},
                  {"link_label", name},
                  {"tenant", tenant},
                  {"valid_days", days}}),
          decode_rollout_token};
}

Call<std::vector<SaasDeployLink>> rpc_remote_saas_deploy_links(Uuid tenant) {
  return {object({{"tenant", tenant}}), decode_saas_deploy_link_rows};
}

Call<bool> rpc_remote_saas_revoke_deploy_link(Uuid tenant, Uuid link) {
  return {object({{"link", link}, {"tenant", tenant}}), decode_json_bool};
}

// The service replies with a rollout token; the caller gets what `install_commands` makes of it.
// The command name and keys are given here because this command does not go through
// `company_command` in the table.
Awaitable<json::Value> saas_create_deploy_link(const EngineCore& core, const CommandArgs& args) {
  co_return co_await install_commands(
      co_await run_company_command<"saas_create_deploy_link", rpc_remote_saas_create_deploy_link, "label", "tenant",
                                   "days", "computers", "group">(core, args));
}

Awaitable<SaasSignup> saas_signup(const EngineCore& core, const CommandArgs& args) {
  // Leaving out `terms` or giving null counts as not accepted.
  const bool has_accepted = arg_optional_bool(args, "terms").value_or(false);
  const SecretText company = arg_text(args, "company");
  SaasSignup made;
  // The lambda captures by reference and may be suspended, which works because the call is awaited
  // here: `company`, `has_accepted` and `made` stay alive until it has finished.
  co_await account::sign_up_company(core.account, [&](const account::SignIn& sign_in) -> Awaitable<> {
    const Text name = trim(company);
    // These checks sit inside the callback, so they run once there is a sign-in to work with and
    // before the service is asked to create anything.
    require(is_company_name(name), name_sentence);
    require(has_accepted, "Accept the Terms of Service and the Data Processing Agreement to create a company");
    made = co_await rest_rpc(sign_in.service->data, sign_in.tokens.access_token, "remote_saas_signup",
                             object({{"accept_terms", true}, {"company_name", name}, {"source", "app"}}),
                             decode_saas_signup);
    // A reply can be decoded and still carry nil ids; it is then treated as a failure of the
    // service, not as a new company.
    if (made.tenant_id.is_nil() || made.organization_id.is_nil()) throw saas_unavailable_error();
  });
  co_return made;
}

Awaitable<json::Value> saas_delete_company(const EngineCore& core, const CommandArgs& args) {
  json::Value answer =
      co_await run_company_command<"saas_delete_company", rpc_remote_saas_delete_company, "name", "tenant">(core, args);
  // Reached only when the service has answered. A failed deletion throws above and leaves the
  // local account state as it was, and the answer is kept so that it can be returned after this
  // step.
  co_await account::notice_deleted_company(core.account);
  co_return answer;
}

// The keys after each function must follow the order of its parameters. Swapping "tenant" and
// "member", both of them ids, would put each id in the other's place.
constexpr Command table[] = {
    company_command<"saas_my_tenants", rpc_remote_saas_my_tenants>,
    company_command<"saas_tenant_overview", rpc_remote_saas_tenant_overview, "tenant">,
    command<saas_signup>("saas_signup"),
    company_command<"saas_terms_status", rpc_remote_saas_terms_status, "tenant">,
    company_command<"saas_rename_tenant", rpc_remote_saas_rename_tenant, "name", "tenant">,
    command<saas_delete_company>("saas_delete_company"),
    company_command<"saas_delete_my_account", rpc_remote_saas_delete_my_account, "email">,
    company_command<"saas_members", rpc_remote_saas_members, "tenant">,
    company_command<"saas_set_member_role", rpc_remote_saas_set_member_role, "role", "tenant", "member">,
    company_command<"saas_remove_member", rpc_remote_saas_remove_member, "tenant", "member">,
    company_command<"saas_invite_member", rpc_remote_saas_invite_member, "email", "role", "locale", "tenant">,
    company_command<"saas_invites", rpc_remote_saas_invites, "tenant">,
    company_command<"saas_resend_invite", rpc_remote_saas_resend_invite, "locale", "tenant", "invite">,
    company_command<"saas_revoke_invite", rpc_remote_saas_revoke_invite, "tenant", "invite">,
    command<saas_create_deploy_link>("saas_create_deploy_link"),
    company_command<"saas_deploy_links", rpc_remote_saas_deploy_links, "tenant">,
    company_command<"saas_revoke_deploy_link", rpc_remote_saas_revoke_deploy_link, "tenant", "link">,
};

}  // namespace

const CommandFamily company_commands = table;

}  // namespace zelto::commands
