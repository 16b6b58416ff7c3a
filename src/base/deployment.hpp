#pragma once

#include <string>
#include <string_view>

#include "base/bytes.hpp"
#include "base/crypto.hpp"

namespace zelto {

/// Texts that begin what is signed or hashed, so that no signature serves two purposes. Both sides must hold the same.
struct ContextLabels {
  std::string enrolled_device_login;
  std::string unattended_startup_proof;
  std::string device_delegation_request;
  std::string delegated_identity;
  std::string attended_session;
  std::string control;
  std::string control_record_keying;
  std::string bulk_record_direction_keys;
  std::string chat_record_direction_keys;
  std::string bulk_records;
  std::string chat_records;
  std::string agent_command;
  std::string self_removal;
};

/// What differs between one operator's build and another's: addresses, trust keys, labels. It comes from the file that
/// the build names, and nothing at run time can replace it, since it holds the trust anchors.
struct Deployment {
  std::string service_config;  // the text of the built-in service configuration
  std::string publishable_key_prefix;
  std::string secret_key_prefix;
  std::string token_prefix;
  std::string web_site;
  std::string web_console;
  std::string meeting_service;
  std::string install_location;
  std::string update_store;
  PublicKey update_key{};
  std::string maker;         // the organisation in the signature of our programs
  Bytes maker_certificate;   // the one that signs them, in DER
  std::string agent_key_id;  // sixteen hexadecimal digits in small letters
  PublicKey agent_key{};
  bool require_signed_agent_commands = true;
  std::string assistant_server;  // a language-model server where none runs on the computer itself
  std::string sign_in_scheme;    // of the address by which a browser returns to the application
  ContextLabels labels;
};

const Deployment& deployment();

}  // namespace zelto
