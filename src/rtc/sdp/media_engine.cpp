/*
 * Keeps the codecs and header extensions this side supports and works out what it has in common
 * with a peer's offer. Registration fills two lists, whose order is also the order in an offer.
 * For an answer, matching_codecs looks up each offered codec with find_match, falls back to
 * find_substitute for H.264, and returns the offered entries with parameters and feedback cut to
 * what both sides can do. H.264 needs its own comparison because its profile, level and packet
 * mode hide in the parameters.
 */
#include "rtc/sdp/media_engine.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <string>

#include "base/encoding.hpp"

namespace zelto::rtc {
namespace {

/// What H.264 parameters say about a decoder.
struct H264Profile {
  // These values are the bytes of "42e01f" and stay in place when the parameter is present but is
  // not three bytes of hexadecimal.
  std::uint8_t profile = 0x42;
  std::uint8_t constraints = 0xe0;
  std::uint8_t level = 0x1f;

  explicit H264Profile(const Codec& codec) {
    const auto stated = from_hex(codec.parameter("profile-level-id").value_or("42e01f"));
    if (!stated || stated->size() != 3) return;
    // "64002a" gives profile 0x64, constraints 0x00 and level 0x2a.
    profile = (*stated)[0];
    constraints = (*stated)[1];
    level = (*stated)[2];
  }

  /// Three ways to write it mean the constrained baseline profile.
  bool is_constrained_baseline() const {
    // The constraint bits decide: 42e01f passes since 0xe0 holds 0x40, while 42001f does not.
    return (profile == 0x42 && (constraints & 0x40) != 0) || (profile == 0x4d && (constraints & 0x80) != 0) ||
           (profile == 0x58 && (constraints & 0xc0) == 0xc0);
  }

  /// Baseline, Main, Extended and High.
  bool can_decode_constrained_baseline() const {
    return profile == 0x42 || profile == 0x4d || profile == 0x58 || profile == 0x64;
  }

  // Leaves the level out, which h264_answer settles later. Constrained baseline equals itself in
  // any spelling, so 42e0 and 4d80 match; other profiles need the same profile byte and the same
  // two bits of 0x0c.
  bool is_same_profile(const H264Profile& other) const {
    if (is_constrained_baseline() || other.is_constrained_baseline()) {
      return is_constrained_baseline() && other.is_constrained_baseline();
    }
    return profile == other.profile && (constraints & 0x0c) == (other.constraints & 0x0c);
  }
};

bool is_h264(const Codec& codec) {
  return codec.is_named("H264");
}

std::string_view packetization_mode(const Codec& codec) {
  // A codec that does not state the mode uses mode 0.
  return codec.parameter("packetization-mode").value_or("0");
}

// Parameters count for H.264 only. Any repair codec with the same clock rate therefore matches any
// other, and matching_codecs has to check afterwards what it repairs.
bool matches(const Codec& own, const Codec& offered) {
  if (own.kind != offered.kind || !own.is_named(offered.name) || own.clock_rate != offered.clock_rate ||
      own.channels != offered.channels) {
    return false;
  }
  return !is_h264(own) || (packetization_mode(own) == packetization_mode(offered) &&
                           H264Profile(own).is_same_profile(H264Profile(offered)));
}

// Mode 1 allows one unit of video to be spread over several packets.
bool can_be_split(const Codec& codec) {
  return is_h264(codec) && packetization_mode(codec) == "1";
}

/// Each side may state its own level when both allow it; otherwise the lower one holds for both.
std::string h264_answer(const Codec& own, const Codec& offered) {
  // Keeps the profile and constraints in the spelling of the offer; only the level may change.
  H264Profile answer(offered);
  const std::uint8_t own_level = H264Profile(own).level;
  const bool may_differ =
      own.parameter("level-asymmetry-allowed") == "1" && offered.parameter("level-asymmetry-allowed") == "1";
  // With own level 0x2a and 0x1f offered, the answer says 2a if both sides allow a difference and
  // 1f if not. A missing parameter counts as not allowed.
  answer.level = may_differ ? own_level : std::min(own_level, answer.level);
  return fmt::format("level-asymmetry-allowed=1;packetization-mode={};profile-level-id={:02x}{:02x}{:02x}",
                     packetization_mode(own), answer.profile, answer.constraints, answer.level);
}

}  // namespace

void MediaEngine::register_default_codecs() {
  const std::vector<std::string> feedback = {"goog-remb", "ccm fir", "nack", "nack pli"};
  // Each H.264 entry takes two numbers, its own and the next one for its repairs: 102 comes with
  // 103, whose "apt=102" points back.
  const auto h264 = [&](std::uint8_t type, std::string parameters) {
    register_codec({MediaKind::video, type, "H264", 90'000, 0, std::move(parameters), feedback});
    register_codec(
        {MediaKind::video, static_cast<std::uint8_t>(type + 1), "rtx", 90'000, 0, fmt::format("apt={}", type)});
  };
  h264(102, "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=64002a");
  h264(104, "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f");
  h264(106, "level-asymmetry-allowed=1;packetization-mode=0;profile-level-id=42e01f");
  register_codec({MediaKind::audio, 111, "opus", 48'000, 2, "minptime=10;useinbandfec=1"});
}

void MediaEngine::register_codec(Codec codec) {
  codecs_.push_back(std::move(codec));
}

// Repair codecs are left out, and feedback already there is not added twice, so a repeated call
// changes nothing.
void MediaEngine::register_feedback(MediaKind kind, std::string_view feedback) {
  for (Codec& codec : codecs_) {
    if (codec.kind != kind || codec.is_named("rtx") || codec.has_feedback(feedback)) continue;
    codec.feedback.emplace_back(feedback);
  }
}

void MediaEngine::register_header_extension(MediaKind kind, std::string_view uri) {
  auto found = std::ranges::find(extensions_, uri, [](const Extension& known) { return known.extension.uri; });
  if (found == extensions_.end()) {
    // One number everywhere, since all lines share one transport.
    const auto id = static_cast<std::uint8_t>(extensions_.size() + 1);
    // The result has to replace the old iterator, which is no longer valid when the vector moves
    // its contents.
    found = extensions_.insert(found, Extension{{id, std::string(uri)}});
  }
  (kind == MediaKind::audio ? found->for_audio : found->for_video) = true;
}

std::vector<Codec> MediaEngine::codecs(MediaKind kind) const {
  std::vector<Codec> wanted;
  std::ranges::copy_if(codecs_, std::back_inserter(wanted), [&](const Codec& codec) { return codec.kind == kind; });
  return wanted;
}

std::vector<HeaderExtension> MediaEngine::header_extensions(MediaKind kind) const {
  std::vector<HeaderExtension> wanted;
  for (const Extension& known : extensions_) {
    if (known.is_for(kind)) wanted.push_back(known.extension);
  }
  return wanted;
}

// The first registered match wins. The pointer holds until the next codec is registered.
const Codec* MediaEngine::find_match(const Codec& offered) const {
  const auto found = std::ranges::find_if(codecs_, [&](const Codec& own) { return matches(own, offered); });
  return found == codecs_.end() ? nullptr : &*found;
}

/// For a peer that names no profile of ours but can decode the simplest.
const Codec* MediaEngine::find_substitute(const Codec& offered) const {
  // Both sides need mode 1 here, so the answer can state the same mode as the offer.
  if (!can_be_split(offered) || !H264Profile(offered).can_decode_constrained_baseline()) return nullptr;
  const auto found = std::ranges::find_if(
      codecs_, [](const Codec& own) { return can_be_split(own) && H264Profile(own).is_constrained_baseline(); });
  return found == codecs_.end() ? nullptr : &*found;
}

std::vector<Codec> MediaEngine::matching_codecs(MediaKind kind, std::span<const Codec> offered) const {
  // Substitutes come in only if no offered H.264 entry with mode 1 has a real match; otherwise the
  // peer's other profiles are left out.
  const bool needs_substitute = std::ranges::none_of(
      offered, [&](const Codec& theirs) { return can_be_split(theirs) && find_match(theirs) != nullptr; });
  std::vector<Codec> matching;
  for (const Codec& theirs : offered) {
    const Codec* own = theirs.kind == kind ? find_match(theirs) : nullptr;
    if (own == nullptr && theirs.kind == kind && needs_substitute) own = find_substitute(theirs);
    if (own == nullptr) continue;
    // Starts as a copy of the offered entry, which keeps the payload type of the offer.
    Codec& agreed = matching.emplace_back(theirs);
    if (is_h264(*own)) agreed.parameters = h264_answer(*own, theirs);
    // A repair codec keeps the offered parameters, since its "apt" points to a number of the offer
    // and not to one of ours.
    if (!is_h264(*own) && !own->is_named("rtx")) agreed.parameters = own->parameters;
    std::erase_if(agreed.feedback, [&](const std::string& feedback) { return !own->has_feedback(feedback); });
  }
  // Repairs of a codec that did not match have nothing to repair.
  std::erase_if(matching, [&, known = matching](const Codec& codec) {
    // Looks into a copy, because erase_if moves entries of the list while it runs. A repair codec
    // with "apt=108" stays only if 108 itself was matched.
    return codec.is_named("rtx") && std::ranges::none_of(known, [&](const Codec& other) {
             return !other.is_named("rtx") && codec.repaired_payload_type() == other.payload_type;
           });
  });
  return matching;
}

std::vector<HeaderExtension> MediaEngine::matching_extensions(MediaKind kind,
                                                              std::span<const HeaderExtension> offered) const {
  std::vector<HeaderExtension> matching;
  // The order is that of registration here, while the numbers are those of the offer.
  for (const Extension& known : extensions_) {
    const auto found = std::ranges::find(offered, known.extension.uri, &HeaderExtension::uri);
    if (known.is_for(kind) && found != offered.end()) matching.push_back(*found);
  }
  return matching;
}

}  // namespace zelto::rtc
