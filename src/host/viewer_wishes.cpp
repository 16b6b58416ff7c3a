#include "host/viewer_wishes.hpp"

#include <algorithm>
#include <charconv>
#include <mutex>
#include <optional>

#include "async/owner_thread.hpp"
#include "host/host_actions.hpp"
#include "session/connection/viewer_choices.hpp"
#include "wire/control_words.hpp"

namespace zelto::host {
namespace {

using session::LiveConnection;
using session::ViewerChoices;

constexpr std::size_t most_waiting_rooms = 4;

struct Action {
  std::string word;
  std::optional<std::string> argument;
};

/// Keeps the control of this computer from the first connection of a session to the session's end, since one connection
/// may be gone before the next has opened. A part of the session.
class LastingControl {
public:
  void keep(const HostControl& control, const session::Session& session) {
    const std::lock_guard lock(mutex_);
    if (keeper_) return;
    const auto body = [control, ended = session.ended(), stop = session.permit().stop()] {
      return hold(control, ended, stop);
    };
    keeper_.emplace("zelto-control", body, async::Cell<int>());
  }

private:
  static async::Awaitable<> hold(HostControl /*control*/, async::StopFlag ended, async::StopFlag stop) {
    co_await async::race(ended, stop);
  }

  std::mutex mutex_;
  std::optional<async::OwnerThread> keeper_;
};

/// From two numbers with a comma between them. Anything else is no place.
std::optional<wire::drawing::Point> read_place(std::string_view text) {
  wire::drawing::Point place;
  const char* const end = text.data() + text.size();
  const auto [comma, bad_x] = std::from_chars(text.data(), end, place.x);
  if (bad_x != std::errc() || comma == end || *comma != ',') return std::nullopt;
  const auto [rest, bad_y] = std::from_chars(comma + 1, end, place.y);
  if (bad_y != std::errc() || rest != end) return std::nullopt;
  return place;
}

/// Takes the actions that a viewer asks for.
class Actions {
public:
  Actions(const LiveConnection& connection, async::QueueSender<std::string> rooms)
      : offered_(connection.host_actions),
        choices_(connection.session->part<ViewerChoices>()),
        rooms_(std::move(rooms)) {
    if (!connection.grant.control) return;
    control_ = connection.core.part<HostActions>()->begin_control();
    connection.session->part<LastingControl>()->keep(*control_, *connection.session);
  }

  void act(std::string_view text) const {
    const auto [word, argument] = read(text);
    if (word == "quality") {
      set_quality(argument.value_or("auto"));
    } else if (word == "meet") {
      rooms_.send_over_oldest(argument.value());
    } else if (word == "pointer") {
      choices_->pointer.set(read_place(argument.value_or("")));
    } else if (word == "sound") {
      choices_->sound.set(argument != "off");
    } else if (word == "voice") {
      choices_->voice.set(argument == "on");
    } else {
      control_->run_host_action(std::string(text));
    }
  }

private:
  Action read(std::string_view text) const {
    const std::size_t colon = text.find(':');
    Action action{.word = std::string(text.substr(0, colon)), .argument = {}};
    if (colon != text.npos) action.argument = text.substr(colon + 1);
    const bool may_ask = control_ || action.word == "quality";
    const bool is_offered = std::ranges::find(offered_, action.word) != offered_.end();
    require(may_ask && is_offered && is_proper_host_action(text), "Invalid host action");
    return action;
  }

  void set_quality(std::string_view wanted) const {
    using Quality = ViewerChoices::Quality;
    if (wanted == "auto") choices_->quality.set(Quality::automatic);
    if (wanted == "speed") choices_->quality.set(Quality::speed);
    if (wanted == "quality") choices_->quality.set(Quality::quality);
  }

  const std::vector<std::string> offered_;
  const std::shared_ptr<ViewerChoices> choices_;
  const async::QueueSender<std::string> rooms_;
  std::optional<HostControl> control_;
};

}  // namespace

async::Awaitable<> follow_viewer_wishes(LiveConnection connection) {
  const auto choices = connection.session->part<ViewerChoices>();
  connection.records->on(wire::display_selection, [choices, displays = connection.displays](BytesView record) {
    const bool is_valid = record.size() == wire::display_selection.size() + 1 && record.back() < displays.size();
    require(is_valid, "Invalid display selection");
    choices->display.update([&](session::ChosenDisplay& chosen) {
      const std::string& wanted = displays[record.back()];
      if (chosen.id != wanted) chosen = {wanted};
    });
  });

  auto [rooms, offered_rooms] = async::make_queue<std::string>(most_waiting_rooms);
  const auto actions = std::make_shared<const Actions>(connection, std::move(rooms));
  connection.records->on(wire::action_prefix, [actions](BytesView record) {
    actions->act(as_text(record).substr(wire::action_prefix.size()));
  });
  while (const auto room = co_await offered_rooms.receive()) {
    co_await connection.update(
        [&](const session::SessionPlace& session) { session.view.meeting_offer = {Uuid::random(), *room}; });
  }
}

}  // namespace zelto::host
