/*
 * Starts a meeting at the meeting service and checks links to its rooms. Both commands share one
 * link prefix: creating a meeting verifies that the service's answer fits it, and checking a link
 * strips it before the room's code is examined. Whatever does not fit ends the command with a text
 * for the person.
 */
#include <algorithm>
#include <string>

#include "base/deployment.hpp"
#include "base/error.hpp"
#include "base/text.hpp"
#include "commands/asking_person.hpp"
#include "commands/families.hpp"
#include "net/http_client.hpp"
#include "session/requests/meeting_room.hpp"

namespace zelto::commands {
namespace {

/// A room's code, for a host followed by "." and the host's key.
bool names_meeting_room(std::string_view text) {
  // Without a dot, `find` gives `npos` and `substr(0, npos)` is the entire text, so a bare code
  // goes through the same check as the part before a dot.
  const std::size_t dot = text.find('.');
  if (!session::is_meeting_room_code(text.substr(0, dot))) return false;
  if (dot == std::string_view::npos) return true;
  const std::string_view key = text.substr(dot + 1);
  // A trailing dot with nothing behind it fails on the length, and a second dot fails as it is no
  // hexadecimal digit.
  return key.size() == 32 && std::ranges::all_of(key, is_hex_digit);
}

/// Every link to a room begins so.
std::string room_links() {
  return deployment().meeting_service + "/meet/#";
}

Awaitable<json::Value> meeting_create(const EngineCore& core) {
  const auto person = co_await current_account_authorization(core.account);
  const auto url =
      require(net::Url::parse(deployment().meeting_service + "/meet/api/rooms"), "Zelto Meet is unavailable");
  SecretText bearer("Bearer ");
  bearer += person.access_token;
  const net::HttpClient client({.time_limit = std::chrono::seconds(15)});
  auto answer = co_await client.send({.url = url,
                                      .headers = {{"Authorization", std::move(bearer)}},
                                      .json = json::write(json::object({{"title", "Zelto Remote session"}})),
                                      .largest_answer = 1'048'576});
  require(answer.has_value(), "Zelto Meet cannot be reached");
  // 429 has to be looked at before the general check: it is also at least 400 and would otherwise
  // get the vaguer message.
  require(answer->status() != 429, "You have started many meetings. Please try again later.");
  constexpr const char* failed = "The meeting could not be started";
  require(answer->status() < 400, failed);
  const auto body = co_await answer->body();
  const auto made = require(body ? json::try_read<json::Value>(body->bytes()) : std::nullopt, failed);
  const std::string_view room = made["room"].text().value_or("");
  const std::string_view host = made["host"].text().value_or("");
  const std::string links = room_links();
  // A field without text has become empty by now and fails here. The host's link must be longer
  // than the prefix, so the bare prefix is refused too.
  require(session::is_meeting_room_code(room) && host.size() > links.size() && host.starts_with(links), failed);
  co_return json::object({{"host", host}, {"invite", links + std::string(room)}, {"room", room}});
}

SecretText meeting_link(const CommandArgs& args) {
  const std::string rooms = room_links();
  SecretText link = arg_text(args, "link");
  // The prefix is compared first, so `substr` starts within the text.
  require(link.view().starts_with(rooms) && names_meeting_room(link.view().substr(rooms.size())),
          "This is not a Zelto Meet link");
  return link;
}

constexpr Command table[] = {
    command<meeting_create>("meeting_create"),
    command<meeting_link>("meeting_link"),
};

}  // namespace

const CommandFamily meeting_commands = table;

}  // namespace zelto::commands
