/*
 * Turns the deployment text that is compiled into the program into one typed object. The first
 * call of `deployment` parses it through the two tables below, which pass fields of a special form
 * to the small readers above them; later calls return the same object. The tables refuse unknown
 * keys, so a key that the structures do not know ends that first call with a json::Error and is
 * not silently ignored.
 */
#include "base/deployment.hpp"

#include "base/encoding.hpp"
#include "base/json.hpp"

namespace zelto {
namespace {

/// The file of the deployment, written by the build.
constexpr std::string_view deployment_text =
#include "deployment_text.inc"
    ;

/// An object that is kept as its text.
struct CompactText {
  // The value goes through a tree and is written again, so the field holds compact text, whatever
  // the layout of the source.
  static std::string read(json::Reader& reader) {
    return std::string(json::write(json::Codec<json::Value>::read(reader)).view());
  }
};

struct Base64Bytes {
  static Bytes read(json::Reader& reader) {
    const auto bytes = from_base64(json::Codec<std::string>::read(reader), Base64::standard);
    if (!bytes) throw json::Error("not base64");
    // The decoder gives SecretBytes while the field is plain Bytes, hence the copy.
    return {bytes->begin(), bytes->end()};
  }
};

// Exactly 64 digits, in either case. Only the form is checked here, not whether the key is a point
// on the curve.
struct HexKey {
  static PublicKey read(json::Reader& reader) {
    const auto key = decode_hex_pairs<32>(json::Codec<std::string>::read(reader));
    if (!key) throw json::Error("not a public key");
    return *key;
  }
};

}  // namespace

constexpr auto json_record(json::Tag<ContextLabels>) {
  using T = ContextLabels;
  return json::strict_record(
      json::field("enrolled_device_login", &T::enrolled_device_login),
      json::field("unattended_startup_proof", &T::unattended_startup_proof),
      json::field("device_delegation_request", &T::device_delegation_request),
      json::field("delegated_identity", &T::delegated_identity), json::field("attended_session", &T::attended_session),
      json::field("control", &T::control), json::field("control_record_keying", &T::control_record_keying),
      json::field("bulk_record_direction_keys", &T::bulk_record_direction_keys),
      json::field("chat_record_direction_keys", &T::chat_record_direction_keys),
      json::field("bulk_records", &T::bulk_records), json::field("chat_records", &T::chat_records),
      json::field("agent_command", &T::agent_command), json::field("self_removal", &T::self_removal));
}

// `labels` names no form of its own, so the table of ContextLabels above reads it.
constexpr auto json_record(json::Tag<Deployment>) {
  using T = Deployment;
  return json::strict_record(
      json::field("service_config", &T::service_config, json::as<CompactText>),
      json::field("publishable_key_prefix", &T::publishable_key_prefix),
      json::field("secret_key_prefix", &T::secret_key_prefix), json::field("token_prefix", &T::token_prefix),
      json::field("web_site", &T::web_site), json::field("web_console", &T::web_console),
      json::field("meeting_service", &T::meeting_service), json::field("install_location", &T::install_location),
      json::field("update_store", &T::update_store), json::field("update_key", &T::update_key, json::as<HexKey>),
      json::field("maker", &T::maker), json::field("maker_certificate", &T::maker_certificate, json::as<Base64Bytes>),
      json::field("agent_key_id", &T::agent_key_id), json::field("agent_key", &T::agent_key, json::as<HexKey>),
      json::field("require_signed_agent_commands", &T::require_signed_agent_commands),
      json::field("assistant_server", &T::assistant_server), json::field("sign_in_scheme", &T::sign_in_scheme),
      json::field("labels", &T::labels));
}

// The first caller builds the object while other threads wait for it. If reading throws, the
// static stays unset and the next call tries again.
const Deployment& deployment() {
  // Never destroyed: an application may end while an engine still works.
  static const Deployment& values = *new Deployment(json::read<Deployment>(as_bytes(deployment_text)));
  return values;
}

}  // namespace zelto
