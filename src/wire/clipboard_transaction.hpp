#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/clock.hpp"
#include "base/crypto.hpp"
#include "base/secret.hpp"
#include "wire/clipboard_payload.hpp"
#include "wire/clipboard_record.hpp"

namespace zelto::wire {

inline constexpr std::string_view clipboard_transaction_error_text =
    "invalid, expired or incomplete clipboard transaction";

/// Collects one incoming transfer and gives its content only when all of it arrived in time and unchanged.
class ClipboardTransaction {
public:
  /// For a text: up to 1 MiB within 15 s. Nothing for a record that may not begin one.
  static std::optional<ClipboardTransaction> begin_text(const ClipboardRecord& begin, Instant now);
  /// For pictures and files: up to 32 MiB within 120 s.
  static std::optional<ClipboardTransaction> begin_large(const ClipboardRecord& begin, Instant now);
  /// For print jobs, which nobody waits for: up to 32 MiB, with no more than 120 s from one chunk to the next.
  static std::optional<ClipboardTransaction> begin_print_job(const ClipboardRecord& begin, Instant now);

  std::uint64_t id() const { return id_; }
  const Digest& digest() const { return digest_; }
  Instant deadline() const { return deadline_; }

  /// Takes the next chunk. Any other record is refused and changes nothing.
  [[nodiscard]] bool append(const ClipboardRecord& chunk, Instant now);

  /// Both end the transaction, whatever the result.
  std::optional<SecretText> finish_text(std::uint64_t id, Instant now) &&;
  std::optional<ClipboardPayload> finish_bytes(std::uint64_t id, Instant now) &&;

private:
  struct Limits;
  static std::optional<ClipboardTransaction> begin(const ClipboardRecord& record, const Limits& limits, Instant now);
  ClipboardTransaction() = default;
  /// The received bytes; nothing unless they are the announced ones.
  std::optional<SecretBytes> take_complete(std::uint64_t id, Instant now);

  std::uint64_t id_ = 0;
  std::uint32_t size_ = 0;
  Digest digest_{};
  Instant deadline_;
  Duration more_time_{};  // with each chunk
  SecretBytes received_;
  Sha256 received_digest_;
};

}  // namespace zelto::wire
