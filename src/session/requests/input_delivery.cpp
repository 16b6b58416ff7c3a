#include "session/requests/input_delivery.hpp"

#include <algorithm>
#include <deque>
#include <string_view>
#include <variant>

#include "async/mutex.hpp"
#include "base/error.hpp"
#include "session/connection/viewer_choices.hpp"

namespace zelto::session {
namespace {

using namespace std::chrono_literals;
namespace input = wire::input;

template <class... Kinds>
bool is_any_of(const wire::InputEvent& event) {
  return (std::holds_alternative<Kinds>(event) || ...);
}

/// The person sees at once whether these work, and there are many of them.
bool needs_no_answer(const wire::InputEvent& event) {
  return is_any_of<input::Key, input::Position, input::ButtonClick, input::Wheel>(event);
}

/// The picture's quality is the viewer's own business.
bool needs_no_control(const wire::InputEvent& event) {
  const auto* action = std::get_if<input::Action>(&event);
  return action != nullptr && action->name.starts_with("quality:");
}

/// At once, since the line to the host may be stuck.
void close_own_microphone(EngineSharedState& shared, const Uuid& id) {
  const SessionEntry* const session = shared.find_watched_session(id);
  if (session != nullptr && session->link.session) session->link.session->part<ViewerChoices>()->voice.set(false);
}

/// The events that wait for room in a full line keep their order, or a key would be released before it is pressed. A
/// part of the session.
struct InputOrder {
  async::AsyncMutex turn;
};

struct InputRoad {
  async::QueueSender<InputRequest> queue;
  std::shared_ptr<InputOrder> order;
};

/// Nothing when the host takes no such event from here now.
std::optional<InputRoad> find_input_road(EngineSharedState& shared, const Uuid& id, const wire::InputEvent& event) {
  const SessionEntry* const session = shared.find_watched_session(id);
  if (session == nullptr || (!session->control && !needs_no_control(event))) return std::nullopt;
  require(static_cast<bool>(session->link.input), "The input transport is closed");
  return InputRoad{session->link.input, session->link.session->part<InputOrder>()};
}

/// What may give way in a line that is stuck: a place that the pointer only passed, or what would soon be too late.
std::deque<InputRequest>::iterator find_dispensable(std::deque<InputRequest>& waiting) {
  const auto passed = std::ranges::adjacent_find(waiting, [](const InputRequest& one, const InputRequest& next) {
    return is_any_of<input::Position>(one.event) && is_any_of<input::Position>(next.event);
  });
  if (passed != waiting.end()) return passed;
  return std::ranges::find_if(
      waiting, [](const InputRequest& each) { return needs_no_answer(each.event) && !must_arrive(each.event); });
}

async::Awaitable<> remember_display(const EngineCore& core, const Uuid& session, std::uint16_t display) {
  const auto shared = co_await core.shared->lock();
  if (SessionEntry* const entry = find_session_entry(shared->sessions, session)) entry->display = display;
}

}  // namespace

bool must_arrive(const wire::InputEvent& event) {
  if (const auto* const key = std::get_if<input::Key>(&event)) return !key->down;
  if (const auto* const button = std::get_if<input::Button>(&event)) return !button->down;
  if (const auto* const click = std::get_if<input::ButtonClick>(&event)) return !click->down;
  return std::holds_alternative<input::ReleaseAll>(event) || std::holds_alternative<input::Position>(event) ||
         session::is_end_of_talk(event);
}

async::Awaitable<bool> deliver_input(EngineCore core, Uuid session, wire::InputEvent event) {
  const auto packet = wire::input_from_event(event, 0);
  require(!packet || !wire::input_event_is_invalid(*packet), wire::input_packet_error_text);

  std::optional<InputRoad> road;
  {
    const auto shared = co_await core.shared->lock();
    if (is_end_of_talk(event)) close_own_microphone(*shared, session);
    road = find_input_road(*shared, session, event);
  }
  if (!road) co_return false;

  const bool is_pointer = is_any_of<input::Position>(event);
  const bool is_answered = !needs_no_answer(event);
  const auto* selected = std::get_if<input::SelectDisplay>(&event);
  const std::optional<std::uint16_t> display = selected ? std::optional(selected->index) : std::nullopt;

  auto [reply, answer] = async::make_one_shot<InputRequest::Answer>();
  const Instant now = SteadyClock::now();
  InputRequest request{std::move(event), now + 2s, std::move(reply)};
  if (is_pointer) co_return road->queue.try_send(std::move(request)) == async::Sent::yes;
  auto turn = co_await road->order->turn.lock();  // in time, since who came before gives up before
  async::Sent sent = co_await road->queue.send_within(now + 500ms - SteadyClock::now(), request);
  if (sent == async::Sent::full && must_arrive(request.event)) sent = road->queue.send_over(request, find_dispensable);
  turn.unlock();
  require(sent != async::Sent::full, "Could not deliver input within 500 ms");
  if (sent == async::Sent::closed) co_return false;
  if (!is_answered) co_return true;

  auto ready = co_await async::race(answer, async::after(3s));
  require(ready.index() == 0, "Input acknowledgment timed out");
  const std::optional<InputRequest::Answer> applied = std::get<0>(std::move(ready));
  require(applied.has_value(), "Input transport closed");
  if (!*applied) throw applied->error();
  if (**applied && display) co_await remember_display(core, session, *display);
  co_return **applied;
}

}  // namespace zelto::session
