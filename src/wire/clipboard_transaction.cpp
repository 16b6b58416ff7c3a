/*
 * Reassembles one transfer from its records and checks it against its announcement. Beginning
 * fixes the id, size, digest and deadline; append then takes the chunks in offset order and hashes
 * them as they come; finishing compares the totals and hands the bytes to a payload decoder. The
 * caller supplies the time, and a call at the deadline itself is too late.
 */
#include "wire/clipboard_transaction.hpp"

#include <algorithm>
#include <chrono>
#include <utility>
#include <variant>

namespace zelto::wire {

struct ClipboardTransaction::Limits {
  std::size_t size;
  Duration lifetime;
};

std::optional<ClipboardTransaction> ClipboardTransaction::begin_text(const ClipboardRecord& begin, Instant now) {
  return ClipboardTransaction::begin(begin, {max_clipboard_text, std::chrono::seconds(15)}, now);
}

std::optional<ClipboardTransaction> ClipboardTransaction::begin_large(const ClipboardRecord& begin, Instant now) {
  return ClipboardTransaction::begin(begin, {max_clipboard_size, std::chrono::seconds(120)}, now);
}

std::optional<ClipboardTransaction> ClipboardTransaction::begin_print_job(const ClipboardRecord& begin, Instant now) {
  auto transaction = begin_large(begin, now);
  // This is the whole lifetime of 120 s, which append grants anew from each chunk; for the other
  // kinds more_time_ stays zero.
  if (transaction) transaction->more_time_ = transaction->deadline_ - now;
  return transaction;
}

std::optional<ClipboardTransaction> ClipboardTransaction::begin(const ClipboardRecord& record, const Limits& limits,
                                                                Instant now) {
  const auto* begin = std::get_if<clipboard::Begin>(&record.body);
  if (!begin || begin->size > limits.size) return std::nullopt;
  ClipboardTransaction transaction;
  transaction.id_ = record.transaction;
  transaction.size_ = begin->size;
  transaction.digest_ = begin->digest;
  transaction.deadline_ = now + limits.lifetime;
  // A peer can announce 32 MiB and send nothing.
  transaction.received_.reserve(std::min<std::size_t>(begin->size, max_clipboard_text));
  return transaction;
}

bool ClipboardTransaction::append(const ClipboardRecord& record, Instant now) {
  const auto* chunk = std::get_if<clipboard::Chunk>(&record.body);
  // The offset must equal the number of bytes received so far, which refuses gaps, repeats and
  // reordering alike.
  if (!chunk || now >= deadline_ || record.transaction != id_ || chunk->offset != received_.size()) return false;
  if (chunk->data.empty() || chunk->data.size() > max_clipboard_chunk) return false;
  // This check keeps received_ from outgrowing size_, so its own subtraction can't wrap.
  if (chunk->data.size() > size_ - received_.size()) return false;
  received_.insert(received_.end(), chunk->data.begin(), chunk->data.end());
  received_digest_.add(chunk->data);
  // The deadline never moves back: with no more_time_, a chunk at 80 s leaves a deadline of 120 s
  // as it is.
  deadline_ = std::max(deadline_, now + more_time_);
  return true;
}

std::optional<SecretBytes> ClipboardTransaction::take_complete(std::uint64_t id, Instant now) {
  // The bytes are moved out before the checks, so a failed finish gives them up too.
  SecretBytes received = std::move(received_);
  if (id != id_ || now >= deadline_ || received.size() != size_ || received_digest_.digest() != digest_) {
    return std::nullopt;
  }
  return received;
}

std::optional<SecretText> ClipboardTransaction::finish_text(std::uint64_t id, Instant now) && {
  const auto received = take_complete(id, now);
  return received ? decode_clipboard_text(*received) : std::nullopt;
}

std::optional<ClipboardPayload> ClipboardTransaction::finish_bytes(std::uint64_t id, Instant now) && {
  const auto received = take_complete(id, now);
  // A transfer announced with size 0 gives nothing here even if it is complete, because the
  // decoder refuses empty input.
  return received ? decode_clipboard_payload(*received) : std::nullopt;
}

}  // namespace zelto::wire
