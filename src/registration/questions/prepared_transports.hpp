#pragma once

#include <deque>
#include <optional>

#include "session/peer_launcher.hpp"

namespace zelto::registration {

/// Transports that are built before somebody asks for a session, and when to ask for one. There are never two.
class PreparedTransports {
public:
  /// Once the application has had its say, nothing is prepared without it.
  void let_application_decide() { application_decides_ = true; }
  bool application_decides() const { return application_decides_; }

  /// Whether the relays for a new transport may be asked for now.
  bool may_ask(BootInstant now);
  void mark_asked(BootInstant now) {
    asked_.push_back(now);
    question_ = Question::open;
  }

  /// The service has just had too much of us.
  void wait_from(BootInstant now) { waits_since_ = now; }

  /// Whether the answer is still wanted.
  bool take_answer() { return std::exchange(question_, Question::none) == Question::open; }
  /// Whether it was this question that the service may have refused.
  bool take_refusal() { return std::exchange(question_, Question::none) != Question::none; }

  void set_prepared(std::optional<session::PreparedConnection> transport) { prepared_ = std::move(transport); }
  void drop() {
    prepared_.reset();
    if (question_ == Question::open) question_ = Question::withdrawn;
  }

  /// Keeps the transport for the session that is being asked for.
  void reserve();
  /// Nothing when it is not good any more.
  const session::PreparedConnection* reserved() const;
  std::optional<session::PreparedConnection> take_reserved() { return std::exchange(reserved_, std::nullopt); }

private:
  enum class Question { none, open, withdrawn };

  std::optional<session::PreparedConnection> prepared_;
  std::optional<session::PreparedConnection> reserved_;
  std::optional<BootInstant> waits_since_;
  std::deque<BootInstant> asked_;
  Question question_ = Question::none;
  bool application_decides_ = false;
};

}  // namespace zelto::registration
