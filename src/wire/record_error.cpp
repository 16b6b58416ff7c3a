/*
 * Turns refusals into the sentences that people and logs get to see. A `RecordChannelError` has
 * one fixed text for each reason, while a `RecordOpenError` carries the figures in its own text
 * and keeps the fixed form beside it as its summary.
 */
#include "wire/record_error.hpp"

#include <fmt/format.h>

namespace zelto::wire {
namespace {

using Reason = RecordChannelError::Reason;

const char* text_of(Reason reason) {
  switch (reason) {
    case Reason::peer_authentication_failed:
      return "peer authentication failed";
    case Reason::key_exhausted:
      return "control key exhausted; reconnect required";
    case Reason::invalid_record:
      // Leaves the switch for the sentence at the end, so that a value outside the enumeration
      // gets a text as well.
      break;
  }
  return "invalid, replayed or reordered control record";
}

}  // namespace

RecordChannelError::RecordChannelError(Reason reason) : EngineError(text_of(reason)), reason_(reason) {}

RecordOpenError RecordOpenError::bad_length(std::size_t length, std::uint64_t expected_counter) {
  return {fmt::format("control record rejected: bad length (len={}, expected_counter={})", length, expected_counter),
          Reason::invalid_record};
}

RecordOpenError RecordOpenError::replay_or_reorder(std::uint64_t got, std::uint64_t expected, std::size_t length) {
  return {
      fmt::format("control record rejected: replay or reorder (got={}, expected={}, len={})", got, expected, length),
      Reason::invalid_record};
}

RecordOpenError RecordOpenError::bad_tag(std::uint64_t counter, std::size_t length) {
  return {fmt::format("control record rejected: bad tag (counter={}, len={})", counter, length),
          Reason::invalid_record};
}

RecordOpenError RecordOpenError::exhausted() {
  // Has no figures to give, so the detailed text and the summary read the same.
  return {text_of(Reason::key_exhausted), Reason::key_exhausted};
}

}  // namespace zelto::wire
