#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

#include "support/engine_process.hpp"

namespace zelto::test {

/// Puts the browser of a person who agrees to everything into a folder of programs. It is that of `email`, unless the
/// application says who signs in.
void add_browser(const std::filesystem::path& programs, std::string_view email = "");

/// A computer whose person has signed in at the local services and made it known to others.
class SignedInComputer : public EngineProcess {
public:
  /// `email` is one of a personal account in tests/services/seed.json. Throws an `EngineError` when something fails or
  /// takes longer than `patience`.
  SignedInComputer(const std::filesystem::path& home, std::string_view name, std::string_view email,
                   const std::string& display = "", Duration patience = std::chrono::seconds(20));

  /// The number under which others reach it.
  std::uint64_t number() const { return number_; }

  json::Value status() { return call("remote_status"); }

  /// Waits until the computer is in that phase, and gives its status then.
  json::Value reach(std::string_view phase);

private:
  const Duration patience_;
  std::uint64_t number_ = 0;
};

/// A session as the two people begin it.
struct AgreedSession {
  std::string id;  // at the viewer
  Instant agreed;  // when the person at the host did
};

/// The person at the host waits for a request and agrees to everything. Tells when.
Instant agree_to_request(SignedInComputer& host);

/// One person asks to see the other's screen, and the other agrees to everything.
AgreedSession agree_to_session(SignedInComputer& viewer, SignedInComputer& host);

}  // namespace zelto::test
