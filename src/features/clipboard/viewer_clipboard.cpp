/*
 * Carries the application's clipboard requests to the host over a connection, one at a time. A
 * request from the session's queue goes to carry_out, which sends the local clipboard or asks for
 * the host's and then waits on a one-shot. Records from the host arrive through take, which builds
 * up the answer and resolves that one-shot. The queue, the request under way and the digest of
 * what crossed last belong to the session and stay behind a lock, so the connection that gets the
 * lock next can repeat an unfinished request.
 */
#include "features/clipboard/viewer_clipboard.hpp"

#include <algorithm>
#include <chrono>
#include <optional>
#include <variant>

#include "async/blocking.hpp"
#include "async/mutex.hpp"
#include "base/error.hpp"
#include "base/overloaded.hpp"
#include "features/clipboard/clipboard_content.hpp"
#include "features/clipboard/clipboard_transfer.hpp"
#include "wire/clipboard_transaction.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using session::ClipboardRequest;
using session::LiveConnection;
using wire::ClipboardTransaction;
namespace clipboard = wire::clipboard;

/// How the host answered a request.
struct Done {};
struct Unavailable {};
struct Content {
  // Taken from the transfer before that becomes the payload, and compared by carry_out with what
  // crossed last.
  Digest digest;
  wire::ClipboardPayload payload;
};
using HostAnswer = std::variant<Done, Unavailable, Content>;

/// Puts the host's records together to the answer of the one request that is under way.
class HostAnswers {
public:
  explicit HostAnswers(bool rich) : rich_(rich) {}

  // Must come before the request is sent, or a quick answer would find no request and count as
  // unexpected.
  async::Answer<HostAnswer> expect(std::uint64_t id, bool push) {
    auto [reply, answer] = async::make_one_shot<HostAnswer>();
    request_.emplace(Request{id, push, std::nullopt, std::move(reply)});
    return std::move(answer);
  }

  /// What still comes for the request is no fault of the host.
  void give_up() {
    // After an answer there is no request left, so this changes nothing then, and carry_out can
    // call it on every way out.
    if (!request_) return;
    given_up_ = request_->id;
    request_.reset();
  }

  void take(BytesView bytes) {
    const auto record = wire::clipboard_record_parse(bytes);
    // This has to precede the check for a request, as none is under way after give_up. With 3
    // given up, late records of 1 to 3 are dropped, while one of 4 must match the current request.
    if (record && record->transaction <= given_up_) return;
    require(request_.has_value(), "Unexpected clipboard answer from the host");
    require(record.has_value(), wire::clipboard_transaction_error_text);
    require(record->transaction == request_->id, invalid);
    const Instant now = SteadyClock::now();
    std::visit(Overloaded{
                   [&](const clipboard::Begin&) { begin(*record, now); },
                   [&](const clipboard::Chunk&) { append(*record, now); },
                   [&](const clipboard::End&) { finish(now); },
                   [&](const clipboard::InSync&) {
                     // The host may say this instead of sending content, but not after it has
                     // begun to send.
                     require(!request_->transfer, invalid);
                     answer(Done{});
                   },
                   [&](const clipboard::Refused&) { answer(Unavailable{}); },
                   [](const auto&) { throw EngineError(invalid); },
               },
               record->body);
  }

private:
  static constexpr const char* invalid = "Invalid clipboard response";

  struct Request {
    std::uint64_t id;
    bool push;
    std::optional<ClipboardTransaction> transfer;
    async::Reply<HostAnswer> reply;
  };

  void begin(const wire::ClipboardRecord& record, Instant now) {
    // Content comes only for a request that asked for it, and a second header may not replace a
    // transfer that has begun.
    require(!request_->push && !request_->transfer, invalid);
    request_->transfer =
        rich_ ? ClipboardTransaction::begin_large(record, now) : ClipboardTransaction::begin_text(record, now);
    require(request_->transfer.has_value(), wire::clipboard_transaction_error_text);
  }

  void append(const wire::ClipboardRecord& record, Instant now) {
    require(!request_->push, invalid);
    require(request_->transfer.has_value(), "Clipboard response has no header");
    require(request_->transfer->append(record, now), wire::clipboard_transaction_error_text);
  }

  void finish(Instant now) {
    require(!request_->push, invalid);
    require(request_->transfer.has_value(), "Clipboard response has no transaction");
    ClipboardTransaction transfer = std::move(*request_->transfer);
    // The digest is read first because the next line moves the transfer away.
    const Digest digest = transfer.digest();
    answer(Content{digest, finish_clipboard_transfer(std::move(transfer), request_->id, rich_, now)});
  }

  void answer(HostAnswer answer) {
    request_->reply.send(std::move(answer));
    // With the request gone, another record with the same number is an error and no second answer.
    request_.reset();
  }

  const bool rich_;
  std::optional<Request> request_;
  // Numbers in carry_out start at 1, so at 0 none of its requests counts as given up.
  std::uint64_t given_up_ = 0;
};

/// What the application wants done, by whichever connection can. A part of the session.
class ClipboardLine {
public:
  struct Waiting {
    async::QueueReceiver<ClipboardRequest> arriving;
    std::optional<ClipboardRequest> request;  // under way; its connection may end before it is done
    std::optional<Digest> in_both;            // what crossed last
  };

  // One call makes both ends of the queue, and the private constructor deals them out, so that the
  // sender and the receiver belong together.
  ClipboardLine() : ClipboardLine(async::make_queue<ClipboardRequest>(1)) {}

  const async::QueueSender<ClipboardRequest> sender;
  async::Locked<Waiting> waiting;  // by the oldest connection, until that ends

private:
  explicit ClipboardLine(async::QueueEnds<ClipboardRequest> queue)
      : sender(std::move(queue.sender)), waiting(Waiting{.arriving = std::move(queue.receiver)}) {}
};

/// The clipboard on one connection.
class ViewerClipboard {
public:
  explicit ViewerClipboard(LiveConnection connection)
      : connection_(std::move(connection)), answers_(std::make_shared<HostAnswers>(rich_)) {}

  const std::shared_ptr<HostAnswers>& answers() const { return answers_; }

  /// Fails with what the application is to know.
  async::Awaitable<> carry_out(bool push, Instant deadline, std::optional<Digest>& in_both) {
    const Instant start = SteadyClock::now();
    // The request may have waited in the queue, or for another connection, until its time ran out.
    require(start < deadline, "The clipboard request expired");
    require(connection_.grant.clipboard && connection_.may_continue(), "The host has not granted clipboard access");
    // The shorter limit holds: with 10 seconds left and a longest transfer of 30, the wait for the
    // answer is 10 seconds.
    const Duration patience = std::min<Duration>(deadline - start, longest_clipboard_transfer(connection_));
    std::optional<ClipboardContent> content;
    if (push)
      content = co_await async::blocking([seat = connection_.core.seat, rich = rich_] {
        const wire::ClipboardPayload payload = read_clipboard_for_transfer(*seat, rich);
        if (const auto* const picture = std::get_if<clipboard::Picture>(&payload)) {
          constexpr std::string_view unreadable = "The clipboard picture could not be read";
          check_picture(picture->image, unreadable, unreadable);  // the host would not say why it refuses it
        }
        return std::optional<ClipboardContent>(
            require(wire::encode_clipboard_payload(payload), "The clipboard content cannot be transferred"));
      });

    const std::uint64_t id = next_id_++;
    auto answer = answers_->expect(id, push);
    // The destructor runs on every way out, also when an exception or the end of the coroutine
    // cuts the wait short. Without it, late records would be held against the host.
    const struct GiveUp {
      HostAnswers& answers;
      ~GiveUp() { answers.give_up(); }
    } give_up{*answers_};
    if (push && !co_await send_clipboard_transfer(connection_, id, *content)) {
      // The host gives it up a little later, and takes nothing else before.
      co_await async::sleep_for(2s);
      throw EngineError("The clipboard transfer stopped or expired");
    }
    if (!push) {
      co_await send_clipboard_record(connection_, rich_ ? wire::ClipboardRecord{id, clipboard::RequestBinary{}}
                                                        : wire::ClipboardRecord{id, clipboard::RequestText{}});
    }
    auto ready = co_await async::race(answer, async::after(patience));
    require(ready.index() == 0, "The remote computer did not answer the clipboard request in time");
    std::optional<HostAnswer> answered = std::get<0>(std::move(ready));
    // An answer that ended without a value fails here just like a refusal.
    require(answered && !std::holds_alternative<Unavailable>(*answered),
            rich_ ? "The remote clipboard is empty, or holds folders or more than 32 MB"
                  : "The remote clipboard is unavailable or exceeds the plain-text limit");
    if (auto* const received = std::get_if<Content>(&*answered)) {
      // This content was the last to cross, so the local clipboard is not replaced by it again.
      if (received->digest == in_both) co_return;
      // Time has passed since the first check, and the clipboard must not change once the session
      // has to stop.
      require(connection_.may_continue(), "The session stopped before clipboard replacement");
      co_await async::blocking([seat = connection_.core.seat, payload = std::move(received->payload)]() mutable {
        place_received_clipboard(*seat, std::move(payload));
      });
      // Noted only after the content is in place; if placing it fails, the same content can be
      // fetched again.
      in_both = received->digest;
    } else if (push) {
      in_both = content->digest;
    }
  }

private:
  // The order of these members matters: rich_ asks connection_, and the constructor hands rich_ to
  // answers_.
  const LiveConnection connection_;
  const bool rich_ = connection_.peer_can("clip2");
  const std::shared_ptr<HostAnswers> answers_;
  std::uint64_t next_id_ = 1;
};

}  // namespace

async::Awaitable<> send_clipboard_requests(LiveConnection connection) {
  ViewerClipboard clipboard(connection);
  // The handler shares the answers and not the clipboard object, so it stays valid if it outlasts
  // this coroutine.
  connection.records->on("ZCB1", [answers = clipboard.answers()](BytesView record) { answers->take(record); });
  const auto line = connection.session->part<ClipboardLine>();
  co_await connection.update([&](const session::SessionPlace& session) { session.link.clipboard = line->sender; });
  // Held until this coroutine ends. A newer connection waits here, with its handler and the sender
  // already in place.
  const auto waiting = co_await line->waiting.lock();
  while (true) {
    // A request left by a connection that ended comes before anything new from the queue.
    if (!waiting->request) waiting->request = co_await waiting->arriving.receive();
    ClipboardRequest::Answer answer;
    try {
      co_await clipboard.carry_out(waiting->request->push, waiting->request->deadline, waiting->in_both);
    } catch (const EngineError& error) {
      // Leaving here keeps the request in its slot, since only the end of the loop empties it.
      // Other engine errors become the answer, and the loop goes on.
      if (error.cause == Cause::overtaken) throw;  // the next connection does it again
      answer = tl::unexpected(error);
    }
    // The slot is emptied before the answer goes out, so that no later connection repeats a
    // finished request.
    std::exchange(waiting->request, std::nullopt)->answer.send(std::move(answer));
  }
}

}  // namespace zelto::features
