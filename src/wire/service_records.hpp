#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"

namespace zelto::wire {

/// A STUN or TURN server with the credentials for one session.
struct IceServer {
  std::vector<std::string> urls;
  SecretText username;
  SecretText credential;
  bool operator==(const IceServer&) const = default;
};
constexpr auto json_record(json::Tag<IceServer>) {
  return json::strict_record(json::field("urls", &IceServer::urls), json::field("username", &IceServer::username),
                             json::field("credential", &IceServer::credential));
}

/// The relay servers of one session, usable until `expires_at` (seconds since 1970).
struct IceLease {
  std::uint64_t expires_at = 0;
  std::vector<IceServer> servers;
  bool operator==(const IceLease&) const = default;
};
constexpr auto json_record(json::Tag<IceLease>) {
  return json::strict_record(json::field("expires_at", &IceLease::expires_at),
                             json::field("servers", &IceLease::servers));
}

/// Who signed a remote command, for which device, and for how long it may run. Key and signature are hexadecimal texts.
struct CommandSignature {
  std::string key_id;
  Uuid device;
  std::uint32_t connection_id = 0;
  std::uint64_t issued_at = 0;
  std::uint64_t expires_at = 0;
  std::string nonce;
  std::string signature;
  bool operator==(const CommandSignature&) const = default;
};
constexpr auto json_record(json::Tag<CommandSignature>) {
  return json::strict_record(
      json::field("key_id", &CommandSignature::key_id), json::field("device", &CommandSignature::device),
      json::field("connection_id", &CommandSignature::connection_id),
      json::field("issued_at", &CommandSignature::issued_at), json::field("expires_at", &CommandSignature::expires_at),
      json::field("nonce", &CommandSignature::nonce), json::field("signature", &CommandSignature::signature));
}

/// A script that an operator wants this device to run.
struct AgentCommand {
  Uuid id;
  std::string shell;
  std::string script;
  std::uint16_t timeout_seconds = 0;
  std::optional<CommandSignature> signed_by;
  bool operator==(const AgentCommand&) const = default;
};
constexpr auto json_record(json::Tag<AgentCommand>) {
  return json::strict_record(json::field("id", &AgentCommand::id), json::field("shell", &AgentCommand::shell),
                             json::field("script", &AgentCommand::script),
                             json::field("timeout_seconds", &AgentCommand::timeout_seconds),
                             json::field("signed", &AgentCommand::signed_by));
}

/// What became of an agent command.
struct AgentResult {
  Uuid id;
  std::int32_t exit_code = 0;
  std::string output;
  bool operator==(const AgentResult&) const = default;
};
constexpr auto json_record(json::Tag<AgentResult>) {
  return json::strict_record(json::field("id", &AgentResult::id), json::field("exit_code", &AgentResult::exit_code),
                             json::field("output", &AgentResult::output));
}

/// A support provider asks to be paired with this computer.
struct PairingPrompt {
  Uuid request_id;
  std::string provider_name;
  std::string customer_name;
  bool operator==(const PairingPrompt&) const = default;
};
constexpr auto json_record(json::Tag<PairingPrompt>) {
  return json::strict_record(json::field("request_id", &PairingPrompt::request_id),
                             json::field("provider_name", &PairingPrompt::provider_name),
                             json::field("customer_name", &PairingPrompt::customer_name));
}

/// The running session that a colleague was invited into.
struct Joining {
  Uuid session;
  Uuid inviter;
  std::uint32_t inviter_connection = 0;
  bool control = false;
  bool operator==(const Joining&) const = default;
};
constexpr auto json_record(json::Tag<Joining>) {
  return json::strict_record(json::field("session", &Joining::session), json::field("inviter", &Joining::inviter),
                             json::field("inviter_connection", &Joining::inviter_connection),
                             json::field("control", &Joining::control));
}

/// The session in which the two sides were the other way round, and who asked to switch.
struct SwitchedFrom {
  Uuid previous;
  std::uint32_t by = 0;
  bool operator==(const SwitchedFrom&) const = default;
};
constexpr auto json_record(json::Tag<SwitchedFrom>) {
  return json::strict_record(json::field("previous", &SwitchedFrom::previous), json::field("by", &SwitchedFrom::by));
}

}  // namespace zelto::wire
