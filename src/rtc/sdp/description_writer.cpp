/*
 * Writes a SessionDescription as text that read_description can read back. write_description puts
 * down the session lines and then one block per section, handing each an equal share of the room
 * for candidates. All functions append to the same string, and the candidates come last in a block
 * because their limit is measured from the length the text has by then.
 */
#include <fmt/format.h>

#include <iterator>

#include "rtc/sdp/description.hpp"

namespace zelto::rtc {
namespace {

/// What the way to the peer carries for certain is some 50,000 bytes; the application adds lines of its own.
constexpr std::size_t max_candidate_bytes = 40'000;

// Adds the line end itself, so forms are passed without one. The form is checked against its
// arguments when compiling.
template <class... Arguments>
void line(std::string& text, fmt::format_string<Arguments...> form, Arguments&&... arguments) {
  fmt::format_to(std::back_inserter(text), form, std::forward<Arguments>(arguments)...);
  text += "\r\n";
}

std::string_view setup_name(DtlsSetup setup) {
  if (setup == DtlsSetup::actpass) return "actpass";
  return setup == DtlsSetup::active ? "active" : "passive";
}

std::string_view direction_name(Direction direction) {
  if (direction == Direction::sendrecv) return "sendrecv";
  if (direction == Direction::sendonly) return "sendonly";
  return direction == Direction::recvonly ? "recvonly" : "inactive";
}

void write_transport(std::string& text, const TransportParameters& transport) {
  line(text, "a=ice-ufrag:{}", transport.ufrag);
  line(text, "a=ice-pwd:{}", transport.password);
  // Tells the peer that candidates may still follow after this description.
  line(text, "a=ice-options:trickle");
  for (const Digest& fingerprint : transport.fingerprints) {
    // Two capital digits per byte, joined by colons: 0x54 and 0x0a give "54:0A". The reader
    // insists on this width.
    line(text, "a=fingerprint:sha-256 {:02X}", fmt::join(fingerprint, ":"));
  }
  if (transport.setup) line(text, "a=setup:{}", setup_name(*transport.setup));
}

void write_candidates(std::string& text, const TransportParameters& transport, std::size_t max_bytes) {
  const std::size_t end = text.size() + max_bytes;
  for (const std::string& candidate : transport.candidates) {
    // The 4 bytes are "a=" and the line end. The first candidate that does not fit ends the list,
    // so what is written is an unbroken beginning of it.
    if (text.size() + candidate.size() + 4 > end) break;
    line(text, "a={}", candidate);
  }
  if (transport.candidates_complete) line(text, "a=end-of-candidates");
}

void write_codec(std::string& text, const Codec& codec) {
  // Left out for 0 and 1, which the reader fills in by the kind: "opus/48000/2", but "H264/90000".
  const std::string channels = codec.channels > 1 ? fmt::format("/{}", codec.channels) : "";
  line(text, "a=rtpmap:{} {}/{}{}", codec.payload_type, codec.name, codec.clock_rate, channels);
  if (!codec.parameters.empty()) line(text, "a=fmtp:{} {}", codec.payload_type, codec.parameters);
  for (const std::string& feedback : codec.feedback) line(text, "a=rtcp-fb:{} {}", codec.payload_type, feedback);
}

void write_streams(std::string& text, const MediaSection& section) {
  if (!section.track_id.empty()) line(text, "a=msid:{} {}", section.stream_id, section.track_id);
  for (const AnnouncedStream& stream : section.streams) {
    // The original goes first, as the reader expects: stream 20 that repairs 10 gives "FID 10 20".
    if (stream.repaired_ssrc) line(text, "a=ssrc-group:FID {} {}", *stream.repaired_ssrc, stream.ssrc);
  }
  for (const AnnouncedStream& stream : section.streams) {
    line(text, "a=ssrc:{} cname:{}", stream.ssrc, section.cname);
    // Repeats the track for each stream, for peers that look for it here and not in a=msid.
    if (!section.track_id.empty()) line(text, "a=ssrc:{} msid:{} {}", stream.ssrc, section.stream_id, section.track_id);
  }
}

void write_media(std::string& text, const MediaSection& section) {
  line(text, "a={}", direction_name(section.direction));
  if (section.rtcp_mux) line(text, "a=rtcp-mux");
  if (section.rtcp_reduced_size) line(text, "a=rtcp-rsize");
  for (const Codec& codec : section.codecs) write_codec(text, codec);
  for (const HeaderExtension& extension : section.extensions) line(text, "a=extmap:{} {}", extension.id, extension.uri);
  write_streams(text, section);
}

void write_section(std::string& text, const MediaSection& section, std::size_t candidate_room) {
  // Port 9 only says that the line is in use, as ICE finds the real one; port 0 refuses it.
  line(text, "m={} {} {} {}", section.kind, section.refused ? 0 : 9, section.protocol, section.formats);
  line(text, "c=IN IP4 0.0.0.0");
  if (!section.mid.empty()) line(text, "a=mid:{}", section.mid);
  if (section.refused) {
    // A refused section ends here, without transport, codecs or candidates.
    line(text, "a=inactive");
    return;
  }
  write_transport(text, section.transport);
  if (section.is_data()) {
    line(text, "a=sctp-port:{}", section.sctp_port);
    line(text, "a=max-message-size:{}", section.max_message_size);
  } else {
    write_media(text, section);
  }
  write_candidates(text, section.transport, candidate_room);
}

}  // namespace

std::string write_description(const SessionDescription& description) {
  std::string text;
  line(text, "v=0");
  line(text, "o=- {} 1 IN IP4 0.0.0.0", description.session_id);
  line(text, "s=-");
  line(text, "t=0 0");
  if (!description.bundle.empty()) line(text, "a=group:BUNDLE {}", fmt::join(description.bundle, " "));
  for (const MediaSection& section : description.sections) {
    // Three sections get 13,333 bytes each; refused ones count in the division too. Without
    // sections the loop does not run, so nothing is divided by zero.
    write_section(text, section, max_candidate_bytes / description.sections.size());
  }
  return text;
}

}  // namespace zelto::rtc
