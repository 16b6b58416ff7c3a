#include "features/input/input_sender.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <deque>

#include "base/overloaded.hpp"
#include "features/input/unanswered_input.hpp"
#include "host/host_actions.hpp"
#include "session/connection/connection_turns.hpp"
#include "session/connection/viewer_choices.hpp"
#include "session/requests/input_delivery.hpp"
#include "wire/control_words.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using session::InputRequest;
using session::LiveConnection;
using session::must_arrive;
namespace input = wire::input;

constexpr std::size_t most_waiting_requests = 256;
constexpr std::size_t most_unanswered_packets = 64;

/// What the application wants sent. It waits here while one connection takes over from another. A part of the session.
class InputLine : public session::ConnectionTurns {
public:
  struct Waiting {
    async::QueueReceiver<InputRequest> arriving;
    std::deque<InputRequest> requests;

    // What the person chose over the present connection, and among how many: the host may not have heard of it when it
    // introduced the next one.
    std::optional<std::uint16_t> display;
    std::uint16_t display_count = 0;
    bool has_talked = false;

    void take_arrived() {
      while (requests.size() < most_waiting_requests) {
        auto arrived = arriving.try_take();
        if (!arrived || !*arrived) return;
        add(std::move(**arrived));
      }
    }

    /// For what another connection may not have brought to the host.
    void add_in_front(std::vector<wire::InputEvent> events) {
      auto later = std::exchange(requests, {});
      for (wire::InputEvent& event : events) add({.event = std::move(event)});
      for (InputRequest& request : later) add(std::move(request));
    }

    /// Only the last of several places matters to which the pointer goes one after the other.
    void add(InputRequest request) {
      const auto is_position = [](const InputRequest& r) { return std::holds_alternative<input::Position>(r.event); };
      if (!requests.empty() && is_position(requests.back()) && is_position(request)) requests.pop_back();
      requests.push_back(std::move(request));
    }
  };

  InputLine() : InputLine(async::make_queue<InputRequest>(most_waiting_requests)) {}

  const async::QueueSender<InputRequest> sender;
  async::Locked<Waiting> waiting;      // by the connection that sends
  async::Cell<std::uint64_t> sending;  // the number of its place

private:
  explicit InputLine(async::QueueEnds<InputRequest> queue)
      : sender(std::move(queue.sender)), waiting(Waiting{.arriving = std::move(queue.receiver)}) {}
};

/// The sending of one connection.
class InputSender {
public:
  explicit InputSender(const LiveConnection& connection)
      : connection_(connection), display_(connection.first_display) {}

  /// As long as it is this connection's turn, and until the host has answered.
  async::Awaitable<> send_while_in_turn(InputLine::Waiting& waiting, async::CellReader<std::uint64_t>& turns,
                                        std::uint64_t own) {
    auto answers = unanswered_->answers();
    if (waiting.display && waiting.display_count == connection_.display_count && *waiting.display != display_) {
      async::Reply<InputRequest::Answer> nobody;
      co_await select_display(*waiting.display, nobody);
    }
    waiting.display.reset();  // for later connections the host knows better: displays come and go
    // The end of a talk may have been lost with the connection before, and the host's microphone would stay open.
    if (waiting.has_talked && !voice_.get() && may_ask_for(session::end_of_talk)) {
      co_await send_action(session::end_of_talk);
    }
    const struct Handover {
      ~Handover() { waiting.add_in_front(unanswered.take_vital()); }
      InputLine::Waiting& waiting;
      UnansweredInput& unanswered;
    } handover{waiting, *unanswered_};
    while (true) {
      waiting.take_arrived();
      const bool has_room = unanswered_->size() < most_unanswered_packets;
      if (has_room && !waiting.requests.empty()) {
        InputRequest request = std::move(waiting.requests.front());
        waiting.requests.pop_front();
        co_await send(std::move(request), waiting);
      }
      const bool may_go_on = has_room && !waiting.requests.empty();
      auto ready = co_await async::race(turns, async::when(may_go_on, now_), answers,
                                        async::when(waiting.requests.size() < most_waiting_requests, waiting.arriving),
                                        async::at(unanswered_->next_deadline()));
      if (const auto* const turn = std::get_if<0>(&ready); turn != nullptr && *turn != own) break;
      if (auto* const arrived = std::get_if<3>(&ready); arrived != nullptr && *arrived)
        waiting.add(std::move(**arrived));
      unanswered_->expire(SteadyClock::now());
    }
    // Letters would change places if the next connection was faster.
    while (unanswered_->is_awaited()) {
      co_await async::race(answers, async::at(unanswered_->next_deadline()));
      unanswered_->expire(SteadyClock::now());
    }
  }

  const std::shared_ptr<UnansweredInput>& unanswered() const { return unanswered_; }

private:
  async::Awaitable<> send(InputRequest request, InputLine::Waiting& waiting) {
    const Instant now = SteadyClock::now();
    if (now >= request.deadline && !must_arrive(request.event)) {
      request.answer.send(refusal("The input command expired"));
    } else if (const auto* const selection = std::get_if<input::SelectDisplay>(&request.event)) {
      co_await select_display(selection->index, request.answer);
      waiting.display = display_;
      waiting.display_count = connection_.display_count;
    } else if (const auto* const action = std::get_if<input::Action>(&request.event)) {
      waiting.has_talked |= action->name == "voice:on";
      co_await ask_for(action->name, request.answer);
    } else if (!connection_.grant.control) {
      request.answer.send(refusal("Keyboard control is not permitted"));
    } else {
      const auto event = wire::input_from_event(request.event, display_);
      const auto packet = event ? wire::encode_input_packet(*event) : std::nullopt;
      if (!packet) {
        request.answer.send(refusal(wire::input_packet_error_text));
        co_return;
      }
      // The answer may be here before the sending has ended.
      unanswered_->add({std::min(now + 2s, request.deadline + 500ms), std::move(request.answer),
                        must_arrive(request.event) ? std::optional(std::move(request.event)) : std::nullopt});
      co_await send_record(*packet, "Input transmission");
    }
  }

  async::Awaitable<> select_display(std::uint16_t index, async::Reply<InputRequest::Answer>& answer) {
    if (!connection_.grant.control || index > 255 || index >= connection_.display_count) {
      answer.send(refusal("This display is not available"));
      co_return;
    }
    SecretBytes record = secret_bytes(wire::display_selection);
    record.push_back(static_cast<std::uint8_t>(index));
    co_await send_record(record, "Display selection");
    display_ = index;
    answer.send(true);
  }

  async::Awaitable<> ask_for(std::string_view action, async::Reply<InputRequest::Answer>& answer) {
    // This side takes part in a talk by itself, whatever becomes of the other.
    if (action == session::end_of_talk) voice_.set(false);
    if (!may_ask_for(action)) {
      answer.send(refusal("This action is not available on the remote computer"));
      co_return;
    }
    // Whoever is told that it failed must not be heard.
    struct Undo {
      ~Undo() {
        if (is_armed) voice.set(false);
      }
      async::Cell<bool>& voice;
      bool is_armed;
    } undo{voice_, action == "voice:on"};
    if (undo.is_armed) voice_.set(true);
    co_await send_action(action);
    undo.is_armed = false;
    answer.send(true);
  }

  bool may_ask_for(std::string_view action) const {
    const std::string_view word = action.substr(0, action.find(':'));
    const auto& offered = connection_.host_actions;
    return host::is_proper_host_action(action) && (word == "quality" || connection_.grant.control) &&
           std::ranges::find(offered, word) != offered.end();
  }

  async::Awaitable<> send_action(std::string_view action) {
    SecretBytes record = secret_bytes(wire::action_prefix);
    record.insert(record.end(), action.begin(), action.end());
    co_await send_record(record, "The action request");
  }

  async::Awaitable<> send_record(BytesView record, std::string_view purpose) {
    const async::Sent sent = co_await connection_.control->send(record);
    if (sent == async::Sent::closed) throw EngineError(fmt::format("{} failed: the connection is closed", purpose));
    if (sent == async::Sent::full) throw EngineError(fmt::format("{} timed out: the connection is stuck", purpose));
  }

  static SecretBytes secret_bytes(std::string_view text) { return {text.begin(), text.end()}; }
  static tl::unexpected<EngineError> refusal(std::string_view sentence) {
    return tl::unexpected(EngineError(std::string(sentence)));
  }

  const LiveConnection connection_;
  async::Cell<bool> voice_ = connection_.session->part<session::ViewerChoices>()->voice;
  const std::shared_ptr<UnansweredInput> unanswered_ = std::make_shared<UnansweredInput>();
  std::uint16_t display_;
  async::At now_{Instant()};
};

}  // namespace

async::Awaitable<> send_input(LiveConnection connection) {
  InputSender sender(connection);
  for (const bool posted : {true, false}) {
    const std::string_view name = posted ? wire::input_posted : wire::input_unsupported;
    connection.records->on(
        name, [=, unanswered = sender.unanswered(), records = connection.records.get()](auto record) {
          record.size() == name.size() ? unanswered->resolve(posted) : records->hand_over_as_other(record);
        });
  }
  const auto line = connection.session->part<InputLine>();
  const auto place = session::ConnectionTurns::enter(line);
  co_await connection.update([&](const session::SessionPlace& session) { session.link.input = line->sender; });
  auto turns = line->turns();
  while (true) {
    while (co_await async::take(turns) != place->number()) {
    }
    const auto waiting = co_await line->waiting.lock();
    line->sending.set(place->number());
    co_await sender.send_while_in_turn(*waiting, turns, place->number());
  }
}

async::Awaitable<> until_input_has_moved(std::shared_ptr<session::Session> session) {
  const auto line = session->part<InputLine>();
  auto turns = line->turns();
  auto sending = line->sending.values();
  std::uint64_t newest = co_await async::take(turns);
  std::uint64_t sender = co_await async::take(sending);
  while (sender < newest) {
    const auto changed = co_await async::race(turns, sending);
    changed.index() == 0 ? newest = std::get<0>(changed) : sender = std::get<1>(changed);
  }
}

}  // namespace zelto::features
