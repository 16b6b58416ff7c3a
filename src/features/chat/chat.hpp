#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <tl/expected.hpp>
#include <vector>

#include "async/cell.hpp"
#include "async/one_shot.hpp"
#include "async/queue.hpp"
#include "base/error.hpp"
#include "session/chat_message.hpp"
#include "session/session.hpp"

namespace zelto::features {

/// A text on its way to the other side. The answer comes when it has left.
struct ChatSendRequest {
  std::string text;
  Instant deadline;
  async::Reply<tl::expected<void, EngineError>> answer;
};

/// What the two sides of a session write to each other, and the connections that can carry more of it. A part of the
/// session.
class Chat {
public:
  using Transport = async::QueueSender<ChatSendRequest>;

  /// A connection's place in the line, until it goes.
  class Registration {
  public:
    Registration(std::shared_ptr<Chat> chat, std::uint64_t generation)
        : chat_(std::move(chat)), generation_(generation) {}
    ~Registration() { chat_->unregister(generation_); }
    Registration(const Registration&) = delete;
    Registration& operator=(const Registration&) = delete;

  private:
    std::shared_ptr<Chat> chat_;
    std::uint64_t generation_;
  };

  /// Messages go the way that was registered last. When that one ends first, the one before is used again.
  static std::unique_ptr<Registration> register_transport(const std::shared_ptr<Chat>& chat, Transport transport);

  /// Texts that may have been lost with their connection. Any other one sends them again.
  void add_lost_texts(const std::deque<std::string>& texts);
  async::CellReader<std::deque<std::string>> lost_texts() const { return lost_texts_.values(); }
  std::optional<std::string> take_lost_text();

  /// Nothing while there is no connection for it.
  Transport transport() const;

  void append_message(bool mine, std::string text);

  /// The last messages, the oldest first. Empty while no connection carries the chat.
  std::vector<session::ChatMessage> messages() const;

private:
  void unregister(std::uint64_t generation);

  struct Way {
    std::uint64_t generation;
    Transport transport;
  };

  mutable std::mutex mutex_;
  std::vector<Way> ways_;
  std::deque<session::ChatMessage> history_;
  async::Cell<std::deque<std::string>> lost_texts_;
  std::uint64_t last_generation_ = 0;
  std::uint64_t next_message_ = 1;
};

/// Ends when the message has left this computer, or with an `EngineError`.
async::Awaitable<> send_chat_message(std::shared_ptr<session::Session> session, std::string text);

}  // namespace zelto::features
