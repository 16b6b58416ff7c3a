#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/crypto.hpp"
#include "rtc/rtp/codec.hpp"
#include "rtc/rtp/section.hpp"

namespace zelto::rtc {

enum class Direction : std::uint8_t { inactive, sendonly, recvonly, sendrecv };

constexpr bool sends(Direction direction) {
  return direction == Direction::sendonly || direction == Direction::sendrecv;
}
constexpr bool receives(Direction direction) {
  return direction == Direction::recvonly || direction == Direction::sendrecv;
}
constexpr Direction make_direction(bool sends, bool receives) {
  if (sends) return receives ? Direction::sendrecv : Direction::sendonly;
  return receives ? Direction::recvonly : Direction::inactive;
}

/// Who begins the DTLS handshake. An offer leaves it open with "actpass".
enum class DtlsSetup : std::uint8_t { actpass, active, passive };

/// How to reach one side and how to know it.
struct TransportParameters {
  std::string ufrag;
  std::string password;
  std::vector<Digest> fingerprints;  // SHA-256 of the certificate; other kinds are left out
  std::optional<DtlsSetup> setup;
  std::vector<std::string> candidates;  // lines that begin with "candidate:"
  bool candidates_complete = false;

  friend bool operator==(const TransportParameters&, const TransportParameters&) = default;
};

struct HeaderExtension {
  std::uint8_t id = 0;
  std::string uri;

  friend bool operator==(const HeaderExtension&, const HeaderExtension&) = default;
};

/// One line of video, sound or data channels.
struct MediaSection {
  std::string kind;  // "video", "audio", "application" or something unknown
  bool refused = false;
  std::string protocol;
  std::string formats;  // as they stand in the line
  std::string mid;
  TransportParameters transport;

  // Video and sound
  Direction direction = Direction::sendrecv;
  bool rtcp_mux = false;
  bool rtcp_reduced_size = false;
  std::vector<Codec> codecs;
  std::vector<HeaderExtension> extensions;
  std::string stream_id;
  std::string track_id;
  std::string cname;
  std::vector<AnnouncedStream> streams;

  // Data channels
  std::uint16_t sctp_port = 5000;
  std::uint32_t max_message_size = 65'536;

  std::optional<MediaKind> media_kind() const;
  bool is_data() const { return kind == "application"; }

  friend bool operator==(const MediaSection&, const MediaSection&) = default;
};

/// What one side of a connection says about itself.
struct SessionDescription {
  std::uint64_t session_id = 0;
  std::vector<std::string> bundle;  // the lines that share one transport, by mid
  std::vector<MediaSection> sections;

  /// Notes a candidate in each line that uses the transport.
  void add_candidate(const std::string& candidate);
  void complete_candidates();

  friend bool operator==(const SessionDescription&, const SessionDescription&) = default;
};

/// Texts of this length or more are refused unread.
constexpr std::size_t max_description_size = 65'536;

/// Reads a description. Unknown and malformed attributes are ignored wherever they stand; nothing when the text is no
/// description at all.
std::optional<SessionDescription> read_description(std::string_view text);

/// Writes it with CRLF lines. Candidates that would make the text too long for its way to the peer are left out.
std::string write_description(const SessionDescription& description);

}  // namespace zelto::rtc
