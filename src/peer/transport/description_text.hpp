#pragma once

#include <string>
#include <string_view>

#include "base/crypto.hpp"

namespace zelto::peer {

/// What the text of a session description says of its candidates.
struct CandidateCounts {
  int host = 0;
  int srflx = 0;
  int relay = 0;
  int prflx = 0;
  int udp = 0;
  int tcp = 0;
  int total = 0;
};
CandidateCounts count_ice_candidates(std::string_view description);

/// For the log: "host 1, srflx 1, relay 0, prflx 0 (udp 2, tcp 0)".
std::string summarize_ice_candidates(std::string_view description);

/// The digest of the certificate that the description promises. Throws a `TransportError` unless there is exactly one,
/// made with SHA-256.
Digest sdp_dtls_fingerprint_sha256(std::string_view description);

}  // namespace zelto::peer
