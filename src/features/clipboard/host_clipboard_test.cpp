/*
 * Feeds the answering task a clipboard transfer whose content does not match its announced digest,
 * and expects the task to fail. The connection is put together from the few parts the task uses,
 * with a scripted seat and no network.
 */
#include "features/clipboard/host_clipboard.hpp"

#include <gmock/gmock.h>

#include "async/runtime.hpp"
#include "features/connection_end_test.hpp"
#include "platform/scripted/scripted_seat.hpp"
#include "wire/clipboard_transaction.hpp"

namespace zelto::features {
namespace {

namespace clipboard = wire::clipboard;

TEST(HostClipboard, ends_the_connection_of_a_viewer_that_sends_something_else_than_announced) {
  const async::Runtime runtime{{.name = "connection"}};
  session::LiveConnection live;
  live.core.seat = std::make_shared<platform::ScriptedSeat>();
  live.session = new_session({.is_host = true});
  live.grant.clipboard = true;
  live.records = std::make_shared<session::ControlRecords>();
  auto answering = runtime.spawn(answer_clipboard_requests(live));

  const auto hand_over = [](auto records) -> async::Awaitable<> {
    const Bytes text = {'a'};
    // The size is right and the records are in order; just the digest belongs to "b" while "a" is
    // sent. So nothing is noticed until the transfer is finished.
    const wire::ClipboardRecord transfer[] = {
        {1, clipboard::Begin{1, sha256(as_bytes("b"))}}, {1, clipboard::Chunk{0, text}}, {1, clipboard::End{}}};
    for (const auto& record : transfer) records->hand_over(wire::clipboard_record_encode(record).value());
    co_return;
  };
  // Handing over must itself succeed: the mismatch is found later, by the task that answers, and
  // comes out of its `wait` below.
  runtime.spawn(hand_over(live.records)).wait().value();
  EXPECT_THAT([&] { answering.wait().value(); },
              testing::ThrowsMessage<EngineError>(std::string(wire::clipboard_transaction_error_text)));
}

}  // namespace
}  // namespace zelto::features
