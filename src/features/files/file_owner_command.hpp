#pragma once

#include <cstdint>
#include <string>
#include <tl/expected.hpp>
#include <variant>

#include "async/one_shot.hpp"
#include "async/queue.hpp"
#include "base/error.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"

namespace zelto::features {

/// What the owner of a session's files is told, by the application and by the connections of the session.
namespace file_command {

using Answer = tl::expected<void, EngineError>;

/// A connection offers to carry records. Each new one has a higher number, and takes over when those before have ended.
struct AttachTransport {
  async::QueueSender<SecretBytes> records;
  std::uint64_t generation = 0;
};
/// Why a connection no longer carries them.
struct TransportFailed {
  std::string message;
};
struct RecordReceived {
  SecretBytes record;
  std::uint64_t generation = 0;
};

struct SendFile {
  std::string path;
  async::Reply<Answer> answer;
};
struct AcceptOffer {
  Uuid transfer;
  std::string destination;
  async::Reply<Answer> answer;
};
/// A transfer was cancelled by its flag.
struct CancelTransfer {};

}  // namespace file_command

using FileOwnerCommand =
    std::variant<file_command::AttachTransport, file_command::TransportFailed, file_command::RecordReceived,
                 file_command::SendFile, file_command::AcceptOffer, file_command::CancelTransfer>;

}  // namespace zelto::features
