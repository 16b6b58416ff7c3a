#pragma once

#include <string>

#include "base/json.hpp"
#include "base/uuid.hpp"

namespace zelto::session {

/// The person's answer to a connection request, with what the other side may do.
struct Decision {
  Uuid session;
  bool accept = false;
  std::string source;  // the display to share
  bool confirm = false;
  bool control = false;
  bool clipboard = false;
  bool files = false;
  bool chat = false;
  bool recording = false;

  bool operator==(const Decision&) const = default;
};
constexpr auto json_record(json::Tag<Decision>) {
  return json::record(json::field("session", &Decision::session), json::field("accept", &Decision::accept),
                      json::field("source", &Decision::source), json::field("confirm", &Decision::confirm),
                      json::field("control", &Decision::control), json::field("clipboard", &Decision::clipboard),
                      json::field("files", &Decision::files), json::field("chat", &Decision::chat, json::defaulted),
                      json::field("recording", &Decision::recording, json::defaulted));
}

}  // namespace zelto::session
