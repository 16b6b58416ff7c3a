/*
 * Tells video and audio sections from others, and spreads candidates and their completion over all
 * sections not refused.
 */
#include "rtc/sdp/description.hpp"

namespace zelto::rtc {

std::optional<MediaKind> MediaSection::media_kind() const {
  for (const MediaKind known : {MediaKind::video, MediaKind::audio}) {
    if (kind == media_kind_name(known)) return known;
  }
  // Data channels and unknown kinds end here, so callers must expect nothing.
  return std::nullopt;
}

void SessionDescription::add_candidate(const std::string& candidate) {
  for (MediaSection& section : sections) {
    if (!section.refused) section.transport.candidates.push_back(candidate);
  }
}

void SessionDescription::complete_candidates() {
  for (MediaSection& section : sections) {
    if (!section.refused) section.transport.candidates_complete = true;
  }
}

}  // namespace zelto::rtc
