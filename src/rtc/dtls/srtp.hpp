#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/secret.hpp"
#include "rtc/rtp/packet_protection.hpp"

struct srtp_ctx_t_;

namespace zelto::rtc {

/// Keys and salts of both directions, as the DTLS handshake exports them.
struct SrtpKeys {
  /// Key of 16 bytes, then salt of 14.
  using Master = SecretArray<30>;
  Master sending;
  Master receiving;
};

/// Seals and opens media packets in place. A packet that has left must be resent as it was sealed: to seal other bytes
/// under the same number would give the key stream away, so that is refused. A peer may use 64 streams: each costs
/// memory.
class SrtpSession final : public PacketProtection {
public:
  explicit SrtpSession(const SrtpKeys& keys);

  std::optional<std::size_t> protect_rtp(std::span<std::uint8_t> buffer, std::size_t size) override;
  std::optional<std::size_t> protect_rtcp(std::span<std::uint8_t> buffer, std::size_t size) override;
  std::optional<std::size_t> unprotect_rtp(std::span<std::uint8_t> packet) override;
  std::optional<std::size_t> unprotect_rtcp(std::span<std::uint8_t> packet) override;

private:
  std::shared_ptr<srtp_ctx_t_> sending_;
  std::shared_ptr<srtp_ctx_t_> receiving_;
  std::vector<std::uint32_t> received_streams_;
};

}  // namespace zelto::rtc
