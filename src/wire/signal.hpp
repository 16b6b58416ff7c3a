#pragma once

#include <string>
#include <variant>

#include "base/json.hpp"
#include "wire/hello.hpp"

namespace zelto::wire {

namespace signal {

/// A session description that asks.
struct Offer {
  std::string description;
  bool operator==(const Offer&) const = default;
};

/// A session description that answers.
struct Answer {
  std::string description;
  bool operator==(const Answer&) const = default;
};

/// One address at which the sender may be reached, as a JSON text of its own.
struct IceCandidate {
  std::string candidate;
  bool operator==(const IceCandidate&) const = default;
};

}  // namespace signal

/// What two peers tell each other through the connection service before they talk directly.
using Signal = std::variant<Hello, signal::Offer, signal::Answer, signal::IceCandidate>;

}  // namespace zelto::wire

/// {"kind": ..., "value": ...}
template <>
struct zelto::json::Codec<zelto::wire::Signal> {
  static wire::Signal read(Reader& reader);
  static void write(Writer& writer, const wire::Signal& signal);
};
