#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "async/awaitable.hpp"
#include "base/json.hpp"
#include "base/secret.hpp"
#include "net/url.hpp"

// Questions to a language-model server that the organisation runs itself. Nothing is kept between them. Failures are
// thrown as `EngineError`.
namespace zelto::upkeep {

struct AiConnection {
  std::string address;
  std::vector<std::string> models;
  std::string model;  // the one to ask
};
constexpr auto json_record(json::Tag<AiConnection>) {
  using T = AiConnection;
  return json::record(json::field("address", &T::address), json::field("models", &T::models),
                      json::field("model", &T::model));
}

struct AiQuestion {
  SecretText model;
  SecretText system;  // how to answer
  SecretText prompt;
  std::optional<SecretText> image;  // in base64
};

/// The address as a folder, in which the server's functions lie.
net::Url normalize_ai_server_address(std::string_view address);

/// The preferred model if it is installed, else one that understands pictures. `installed` is not empty.
std::string choose_ai_model(const std::vector<std::string>& installed, std::string_view preferred);

/// Looks for a server at the address; without one on this computer, then where the deployment says.
async::Awaitable<AiConnection> connect_ai(SecretText address, SecretText preferred_model);

async::Awaitable<SecretText> ask_ai(SecretText address, AiQuestion question);

}  // namespace zelto::upkeep
