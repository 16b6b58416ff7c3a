#pragma once

#include <memory>
#include <optional>
#include <tl/expected.hpp>

#include "async/one_shot.hpp"
#include "async/queue.hpp"
#include "async/stop_flag.hpp"
#include "base/error.hpp"
#include "session/session.hpp"
#include "wire/drawing_message.hpp"
#include "wire/input_event.hpp"

namespace zelto::session {

/// Something that the person did, on its way to the host. The answer is whether the host applied it.
struct InputRequest {
  using Answer = tl::expected<bool, EngineError>;

  wire::InputEvent event;
  Instant deadline;
  async::Reply<Answer> answer;
};

/// Hands the clipboard to the other side, or asks for its own.
struct ClipboardRequest {
  using Answer = tl::expected<void, EngineError>;

  bool push = false;
  Instant deadline;
  async::Reply<Answer> answer;
};

/// How a session is reached from outside, and how it is stopped. Each part is there once the session has got that far.
struct SessionLink {
  std::shared_ptr<Session> session;     // what lasts while its connections are replaced
  std::optional<async::StopFlag> stop;  // ends the session
  async::QueueSender<InputRequest> input;
  async::QueueSender<ClipboardRequest> clipboard;
  async::QueueSender<wire::drawing::Message> drawing;
  std::optional<Instant> renewal_not_before;

  bool is_stopped() const { return stop && stop->is_raised(); }

  /// Stops the session and takes nothing for it any more.
  void close() {
    if (stop) stop->raise();
    close_queues();
  }
  void close_queues() {
    input = {};
    clipboard = {};
    drawing = {};
  }
};

}  // namespace zelto::session
