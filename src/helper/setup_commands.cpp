#include "async/runtime.hpp"
#include "backend/service_config.hpp"
#include "base/encoding.hpp"
#include "base/error.hpp"
#include "base/product.hpp"
#include "base/readable_text.hpp"
#include "base/text.hpp"
#include "helper/commands.hpp"
#include "helper/deploy_token.hpp"
#include "helper/machine_identity.hpp"
#include "helper/protected_files.hpp"
#include "helper/signin_installation.hpp"
#include "helper/token_enrollment.hpp"
#include "platform/computer_name.hpp"
#include "platform/folders.hpp"
#include "platform/signin_files.hpp"

namespace zelto::helper {
namespace {

constexpr std::size_t longest_name = 200;  // in bytes

/// From the parameter of the command line, in which every byte is two digits.
Install parse_install(const Parameter& parameter) {
  constexpr std::size_t longest_parameter = 8192;
  constexpr const char* invalid = "Invalid settings";
  require(parameter.has_value(), "Missing settings");
  require(parameter->size() <= longest_parameter, invalid);
  const Bytes text = require(from_hex(*parameter), invalid);
  Install install = require(json::try_read<Install>(text), invalid);
  require(install.settings.is_valid() && install.name.size() <= longest_name, invalid);
  return install;
}

/// Tells everybody by which key the computer is known. False when that can't be written.
bool publish_key(const PublicKey& key) {
  return publish_file(platform::machine_identity_public_key_path(), to_hex(key));
}

std::string device_name() {
  std::string name = readable_text(platform::computer_name(), 60);
  name.resize(valid_utf8_length(std::string_view(name).substr(0, longest_name)));
  return name.empty() ? "Windows computer" : name;
}

backend::BackendClient new_client() {
  constexpr const char* invalid = "Invalid identity service configuration";
  const backend::ServiceConfig config = backend::built_in_service_config();
  auto url = require(net::Url::parse(config.identity_url), invalid);
  return require(backend::new_backend_client(std::move(url), SecretText(config.public_key)), invalid);
}

wire::SigninSettings enroll(const SecretText& token, const std::string& name, const PublicKey& key) {
  const backend::BackendClient client = new_client();
  const async::Runtime runtime({.name = "rollout"});
  const auto settings =
      runtime.spawn(enroll_with_deploy_token(client, token, name, product::platform, key)).wait().value();
  return backend::require(settings,
                          "The deploy link was refused or the service could not be reached. Check that the link is not "
                          "expired, revoked or used up and that the company is within its device limit, then run the "
                          "command again.");
}

/// For whoever rolls out many computers, and reads the number of each.
void tell_result(std::uint32_t connection_id) {
  const std::string number = std::to_string(connection_id);
  publish_file(platform::program_data_folder() / "rollout-result.txt", "Remote ID " + number + "\n");
  platform::append_signin_host_log("rolled out as Remote ID " + number);
}

}  // namespace

void install_signin_access(const Parameter& settings) {
  const auto turn = begin_set_up();
  install_signin_host(parse_install(settings));
}

void provision_signin_identity(const Parameter&) {
  const auto turn = begin_set_up();
  const PublicKey key = load_or_create_machine_identity(true).public_key();
  require(publish_key(key), "Cannot publish the sign-in screen key");
}

void enroll_signin_access(const Parameter& parameter) {
  const SecretText token = read_deploy_token(parameter);
  const auto turn = begin_set_up();
  const std::string name = device_name();
  const PublicKey key = load_or_create_machine_identity(true).public_key();
  publish_key(key);
  const wire::SigninSettings settings = enroll(token, name, key);
  install_signin_host({settings, name});
  tell_result(settings.connection_id);
}

void update_signin_access(const Parameter&) {
  const auto turn = begin_set_up();
  update_signin_host();
}

void remove_signin_access(const Parameter&) {
  const auto turn = begin_set_up();
  remove_signin_host();
}

void refuse_signin_command(const Parameter&) {
  begin_set_up();
  throw EngineError("Unknown sign-in screen command");
}

}  // namespace zelto::helper
