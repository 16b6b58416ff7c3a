#pragma once

#include <string_view>

#include "session/connection/live_connection.hpp"
#include "wire/clipboard_record.hpp"
#include "wire/clipboard_transaction.hpp"

namespace zelto::features {

/// A clipboard as it crosses, with what it is known by. Made where one may block: it can be large.
struct ClipboardContent {
  explicit ClipboardContent(SecretBytes encoded) : bytes(std::move(encoded)), digest(sha256(bytes)) {}

  SecretBytes bytes;
  Digest digest;
};

/// How long a transfer may take. The other side keeps one that has begun for as long, and takes nothing else before.
Duration longest_clipboard_transfer(const session::LiveConnection& connection);

/// What transfers of different kinds that share the control channel are told apart by.
struct TransferKind {
  std::string_view prefix;  // of each record
  const char* when_closed;  // what is said when the connection ends
};
inline constexpr TransferKind clipboard_transfer{"", "Clipboard transport closed"};

/// Something large on its way to the other side, in records that leave the way free for others.
struct Transfer {
  std::uint64_t transaction;
  const ClipboardContent& content;
  Duration longest;   // altogether
  Duration patience;  // while nothing moves
  TransferKind kind = clipboard_transfer;
};

/// Whether everything crossed in time. What is late is given up; the other side does the same. It also ends when
/// `may_go_on` says so.
async::Awaitable<bool> send_transfer(const session::LiveConnection& connection, const Transfer& transfer,
                                     const std::function<bool()>& may_go_on);

async::Awaitable<bool> send_clipboard_transfer(const session::LiveConnection& connection, std::uint64_t transaction,
                                               const ClipboardContent& content);

/// What crossed until `arrived`, when transfer `id` was said to be over. Fails when it is late, damaged or another one.
wire::ClipboardPayload finish_clipboard_transfer(wire::ClipboardTransaction transfer, std::uint64_t id, bool rich,
                                                 Instant arrived);

async::Awaitable<> send_clipboard_record(const session::LiveConnection& connection,
                                         const wire::ClipboardRecord& record);

}  // namespace zelto::features
