#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tl/expected.hpp>
#include <vector>

#include "rtc/rtp/section.hpp"
#include "rtc/sdp/description.hpp"
#include "rtc/sdp/media_engine.hpp"

namespace zelto::rtc {

/// The stream that this side sends on a line.
struct SentTrack {
  std::uint32_t ssrc = 0;
  std::string stream_id;
  std::string track_id;
};

/// What this side wants from one line of video or sound.
struct Transceiver {
  MediaKind kind = MediaKind::video;
  Direction direction = Direction::recvonly;
  std::optional<SentTrack> sent;
  std::string mid;  // its line in the descriptions; empty until it has one
};

/// What this side brings into its descriptions beside its transceivers.
struct LocalParameters {
  std::uint64_t session_id = 0;
  std::string cname;
  TransportParameters transport;  // the descriptions choose `setup`
  bool has_data_channels = false;
  std::uint32_t max_message_size = 65'536;
};

/// Gives every transceiver a line, then one line to the data channels.
SessionDescription make_offer(const MediaEngine& engine, std::vector<Transceiver>& transceivers,
                              const LocalParameters& local);

/// Takes the peer's offer: each of its lines that this side can serve gets a waiting transceiver, or a new one that
/// receives. Otherwise tells what is wrong with the offer.
tl::expected<void, std::string> accept_offer(const MediaEngine& engine, const SessionDescription& offer,
                                             std::vector<Transceiver>& transceivers);

/// Answers an offer that was accepted.
SessionDescription make_answer(const MediaEngine& engine, const SessionDescription& offer,
                               const std::vector<Transceiver>& transceivers, const LocalParameters& local);

/// What an offer and its answer settled.
struct Agreement {
  TransportParameters peer;
  Digest peer_fingerprint{};
  bool begins_dtls = false;  // this side does
  std::vector<RtpSection> media;

  struct DataChannels {
    std::uint16_t port;
    std::uint32_t max_message_size;  // 0: no limit
  };
  std::optional<DataChannels> data;
};

enum class LocalRole : std::uint8_t { offerer, answerer };

/// Otherwise tells why the two descriptions do not fit together.
tl::expected<Agreement, std::string> agree(const MediaEngine& engine, LocalRole role, const SessionDescription& local,
                                           const SessionDescription& peer);

}  // namespace zelto::rtc
