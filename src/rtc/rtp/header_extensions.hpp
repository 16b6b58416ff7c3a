#pragma once

#include <string_view>

/// The header extensions that the connection itself uses, by the names that descriptions give them.
namespace zelto::rtc::header_extension {

constexpr std::string_view mid = "urn:ietf:params:rtp-hdrext:sdes:mid";
constexpr std::string_view stream_id = "urn:ietf:params:rtp-hdrext:sdes:rtp-stream-id";
constexpr std::string_view repaired_stream_id = "urn:ietf:params:rtp-hdrext:sdes:repaired-rtp-stream-id";
constexpr std::string_view transport_sequence =
    "http://www.ietf.org/id/draft-holmer-rmcat-transport-wide-cc-extensions-01";

}  // namespace zelto::rtc::header_extension
