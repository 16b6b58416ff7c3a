/*
 * Describes how far a recording has got, as a phase with an optional error text, and how both are
 * written as JSON.
 */
#pragma once

#include <optional>
#include <string>

#include "base/json.hpp"

namespace zelto::session {

enum class RecordingPhase { ready, waiting_for_video, recording, saving, saved, saved_partial, error };
constexpr auto json_words(json::Tag<RecordingPhase>) {
  // A phase added to the enumeration needs its word here as well. The words reach the outside as
  // text, so renaming one changes the JSON.
  return json::words<RecordingPhase>({{"ready", RecordingPhase::ready},
                                      {"waiting_for_video", RecordingPhase::waiting_for_video},
                                      {"recording", RecordingPhase::recording},
                                      {"saving", RecordingPhase::saving},
                                      {"saved", RecordingPhase::saved},
                                      {"saved_partial", RecordingPhase::saved_partial},
                                      {"error", RecordingPhase::error}});
}

/// How far the recording of a session has got.
struct RecordingStatus {
  RecordingPhase phase = RecordingPhase::ready;
  std::optional<std::string> message;  // of an error
};
constexpr auto json_record(json::Tag<RecordingStatus>) {
  // Without a message the field is left out instead of being written as null, so a fresh status
  // becomes {"phase":"ready"}.
  return json::record(json::field("phase", &RecordingStatus::phase),
                      json::field("message", &RecordingStatus::message, json::omitted_when_none));
}

}  // namespace zelto::session
