/*
 * Turns the text of a session description into a SessionDescription, or into nothing when its
 * frame is broken. read_description cuts the text into lines; an m= line opens a section with its
 * payload types, and an a= line is looked up in a table whose functions change the latest section.
 * Attributes ahead of the first m= line land in a separate section, whose transport values fill
 * gaps in the others once all lines are read. Codecs come into being with the m= line, so rtpmap,
 * fmtp and rtcp-fb can only add to numbers listed there.
 */
#include <algorithm>
#include <array>
#include <charconv>
#include <concepts>
#include <limits>

#include "base/encoding.hpp"
#include "base/text.hpp"
#include "rtc/sdp/description.hpp"

namespace zelto::rtc {
namespace {

// Bounds what a peer can make this side store: a line for "*" adds its entry to every codec of the
// section.
constexpr std::size_t max_feedback_per_codec = 16;

/// Takes the text up to a separator off the front, and the separator with it.
std::string_view take_word(std::string_view& text, char separator = ' ') {
  // Without a separator find gives npos, and the minimum turns that into the whole text.
  const std::size_t end = std::min(text.find(separator), text.size());
  const std::string_view word = text.substr(0, end);
  // Steps over the separator too, but not past the end, which remove_prefix does not allow. "96
  // VP8/90000" gives "96" and leaves "VP8/90000"; "96" alone leaves an empty text.
  text.remove_prefix(std::min(end + 1, text.size()));
  return word;
}

// The text has to be a number from end to end: an empty one, a sign, a space or a trailing letter
// gives nullopt. So does a value too large for T, such as 300 for eight bits.
template <std::unsigned_integral T>
std::optional<T> read_number(std::string_view text, T max = std::numeric_limits<T>::max()) {
  T number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size() || number > max) return std::nullopt;
  return number;
}

// RTP has seven bits for the payload type, hence 127.
std::optional<std::uint8_t> read_payload_type(std::string_view text) {
  return read_number<std::uint8_t>(text, 127);
}

// Attributes of a line. Each gets what stands behind the colon.

void read_fingerprint(MediaSection& section, std::string_view value) {
  // The left side runs first and takes the algorithm off, so the size is that of the digits alone:
  // 32 pairs and the 31 colons between them, 95 characters.
  if (!equal_ignoring_ascii_case(take_word(value), "sha-256") || value.size() != 32 * 3 - 1) return;
  std::string digits;
  for (std::size_t i = 0; i < value.size(); ++i) {
    // Every third character, at 2, 5, 8 and so on, has to be a colon; the others are collected as
    // digits.
    if (i % 3 != 2) {
      digits += value[i];
    } else if (value[i] != ':') {
      return;
    }
  }
  const auto bytes = from_hex(digits);
  if (!bytes) return;
  // The entry is added only after all checks, so a bad line leaves no half-filled fingerprint
  // behind.
  std::ranges::copy(*bytes, section.transport.fingerprints.emplace_back().begin());
}

// Any other word, such as "holdconn", leaves the value as it was.
void read_setup(MediaSection& section, std::string_view value) {
  if (value == "actpass") section.transport.setup = DtlsSetup::actpass;
  if (value == "active") section.transport.setup = DtlsSetup::active;
  if (value == "passive") section.transport.setup = DtlsSetup::passive;
}

// Gives nullptr for a number that is unreadable or was not on the m= line. The pointer holds only
// until section.codecs grows.
Codec* find_codec(MediaSection& section, std::string_view payload_type) {
  const auto type = read_payload_type(payload_type);
  const auto found = type ? std::ranges::find(section.codecs, *type, &Codec::payload_type) : section.codecs.end();
  return found == section.codecs.end() ? nullptr : &*found;
}

// "111 opus/48000/2" is taken apart into 111, "opus", 48000 and 2.
void read_rtpmap(MediaSection& section, std::string_view value) {
  Codec* const codec = find_codec(section, take_word(value));
  const std::string_view name = take_word(value, '/');
  const auto clock_rate = read_number<std::uint32_t>(take_word(value, '/'));
  // Nothing is written before the required parts are known. A codec that never gets a name is
  // removed at the end of read_description.
  if (codec == nullptr || name.empty() || !clock_rate || *clock_rate == 0) return;
  codec->name = name;
  codec->clock_rate = *clock_rate;
  // A missing count means one channel for audio. Video gets 0, the value the media engine
  // registers its video codecs with and compares against.
  codec->channels = read_number<std::uint16_t>(value).value_or(codec->kind == MediaKind::audio ? 1 : 0);
}

void read_fmtp(MediaSection& section, std::string_view value) {
  Codec* const codec = find_codec(section, take_word(value));
  if (codec != nullptr) codec->parameters = value;
}

void read_rtcp_fb(MediaSection& section, std::string_view value) {
  const std::string_view payload_type = take_word(value);
  for (Codec& codec : section.codecs) {
    // An unreadable number is an empty optional, which equals no payload type, so such a line
    // reaches no codec.
    if (payload_type != "*" && read_payload_type(payload_type) != codec.payload_type) continue;
    if (codec.feedback.size() < max_feedback_per_codec && !codec.has_feedback(value))
      codec.feedback.emplace_back(value);
  }
}

void read_extmap(MediaSection& section, std::string_view value) {
  std::string_view number = take_word(value);
  const auto id = read_number<std::uint8_t>(take_word(number, '/'));  // a direction may follow
  const std::string_view uri = take_word(value);
  // Id 0 is dropped because negotiation uses it for an extension that is not there.
  if (id && *id != 0 && !uri.empty()) section.extensions.push_back({*id, std::string(uri)});
}

void read_msid(MediaSection& section, std::string_view value) {
  section.stream_id = take_word(value);
  section.track_id = take_word(value);
}

// Finds the stream or adds it, so streams stand in the order of their first mention. The reference
// holds only until the next one is added.
AnnouncedStream& announced(MediaSection& section, std::uint32_t ssrc) {
  const auto found = std::ranges::find(section.streams, ssrc, &AnnouncedStream::ssrc);
  return found != section.streams.end() ? *found : section.streams.emplace_back(AnnouncedStream{ssrc, std::nullopt});
}

void read_ssrc(MediaSection& section, std::string_view value) {
  const auto ssrc = read_number<std::uint32_t>(take_word(value));
  if (!ssrc) return;
  // Comes before the name is looked at: any line with a readable number announces its stream.
  announced(section, *ssrc);
  const std::string_view name = take_word(value, ':');
  if (name == "cname") section.cname = value;
  if (name == "msid" && section.track_id.empty()) read_msid(section, value);
}

// The first number is the original, the second repairs it: "FID 10 20" sets repaired_ssrc of 20 to
// 10. Further numbers are ignored.
void read_ssrc_group(MediaSection& section, std::string_view value) {
  if (take_word(value) != "FID") return;
  const auto original = read_number<std::uint32_t>(take_word(value));
  const auto repairs = read_number<std::uint32_t>(take_word(value));
  if (!original || !repairs || *original == *repairs) return;
  announced(section, *original);
  announced(section, *repairs).repaired_ssrc = original;
}

struct Attribute {
  std::string_view name;
  void (*read)(MediaSection& section, std::string_view value);
};

// Names have to match exactly. Functions for plain flags ignore the value, which is empty when
// there was no colon.
constexpr Attribute attributes[] = {
    {"mid", [](MediaSection& section, std::string_view value) { section.mid = value; }},
    {"ice-ufrag", [](MediaSection& section, std::string_view value) { section.transport.ufrag = value; }},
    {"ice-pwd", [](MediaSection& section, std::string_view value) { section.transport.password = value; }},
    {"fingerprint", read_fingerprint},
    {"setup", read_setup},
    {"end-of-candidates",
     [](MediaSection& section, std::string_view) { section.transport.candidates_complete = true; }},
    {"sendrecv", [](MediaSection& section, std::string_view) { section.direction = Direction::sendrecv; }},
    {"sendonly", [](MediaSection& section, std::string_view) { section.direction = Direction::sendonly; }},
    {"recvonly", [](MediaSection& section, std::string_view) { section.direction = Direction::recvonly; }},
    {"inactive", [](MediaSection& section, std::string_view) { section.direction = Direction::inactive; }},
    // A line with port 0 that will share another line's transport.
    {"bundle-only", [](MediaSection& section, std::string_view) { section.refused = false; }},
    {"rtcp-mux", [](MediaSection& section, std::string_view) { section.rtcp_mux = true; }},
    {"rtcp-rsize", [](MediaSection& section, std::string_view) { section.rtcp_reduced_size = true; }},
    {"rtpmap", read_rtpmap},
    {"fmtp", read_fmtp},
    {"rtcp-fb", read_rtcp_fb},
    {"extmap", read_extmap},
    {"msid", read_msid},
    {"ssrc", read_ssrc},
    {"ssrc-group", read_ssrc_group},
    {"sctp-port",
     [](MediaSection& section, std::string_view value) {
       // An unreadable number, or one above 65535, keeps the value the section had.
       section.sctp_port = read_number<std::uint16_t>(value).value_or(section.sctp_port);
     }},
    {"max-message-size",
     [](MediaSection& section, std::string_view value) {
       section.max_message_size = read_number<std::uint32_t>(value).value_or(section.max_message_size);
     }},
};

void read_attribute(MediaSection& section, std::string_view text) {
  if (text.starts_with("candidate:")) {
    // Stored with its "candidate:" in front, as the writer only puts "a=" before it.
    section.transport.candidates.emplace_back(text);
    return;
  }
  const std::string_view name = take_word(text, ':');
  const auto* const known = std::ranges::find(attributes, name, &Attribute::name);
  if (known != std::end(attributes)) known->read(section, text);
}

/// "video 9 UDP/TLS/RTP/SAVPF 102 103"
std::optional<MediaSection> read_media_line(std::string_view value) {
  MediaSection section;
  section.kind = take_word(value);
  // The port may carry a count, as in "9/2"; only the part before the slash is read.
  std::string_view ports = take_word(value);
  const auto port = read_number<std::uint16_t>(take_word(ports, '/'));
  section.protocol = take_word(value);
  // Keeps the list as it was sent, including numbers that get no codec below; a refusing answer
  // repeats it.
  section.formats = value;
  if (section.kind.empty() || !port || section.protocol.empty() || value.empty()) return std::nullopt;
  section.refused = *port == 0;
  const auto kind = section.media_kind();
  // Kinds without codecs, such as "application", skip the loop. Each turn takes a word off, so it
  // ends even when a number is skipped.
  while (kind && !value.empty()) {
    const auto type = read_payload_type(take_word(value));
    // Unreadable and repeated numbers get no codec: "96 96 300" gives one, 96.
    if (!type || std::ranges::find(section.codecs, *type, &Codec::payload_type) != section.codecs.end()) continue;
    Codec& codec = section.codecs.emplace_back();
    codec.kind = *kind;
    codec.payload_type = *type;
  }
  return section;
}

/// What stands before the first line of media holds for each that doesn't say otherwise.
void inherit(MediaSection& section, const MediaSection& session) {
  // Runs after the last line, when it is clear what a section left out. Fingerprints are taken
  // over only if the section has none itself; the two lists are not mixed.
  TransportParameters& own = section.transport;
  if (own.ufrag.empty()) own.ufrag = session.transport.ufrag;
  if (own.password.empty()) own.password = session.transport.password;
  if (own.fingerprints.empty()) own.fingerprints = session.transport.fingerprints;
  if (!own.setup) own.setup = session.transport.setup;
}

void read_bundle(SessionDescription& description, std::string_view value) {
  // The first BUNDLE group counts; later ones and groups of another kind are ignored.
  if (take_word(value) != "BUNDLE" || !description.bundle.empty()) return;
  while (!value.empty()) description.bundle.emplace_back(take_word(value));
}

}  // namespace

std::optional<SessionDescription> read_description(std::string_view text) {
  if (text.size() >= max_description_size) return std::nullopt;
  SessionDescription description;
  MediaSection session;
  bool is_first = true;
  while (!text.empty()) {
    std::string_view line = take_word(text, '\n');
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.empty()) continue;
    if (line.size() < 2 || line[1] != '=') return std::nullopt;
    // The exchange clears the flag at the first line that is not blank, so the version is checked
    // exactly once.
    if (std::exchange(is_first, false) && line != "v=0") return std::nullopt;
    const std::string_view value = line.substr(2);
    if (line[0] == 'm') {
      auto section = read_media_line(value);
      if (!section) return std::nullopt;
      description.sections.push_back(std::move(*section));
    } else if (line[0] == 'o') {
      std::string_view rest = value;
      take_word(rest);
      // The id is the second word, behind the user name; an unreadable one becomes 0.
      description.session_id = read_number<std::uint64_t>(take_word(rest)).value_or(0);
    } else if (line[0] == 'a' && description.sections.empty() && value.starts_with("group:")) {
      // Skips the six characters of "group:".
      read_bundle(description, value.substr(6));
    } else if (line[0] == 'a') {
      read_attribute(description.sections.empty() ? session : description.sections.back(), value);
    }
  }
  // Still set when the text was empty or held nothing but blank lines.
  if (is_first) return std::nullopt;
  for (MediaSection& section : description.sections) {
    inherit(section, session);
    // Has to wait until here, since an rtpmap line may stand anywhere below its m= line.
    std::erase_if(section.codecs, [](const Codec& codec) { return codec.name.empty(); });
  }
  return description;
}

}  // namespace zelto::rtc
