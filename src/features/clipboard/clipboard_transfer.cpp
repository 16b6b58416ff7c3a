/*
 * Sends clipboard content over the control channel as a run of records: a beginning with size and
 * digest, chunks, and an end. Large transfers queue behind a bounded amount of other data and
 * return false when time runs out, while a closed channel throws. Single small records go out
 * directly, without that wait. On the receiving side, the last function turns a collected
 * transaction back into a payload.
 */
#include "features/clipboard/clipboard_transfer.hpp"

#include <algorithm>
#include <chrono>

#include "base/error.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
namespace clipboard = wire::clipboard;

/// Keys wait behind no more than this.
constexpr std::size_t most_ahead = 16'384;

// False means that the record did not get out by the deadline. A closed connection throws instead,
// marked as overtaken, so that callers can tell the two apart.
async::Awaitable<bool> send_before(const session::LiveConnection& connection, wire::ClipboardRecord record,
                                   Instant deadline, TransferKind kind = clipboard_transfer) {
  const auto encoded = require(wire::clipboard_record_encode(record), wire::clipboard_transaction_error_text);
  SecretBytes message;
  // Room for prefix and record at once, so that the buffer does not grow and move while it is
  // filled.
  message.reserve(kind.prefix.size() + encoded.size());
  message.assign(kind.prefix.begin(), kind.prefix.end());
  message.insert(message.end(), encoded.begin(), encoded.end());
  const async::Sent sent = co_await connection.control->send_behind(most_ahead, message, deadline - SteadyClock::now());
  require(sent != async::Sent::closed, kind.when_closed, Cause::overtaken);
  co_return sent == async::Sent::yes;
}

}  // namespace

Duration longest_clipboard_transfer(const session::LiveConnection& connection) {
  return connection.peer_can("clip2") ? 120s : 15s;
}

// `transfer` refers to the content without owning it, and both must live until this has finished.
async::Awaitable<bool> send_transfer(const session::LiveConnection& connection, const Transfer& transfer,
                                     const std::function<bool()>& may_go_on) {
  const Instant end = SteadyClock::now() + transfer.longest;
  // Each record gets the shorter of the patience and the time left. With 120 s altogether and 10 s
  // of patience, one that starts at 115 s has 5 s.
  const auto send = [&](decltype(wire::ClipboardRecord::body) body) {
    return send_before(connection, {transfer.transaction, std::move(body)},
                       std::min(end, SteadyClock::now() + transfer.patience), transfer.kind);
  };
  const SecretBytes& bytes = transfer.content.bytes;
  // Sizes and offsets are 32 bits wide in the records, so the content must be smaller than 4 GiB.
  const auto size = static_cast<std::uint32_t>(bytes.size());
  bool in_time = co_await send(clipboard::Begin{size, transfer.content.digest});
  // The last chunk takes what is left: with chunks of 100 bytes, 250 bytes would go out as 100,
  // 100 and 50. Empty content has no chunks, just a beginning and an end. Once something is late
  // or `may_go_on` declines, no end is sent either, and the other side never takes the part for
  // the whole.
  for (std::uint32_t offset = 0; in_time && offset < size; offset += wire::max_clipboard_chunk) {
    const std::size_t length = std::min<std::size_t>(wire::max_clipboard_chunk, size - offset);
    in_time = may_go_on() && SteadyClock::now() < end &&
              co_await send(clipboard::Chunk{offset, BytesView(bytes).subspan(offset, length)});
  }
  co_return in_time&& co_await send(clipboard::End{});
}

async::Awaitable<bool> send_clipboard_transfer(const session::LiveConnection& connection, std::uint64_t transaction,
                                               const ClipboardContent& content) {
  const Duration longest = longest_clipboard_transfer(connection);
  // Patience equals the whole time, so a stalled record is given up no earlier than the transfer
  // itself.
  const Transfer transfer{transaction, content, longest, longest};
  co_return co_await send_transfer(connection, transfer, [] { return true; });
}

// Uses up the transfer. `rich` must be the same as when it was begun, because it decides whether
// the bytes are read as an encoded payload or as bare text.
wire::ClipboardPayload finish_clipboard_transfer(wire::ClipboardTransaction transfer, std::uint64_t id, bool rich,
                                                 Instant arrived) {
  std::optional<wire::ClipboardPayload> payload;
  if (rich) {
    payload = std::move(transfer).finish_bytes(id, arrived);
  } else if (auto text = std::move(transfer).finish_text(id, arrived)) {
    payload = clipboard::Text{std::move(*text)};
  }
  return require(std::move(payload), wire::clipboard_transaction_error_text);
}

async::Awaitable<> send_clipboard_record(const session::LiveConnection& connection,
                                         const wire::ClipboardRecord& record) {
  // It is small, and waits for nobody.
  const auto encoded = require(wire::clipboard_record_encode(record), wire::clipboard_transaction_error_text);
  const async::Sent sent = co_await connection.control->send(encoded);
  require(sent != async::Sent::closed, clipboard_transfer.when_closed, Cause::overtaken);
  // A full channel is an error here, unlike in a transfer: without this record the other side
  // would wait for an answer in vain.
  require(sent != async::Sent::full, "Clipboard transmission timed out");
}

}  // namespace zelto::features
