#include "host/viewer_wishes.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "async/runtime.hpp"
#include "platform/scripted/scripted_seat.hpp"

namespace zelto::host {
namespace {

using namespace std::chrono_literals;

/// A host whose viewer comes by one connection after the other.
class ViewerWishes : public testing::Test {
protected:
  /// One connection, as far as wishes are concerned.
  struct Connection {
    std::shared_ptr<session::ControlRecords> records = std::make_shared<session::ControlRecords>();
    async::Task<> task;
  };

  ViewerWishes() {
    core.seat = seat;
    begin_session();
  }

  void begin_session() {
    const session::SessionPermit permit;
    permit.set(unix_seconds() + 900, BootClock::now() + 900s);
    session = std::make_shared<session::Session>(session::SessionFacts{.is_host = true}, permit);
  }

  Connection connect() const {
    Connection connection;
    session::LiveConnection live;
    live.core = core;
    live.session = session;
    live.grant.control = true;
    live.host_actions = {"privacy", "lockend"};
    live.records = connection.records;
    connection.task = runtime.spawn(follow_viewer_wishes(std::move(live)));
    return connection;
  }
  static void cut(Connection connection) {
    connection.task.abort();
    connection.task.wait();
  }

  void ask(const Connection& connection, std::string_view action) const {
    const auto hand_over = [](auto records, std::string record) -> async::Awaitable<> {
      records->hand_over(as_bytes(record));
      co_return;
    };
    runtime.spawn(hand_over(connection.records, "zelto-action-v1:" + std::string(action))).wait().value();
  }

  bool is_undone_within(Duration time) const { return runtime.spawn(core.unfinished.done_within(time)).wait().value(); }

  const async::Runtime runtime{{.name = "connection"}};
  const std::shared_ptr<platform::ScriptedSeat> seat = std::make_shared<platform::ScriptedSeat>();
  session::EngineCore core;
  std::shared_ptr<session::Session> session;
};

TEST_F(ViewerWishes, hold_while_no_connection_is_there_and_end_with_the_session) {
  const std::pair<const char*, std::function<void()>> ends[] = {
      {"after another connection",
       [&] {
         Connection next = connect();
         ask(next, "privacy");
         EXPECT_FALSE(is_undone_within(100ms));
         session->end();
         cut(std::move(next));
       }},
      {"before another connection", [&] { session->end(); }},
      {"with its permit", [&] { session->permit().stop().raise(); }},
      {"forgotten by everybody", [&] { session.reset(); }},
  };
  const std::string cover = "cover with Zelto Remote · A technician is working on this computer ";
  for (const auto& [name, end] : ends) {
    SCOPED_TRACE(name);
    begin_session();
    Connection first = connect();
    ask(first, "privacy");
    ask(first, "lockend");
    cut(std::move(first));
    EXPECT_FALSE(is_undone_within(200ms));
    end();
    EXPECT_TRUE(is_undone_within(10s));
    EXPECT_THAT(seat->take_log(), testing::ElementsAre(cover + "on", "lock", cover + "off"));
  }
}

}  // namespace
}  // namespace zelto::host
