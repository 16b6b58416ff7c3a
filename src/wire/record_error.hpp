#pragma once

#include <cstdint>
#include <string>

#include "base/error.hpp"

namespace zelto::wire {

/// Why the encrypted exchange between two devices cannot go on.
class RecordChannelError : public EngineError {
public:
  enum class Reason { peer_authentication_failed, invalid_record, key_exhausted };

  explicit RecordChannelError(Reason reason);
  Reason reason() const { return reason_; }

private:
  Reason reason_;
};

/// Why one received record was refused, with the figures for the log.
class RecordOpenError : public EngineError {
public:
  static RecordOpenError bad_length(std::size_t length, std::uint64_t expected_counter);
  static RecordOpenError replay_or_reorder(std::uint64_t got, std::uint64_t expected, std::size_t length);
  static RecordOpenError bad_tag(std::uint64_t counter, std::size_t length);
  static RecordOpenError exhausted();

  /// The same refusal without the figures.
  const RecordChannelError& summary() const { return summary_; }

private:
  RecordOpenError(const std::string& text, RecordChannelError::Reason reason) : EngineError(text), summary_(reason) {}
  RecordChannelError summary_;
};

}  // namespace zelto::wire
