#include "features/files/file_owner.hpp"

#include <fmt/format.h>

#include <chrono>

#include "base/overloaded.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
namespace file = wire::file;

constexpr Duration between_looks = 1s;  // at the session's permit, which ends without a word
constexpr Duration between_cleanups = 500ms;

/// What becomes of a question, for who asked it.
template <class Work>
file_command::Answer outcome_of(Work work) {
  try {
    work();
    return {};
  } catch (const EngineError& error) {
    return tl::unexpected(error);
  }
}

}  // namespace

FileOwner::FileOwner(std::shared_ptr<FileOwnerHandle> handle, async::Unfinished::Work unfinished)
    : handle_(std::move(handle)), receiver_(answers_, [handle = handle_, unfinished = std::move(unfinished)] {
        return handle->permission_is_active();
      }) {}

FileOwner::~FileOwner() {
  handle_->closed.raise();
}

template <class Work>
void FileOwner::talk(std::uint64_t generation, Work work) {
  if (const auto outcome = outcome_of(work); !outcome) give_up(generation, outcome.error().what());
}

void FileOwner::give_up(std::uint64_t generation, std::string_view reason) {
  transports_.erase(generation);
  if (offers_.generation() == generation) {
    offers_.disconnect();
    sender_.pause();
    message_ = fmt::format("{}. Renew the connection to resume the same accepted transfer.", reason);
  }
  if (answers_.generation() == generation) {
    answers_.disconnect();
    receiver_.pause();
  }
}

/// A file stays with its connection as long as that lasts. Were it to come back from a new one that failed, it would
/// meet old answers there.
void FileOwner::choose_transports(Instant now) {
  for (const auto& [generation, records] : std::map(transports_)) {
    if (records.is_closed()) give_up(generation, "File transport is reconnecting");
  }
  if (transports_.empty()) return;
  const auto [oldest, records] = *transports_.begin();
  if (!answers_.is_connected()) {
    answers_.connect(oldest, records);
    receiver_.resume(now);
  }
  if (offers_.generation() != oldest) {
    offers_.connect(oldest, records);
    message_ = "Encrypted file channel connected";
    talk(oldest, [&] { sender_.propose(now); });
  }
  if (early_offer_ && early_offer_->generation >= answers_.generation()) {
    perform(*std::exchange(early_offer_, std::nullopt), now);
  }
}

void FileOwner::take(FileOwnerCommand command, Instant now) {
  std::visit([&](auto& wish) { perform(std::move(wish), now); }, command);
}

void FileOwner::take_saved(std::optional<FileReceiver::Saved> saved) {
  talk(answers_.generation(), [&] { receiver_.on_saved(std::move(saved)); });
}

void FileOwner::perform(file_command::AttachTransport command, Instant now) {
  transports_.emplace(command.generation, std::move(command.records));
  choose_transports(now);
}

void FileOwner::perform(file_command::TransportFailed command, Instant /*now*/) {
  if (offers_.is_connected() && !offers_.is_closed()) return;  // another one works
  message_ = fmt::format("{}. Renew the connection to resume file transfer.", command.message);
}

void FileOwner::perform(file_command::RecordReceived command, Instant now) {
  const auto transport = transports_.find(command.generation);
  if (transport == transports_.end()) return;
  talk(command.generation, [&] {
    const auto record = require(wire::decode_file_record(command.record), invalid_file_transfer);
    if (std::holds_alternative<file::Offer>(record.message)) {
      if (command.generation < answers_.generation()) return void(early_offer_ = std::move(command));
      answers_.connect(transport->first, transport->second);
    }
    read(record, command.generation, now);
  });
}

void FileOwner::read(const wire::FileRecord& record, std::uint64_t generation, Instant now) {
  const Uuid& id = record.transfer;
  const bool is_answer = generation == offers_.generation(), is_offered = generation == answers_.generation();
  std::visit(Overloaded{
                 [&](const file::Offer& offer) {
                   sender_.sends(id) ? answers_.send(id, file::Decline{}) : receiver_.on(id, offer, now);
                 },
                 [&](const file::Accept& accept) {
                   if (is_answer) sender_.on(id, accept, now);
                 },
                 [&](const file::Data& data) {
                   if (is_offered) receiver_.on(id, data, now);
                 },
                 [&](const file::Digest& digest) {
                   if (is_offered) receiver_.on(id, digest, now);
                 },
                 [&](const file::Ack& ack) {
                   if (is_answer) sender_.on(id, ack, now);
                 },
                 [&](const file::Confirm& confirm) {
                   if (is_answer) sender_.on(id, confirm);
                 },
                 [&](const auto& /*decline or cancel*/) {
                   sender_.on_end(id);
                   receiver_.on_end(id);
                 },
             },
             record.message);
}

void FileOwner::perform(file_command::SendFile command, Instant now) {
  const auto outcome = outcome_of([&] { sender_.begin(command.path, now); });
  if (outcome) talk(offers_.generation(), [&] { sender_.propose(now); });
  proceed(now);
  command.answer.send(outcome);
}

void FileOwner::perform(file_command::AcceptOffer command, Instant now) {
  const auto outcome = outcome_of([&] { receiver_.accept(command.transfer, command.destination, now); });
  if (outcome) talk(answers_.generation(), [&] { receiver_.request_content(now); });
  proceed(now);
  command.answer.send(outcome);
}

void FileOwner::proceed(Instant now) {
  choose_transports(now);
  receiver_.proceed(now);
  needs_room_ = false;
  talk(offers_.generation(), [&] { needs_room_ = !sender_.proceed(now); });
  handle_->show({.connected = offers_.is_connected(),
                 .message = receiver_.must_clean_up()
                                ? "Private partial-file cleanup is pending; checking local storage again"
                                : message_,
                 .incoming = receiver_.transfer(),
                 .outgoing = sender_.transfer()});
}

Instant FileOwner::next_look(Instant now) const {
  Instant look = now + between_looks;
  for (const auto& deadline : {sender_.deadline(), receiver_.deadline()}) {
    if (deadline) look = std::min(look, *deadline);
  }
  return look;
}

bool FileOwner::clear_up(Instant now) {
  transports_.clear();
  offers_.disconnect();
  answers_.disconnect();
  receiver_.stop();
  receiver_.proceed(now);
  return !receiver_.must_clean_up() && !receiver_.saving();
}

namespace {

using Commands = async::QueueReceiver<FileOwnerCommand>;

/// Takes what waits by now, so that one look at everything else serves for all of it.
void take_commands(FileOwner& owner, Commands& commands, FileOwnerCommand first, Instant now) {
  owner.take(std::move(first), now);
  for (int more = 0; more < 64; ++more) {
    auto next = commands.try_take();
    if (!next || !*next) return;
    owner.take(std::move(**next), now);
  }
}

async::Awaitable<> exchange_files(FileOwner& owner, const FileOwnerHandle& handle, Commands commands) {
  const session::Session& session = *handle.session;
  while (handle.permission_is_active()) {
    auto transport = owner.transport_change();
    auto ready = co_await async::race(commands, owner.saving(), transport, handle.closed, session.ended(),
                                      session.permit().stop(), async::at(owner.next_look(SteadyClock::now())));
    const Instant now = SteadyClock::now();
    if (auto* const command = std::get_if<0>(&ready); command != nullptr && *command) {
      take_commands(owner, commands, std::move(**command), now);
    } else if (auto* const saved = std::get_if<1>(&ready)) {
      owner.take_saved(std::move(*saved));
    }
    owner.proceed(now);
  }
}

}  // namespace

async::Awaitable<> run_file_owner(std::shared_ptr<FileOwnerHandle> handle,
                                  async::QueueReceiver<FileOwnerCommand> commands, async::Unfinished::Work unfinished) {
  FileOwner owner(handle, std::move(unfinished));
  co_await exchange_files(owner, *handle, std::move(commands));
  handle->closed.raise();
  while (!owner.clear_up(SteadyClock::now())) {
    auto ready = co_await async::race(owner.saving(), async::after(between_cleanups));
    if (auto* const saved = std::get_if<0>(&ready)) owner.take_saved(std::move(*saved));
  }
}

}  // namespace zelto::features
