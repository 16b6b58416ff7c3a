#pragma once

#include "async/queue.hpp"
#include "base/error.hpp"
#include "features/files/transfer_state.hpp"
#include "wire/file_record.hpp"

namespace zelto::features {

/// The way of file records to the other computer, while a connection offers one. Nothing here waits.
class FileRecordOutput {
public:
  using Transport = async::QueueSender<SecretBytes>;
  static constexpr std::size_t capacity = 40;  // of a transport

  bool is_connected() const { return static_cast<bool>(transport_); }
  /// Zero without a transport.
  std::uint64_t generation() const { return generation_; }
  void connect(std::uint64_t generation, Transport transport) {
    generation_ = generation;
    transport_ = std::move(transport);
  }
  void disconnect() { connect(0, {}); }

  /// Throws an `EngineError`. After that the transport is of no use.
  void send(const Uuid& transfer, const wire::file::Message& message) const {
    auto record = require(wire::encode_file_record({transfer, message}), invalid_file_transfer);
    require(is_connected(), "File connection is paused");
    require(transport_.try_send(std::move(record)) == async::Sent::yes, "File transport is busy or closed");
  }

  /// The same for what the other side may also learn in another way.
  void try_send(const Uuid& transfer, const wire::file::Message& message) const {
    if (auto record = wire::encode_file_record({transfer, message}); record && is_connected()) {
      transport_.try_send(std::move(*record));
    }
  }

  /// File content leaves places free for everything else: the other side may have 24 chunks under way, which all want
  /// to be acknowledged.
  static constexpr std::size_t places_for_others = 30;
  bool has_room_for_content() const { return transport_.free_places() > places_for_others; }

  bool is_closed() const { return transport_.is_closed(); }

  /// A source, ready when the transport has ended, or has room for file content again if that is wanted.
  auto change(bool wants_room) const { return transport_.room_for(wants_room ? places_for_others + 1 : capacity + 1); }

private:
  std::uint64_t generation_ = 0;
  Transport transport_;
};

}  // namespace zelto::features
