#pragma once

#include <cstdint>
#include <optional>
#include <variant>

#include "base/bytes.hpp"
#include "base/crypto.hpp"
#include "base/secret.hpp"

namespace zelto::wire {

/// The largest clipboard content that crosses, in its encoded form.
inline constexpr std::size_t max_clipboard_size = 33'554'432;
inline constexpr std::size_t max_clipboard_chunk = 3072;

namespace clipboard {

/// Asks for the peer's text.
struct RequestText {
  bool operator==(const RequestText&) const = default;
};

/// Announces a transfer.
struct Begin {
  std::uint32_t size = 0;
  Digest digest{};
  bool operator==(const Begin&) const = default;
};

/// A piece of a transfer. The data belong to the record's buffer.
struct Chunk {
  std::uint32_t offset = 0;
  BytesView data;
};

struct End {
  bool operator==(const End&) const = default;
};

/// The requester already holds this content, or the pushed content is in place.
struct InSync {
  bool operator==(const InSync&) const = default;
};

/// There is nothing that may be sent, or the pushed content could not be put in place.
struct Refused {
  bool operator==(const Refused&) const = default;
};

/// Asks for the peer's pictures or files.
struct RequestBinary {
  bool operator==(const RequestBinary&) const = default;
};

}  // namespace clipboard

/// One step of a clipboard exchange or of a print job. The order of the alternatives is their number on the wire.
struct ClipboardRecord {
  /// Shared by all records of one transfer and its answer; never 0.
  std::uint64_t transaction = 0;
  std::variant<clipboard::RequestText, clipboard::Begin, clipboard::Chunk, clipboard::End, clipboard::InSync,
               clipboard::Refused, clipboard::RequestBinary>
      body;
};

/// A chunk's data stay in `bytes`.
std::optional<ClipboardRecord> clipboard_record_parse(BytesView bytes);

/// Nothing for a record that no peer would accept.
std::optional<SecretBytes> clipboard_record_encode(const ClipboardRecord& record);

}  // namespace zelto::wire
