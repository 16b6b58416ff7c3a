#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <variant>

#include "base/bytes.hpp"
#include "base/crypto.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"

namespace zelto::wire {

inline constexpr std::uint64_t largest_transferred_file = 17'179'869'184;  // 16 GiB
inline constexpr std::size_t largest_file_chunk = 3000;
inline constexpr std::size_t largest_file_record = 3029;

/// What the two sides of a file transfer tell each other. Each record names its transfer.
namespace file {

/// The sender proposes a file, and once more whenever another connection carries it.
struct Offer {
  std::uint64_t size = 0;
  std::string_view name;
};
/// The receiver takes it, from the bytes on that it has already. Their digest shows that they are the same.
struct Accept {
  std::uint64_t offset = 0;
  zelto::Digest prefix{};
};
struct Data {
  std::uint64_t position = 0;
  BytesView chunk;
};
/// The sender has sent everything, and every byte was acknowledged.
struct Digest {
  zelto::Digest content{};
};
/// So many bytes are stored.
struct Ack {
  std::uint64_t stored = 0;
};
/// The receiver refuses the file or gives it up.
struct Decline {
  enum Reason : std::uint8_t { refused = 0, storage_failed = 2, expired = 4 };
  std::uint8_t reason = refused;
};
/// Either side gives up.
struct Cancel {};
/// The file is saved.
struct Confirm {
  zelto::Digest content{};
};

/// In the order of their numbers on the wire.
using Message = std::variant<Offer, Accept, Data, Digest, Ack, Decline, Cancel, Confirm>;

}  // namespace file

struct FileRecord {
  Uuid transfer;
  file::Message message;
};

/// Names and chunks stay inside `bytes`. Nothing for what is no record.
std::optional<FileRecord> decode_file_record(BytesView bytes);

/// Nothing for a record that the other side would refuse.
std::optional<SecretBytes> encode_file_record(const FileRecord& record);

/// Whether a file of this name may cross: every system has to be able to save it, and people to read it. The name must
/// be valid UTF-8, without a folder.
bool file_name_is_transferable(std::string_view name);

}  // namespace zelto::wire
