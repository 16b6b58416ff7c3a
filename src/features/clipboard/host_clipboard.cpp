/*
 * Answers a viewer that asks for this computer's clipboard or gives its own. A handler for control
 * records checks the permission, puts transfers together and posts finished work to a short queue;
 * it does nothing slow itself. One task takes the work in order, reads or sets the clipboard on a
 * blocking thread and sends the answer. Content that cannot be read or placed is refused and the
 * connection goes on, while a breach of the protocol throws.
 */
#include "features/clipboard/host_clipboard.hpp"

#include <optional>
#include <variant>

#include "async/blocking.hpp"
#include "base/error.hpp"
#include "base/overloaded.hpp"
#include "features/clipboard/clipboard_content.hpp"
#include "features/clipboard/clipboard_transfer.hpp"
#include "wire/clipboard_transaction.hpp"

namespace zelto::features {
namespace {

using session::LiveConnection;
using wire::ClipboardTransaction;
namespace clipboard = wire::clipboard;

/// The viewer wants what is on the clipboard here.
struct Pull {
  std::uint64_t id;
  bool rich;
};
/// All of the viewer's clipboard is here, as it crossed.
struct Push {
  std::uint64_t id;
  ClipboardTransaction transfer;
  // Taken when the end record came in, so time spent in the queue does not make a transfer late.
  Instant arrived;
};
/// It came too late.
struct LatePush {
  std::uint64_t id;
};
using Work = std::variant<Pull, Push, LatePush>;

// A viewer that has more than this waiting is treated as one that breaks the protocol.
constexpr std::size_t most_waiting_work = 4;

/// Puts the viewer's records together. What takes time is left to the task that answers.
class IncomingClipboard {
public:
  IncomingClipboard(bool rich, async::QueueSender<Work> work) : rich_(rich), work_(std::move(work)) {}

  void take(BytesView bytes) {
    const Instant now = SteadyClock::now();
    // Checked at the start of each record, as no timer runs here. The id is kept, so that the rest
    // of the late transfer is recognised and not taken for a breach.
    if (transfer_ && transfer_->deadline() <= now) {
      expired_ = transfer_->id();
      transfer_.reset();
    }
    const auto record = require(wire::clipboard_record_parse(bytes), wire::clipboard_transaction_error_text);
    std::visit(Overloaded{
                   [&](const clipboard::RequestText&) { pull(record.transaction, false); },
                   [&](const clipboard::RequestBinary&) {
                     // Only a viewer with the larger format may ask for this, the same condition
                     // that decides how its transfers are begun.
                     require(rich_, unexpected);
                     pull(record.transaction, true);
                   },
                   [&](const clipboard::Begin&) { begin(record, now); },
                   [&](const clipboard::Chunk&) { append(record, now); },
                   [&](const clipboard::End&) { finish(record.transaction, now); },
                   [](const auto&) { throw EngineError(unexpected); },
               },
               record.body);
  }

private:
  static constexpr const char* unexpected = "Unexpected remote clipboard message";

  void accept(std::uint64_t id) {
    // Ids must rise, and nothing may start during a transfer. After 5, both 5 and 4 are refused, 7
    // is fine. As `last_` begins at 0, an id of 0 is never accepted.
    require(id > last_ && !transfer_, "A clipboard request is duplicated or overlapping");
    last_ = id;
  }

  void pull(std::uint64_t id, bool rich) {
    accept(id);
    post(Pull{id, rich});
  }

  void begin(const wire::ClipboardRecord& record, Instant now) {
    accept(record.transaction);
    // From here on, leftovers of an older late transfer are no longer excused.
    expired_.reset();
    transfer_ = rich_ ? ClipboardTransaction::begin_large(record, now) : ClipboardTransaction::begin_text(record, now);
    require(transfer_.has_value(), wire::clipboard_transaction_error_text);
  }

  void append(const wire::ClipboardRecord& record, Instant now) {
    // The viewer may not know yet that its transfer is late, so its remaining chunks are dropped
    // quietly.
    if (!transfer_ && expired_ == record.transaction) return;
    require(transfer_.has_value(), "Unexpected clipboard chunk");
    require(transfer_->append(record, now), wire::clipboard_transaction_error_text);
  }

  void finish(std::uint64_t id, Instant now) {
    // The refusal waits for the end record, so the viewer gets one answer, after all it had to
    // send.
    if (!transfer_ && expired_ == id) {
      expired_.reset();
      post(LatePush{id});
      return;
    }
    require(transfer_.has_value(), "No clipboard transfer is pending");
    // Empties `transfer_` as it hands it over, so that the next request is accepted while this one
    // still waits in the queue.
    post(Push{id, *std::exchange(transfer_, std::nullopt), now});
  }

  void post(Work work) const {
    // A closed queue is passed over: the task that would answer is gone. Just a full one is a
    // breach.
    require(work_.try_send(std::move(work)) != async::Sent::full, "A clipboard request is duplicated or overlapping");
  }

  const bool rich_;
  const async::QueueSender<Work> work_;
  std::optional<ClipboardTransaction> transfer_;
  // The transfer dropped for being late, until its end record or the next beginning.
  std::optional<std::uint64_t> expired_;
  std::uint64_t last_ = 0;
};

/// Nothing when there is nothing that can cross.
std::optional<ClipboardContent> read_content(platform::Seat& seat, bool rich) {
  try {
    auto encoded = wire::encode_clipboard_payload(read_clipboard_for_transfer(seat, rich));
    // The digest is computed here too, on the blocking thread.
    return encoded ? std::optional<ClipboardContent>(std::move(*encoded)) : std::nullopt;
  } catch (const EngineError&) {
    return std::nullopt;
  }
}

bool place_content(platform::Seat& seat, wire::ClipboardPayload payload) {
  try {
    place_received_clipboard(seat, std::move(payload));
    return true;
  } catch (const EngineError&) {
    return false;
  }
}

}  // namespace

async::Awaitable<> answer_clipboard_requests(LiveConnection connection) {
  auto [sender, works] = async::make_queue<Work>(most_waiting_work);
  const bool rich = connection.peer_can("clip2");
  const auto incoming = std::make_shared<IncomingClipboard>(rich, std::move(sender));
  const auto session = connection.session;
  // The grant is fixed when the handler is registered, but whether the session may continue is
  // asked anew for each record.
  connection.records->on("ZCB1", [incoming, session, is_allowed = connection.grant.clipboard](BytesView record) {
    require(is_allowed && session->may_continue(), "Remote clipboard access is not authorized");
    incoming->take(record);
  });

  const auto seat = connection.core.seat;
  std::optional<Digest> placed;  // what the viewer gave last
  while (auto work = co_await works.receive()) {
    if (auto* const push = std::get_if<Push>(&*work)) {
      // Has to come before the move into the lambda below.
      const Digest digest = push->transfer.digest();
      const bool is_placed = co_await async::blocking([seat, rich, push = std::move(*push)]() mutable {
        // The transfer is finished before `place_content` is entered, thus outside its `try`. A
        // damaged transfer therefore throws out of this task, while a clipboard that does not
        // accept the content leads to a refusal.
        return place_content(*seat, finish_clipboard_transfer(std::move(push.transfer), push.id, rich, push.arrived));
      });
      if (is_placed) placed = digest;
      co_await send_clipboard_record(connection, is_placed ? wire::ClipboardRecord{push->id, clipboard::InSync{}}
                                                           : wire::ClipboardRecord{push->id, clipboard::Refused{}});
    } else if (const auto* const late = std::get_if<LatePush>(&*work)) {
      co_await send_clipboard_record(connection, {late->id, clipboard::Refused{}});
    } else {
      const Pull pull = std::get<Pull>(*work);
      const auto content = co_await async::blocking([seat, pull] { return read_content(*seat, pull.rich); });
      if (!content) {
        co_await send_clipboard_record(connection, {pull.id, clipboard::Refused{}});
      } else if (connection.peer_can("clip-same") && placed == content->digest) {
        co_await send_clipboard_record(connection, {pull.id, clipboard::InSync{}});
      } else {
        // Forgotten before sending, since even a transfer that fails halfway may have changed what
        // the viewer holds. If the old content came back here later, it would have to be sent
        // again.
        placed.reset();  // from now on the viewer has this
        co_await send_clipboard_transfer(connection, pull.id, *content);
      }
    }
  }
}

}  // namespace zelto::features
