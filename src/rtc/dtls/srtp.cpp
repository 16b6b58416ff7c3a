/*
 * Protects and opens RTP and RTCP packets in place with libsrtp, using one context for sending and
 * one for receiving. Sizes are checked before the library is called, and an empty result means
 * that the packet was not processed. Received packets also pass a limit on the number of streams,
 * shared by both kinds.
 */
#include "rtc/dtls/srtp.hpp"

#include <srtp2/srtp.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <stdexcept>

namespace zelto::rtc {
namespace {

constexpr unsigned long replay_window = 1024;
constexpr std::size_t rtp_header_size = 12;
constexpr std::size_t rtcp_header_size = 8;
constexpr std::size_t most_received_streams = 64;

/// Where libsrtp stands on NSS, that makes the whole application ignore SIGPIPE, and the programs that it starts.
srtp_err_status_t initialize_srtp() {
  struct sigaction of_application;
  sigaction(SIGPIPE, nullptr, &of_application);
  const srtp_err_status_t status = srtp_init();
  sigaction(SIGPIPE, &of_application, nullptr);
  return status;
}

std::shared_ptr<srtp_ctx_t_> make_context(srtp_ssrc_type_t streams, const SrtpKeys::Master& master) {
  // Runs once for the whole process. If it fails, the result stays, and every later call throws.
  static const bool ready = initialize_srtp() == srtp_err_status_ok;
  // The policy wants a pointer to bytes that may be changed, so it gets a copy, which lives until
  // the context has been created.
  SrtpKeys::Master key = master;
  srtp_policy_t policy = {};
  srtp_crypto_policy_set_aes_cm_128_hmac_sha1_80(&policy.rtp);
  srtp_crypto_policy_set_aes_cm_128_hmac_sha1_80(&policy.rtcp);
  policy.ssrc.type = streams;
  policy.key = key.data();
  policy.window_size = replay_window;
  policy.allow_repeat_tx = 0;
  srtp_t context = nullptr;
  if (!ready || srtp_create(&context, &policy) != srtp_err_status_ok) {
    throw std::runtime_error("cannot set up media encryption");
  }
  return {context, srtp_dealloc};
}

using Operation = srtp_err_status_t (*)(srtp_t, void*, int*);

std::optional<std::size_t> run(Operation operation, srtp_t context, std::span<std::uint8_t> packet) {
  // Goes in as the present length and comes back as the new one: protecting an RTP packet of 100
  // bytes adds a tag of 10 and gives 110.
  int size = static_cast<int>(packet.size());
  if (operation(context, packet.data(), &size) != srtp_err_status_ok) return std::nullopt;
  return static_cast<std::size_t>(size);
}

/// The number of the stream stands at another place in the two kinds of packets.
std::uint32_t stream_of(BytesView packet, std::size_t offset) {
  // Copied because the packet may not be aligned for a 32-bit read. The byte order stays that of
  // the network, which is enough for comparing.
  std::uint32_t stream;
  std::memcpy(&stream, packet.data() + offset, sizeof stream);
  return stream;
}

/// Opens a packet of a known stream, or of one more while there may be more.
std::optional<std::size_t> open(Operation operation, srtp_t context, std::span<std::uint8_t> packet,
                                std::uint32_t stream, std::vector<std::uint32_t>& known) {
  const bool is_known = std::find(known.begin(), known.end(), stream) != known.end();
  // The context accepts any inbound stream and keeps state for each, so a 65th is turned away
  // before the library sees it.
  if (!is_known && known.size() == most_received_streams) return std::nullopt;
  const auto size = run(operation, context, packet);
  // Noted only after the packet has passed the library's checks, so a packet that fails them uses
  // up no place.
  if (size && !is_known) known.push_back(stream);
  return size;
}

bool fits(std::span<std::uint8_t> buffer, std::size_t size, std::size_t header_size) {
  // The order matters: the subtraction would wrap around if `size` were larger than the buffer.
  return size >= header_size && size <= buffer.size() && buffer.size() - size >= SrtpSession::trailer_room;
}

}  // namespace

SrtpSession::SrtpSession(const SrtpKeys& keys)
    : sending_(make_context(ssrc_any_outbound, keys.sending)),
      receiving_(make_context(ssrc_any_inbound, keys.receiving)) {}

std::optional<std::size_t> SrtpSession::protect_rtp(std::span<std::uint8_t> buffer, std::size_t size) {
  if (!fits(buffer, size, rtp_header_size)) return std::nullopt;
  // The library writes the trailer behind the given part, into the room that `fits` has made sure
  // of.
  return run(srtp_protect, sending_.get(), buffer.first(size));
}

std::optional<std::size_t> SrtpSession::protect_rtcp(std::span<std::uint8_t> buffer, std::size_t size) {
  if (!fits(buffer, size, rtcp_header_size)) return std::nullopt;
  return run(srtp_protect_rtcp, sending_.get(), buffer.first(size));
}

std::optional<std::size_t> SrtpSession::unprotect_rtp(std::span<std::uint8_t> packet) {
  if (packet.size() < rtp_header_size) return std::nullopt;
  // The stream number takes bytes 8 to 11 of an RTP header, which the length check above
  // guarantees.
  return open(srtp_unprotect, receiving_.get(), packet, stream_of(packet, 8), received_streams_);
}

std::optional<std::size_t> SrtpSession::unprotect_rtcp(std::span<std::uint8_t> packet) {
  if (packet.size() < rtcp_header_size) return std::nullopt;
  // In RTCP it takes bytes 4 to 7. A stream already known from RTP needs no second place.
  return open(srtp_unprotect_rtcp, receiving_.get(), packet, stream_of(packet, 4), received_streams_);
}

}  // namespace zelto::rtc
