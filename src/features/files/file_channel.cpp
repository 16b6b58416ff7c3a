#include "features/files/file_channel.hpp"

#include <chrono>

#include "async/task.hpp"
#include "async/within.hpp"
#include "features/files/file_owner_registry.hpp"
#include "session/connection/viewer_choices.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using session::LiveConnection;

constexpr const char* channel_label = "zelto-files-v1";
constexpr std::size_t longest_message = 8192;
constexpr Duration time_to_arrive = 8s, time_to_open = 8s, time_to_send = 3s, time_to_close = 2s;

async::Awaitable<rtc::DataChannel> open_file_channel(const LiveConnection& connection) {
  if (!connection.session->facts.is_host) co_return connection.channels->open(channel_label);
  co_return require(co_await async::within(time_to_arrive, connection.channels->accept(channel_label)),
                    "The file channel did not arrive");
}

/// The encrypted channel of one connection, shared by the task that sends and the one that receives.
struct FileLink {
  std::shared_ptr<FileOwnerHandle> owner;
  session::SealedChannel channel;
};

/// Goes on until the owner gives this connection up, or throws.
async::Awaitable<> send_records(std::shared_ptr<FileLink> link, async::QueueReceiver<SecretBytes> records) {
  while (const auto record = co_await records.receive()) {
    async::Sent sent;
    try {
      sent = co_await link->channel.send(*record, time_to_send);
    } catch (const wire::RecordChannelError&) {
      throw EngineError("Cannot encrypt the file record");
    }
    require(sent != async::Sent::full, "File transmission timed out");
    require(sent == async::Sent::yes, "File transmission failed");
  }
}

async::Awaitable<> receive_records(std::shared_ptr<FileLink> link, std::uint64_t generation) {
  const auto activity = link->owner->session->part<session::ViewerActivity>();
  while (true) {
    SecretBytes record;
    try {
      record = co_await link->channel.receive();
    } catch (const wire::RecordOpenError&) {
      throw EngineError("File record authentication failed");
    }
    activity->note();  // also when it only says how far a file has come
    link->owner->send_file_owner_command(file_command::RecordReceived{std::move(record), generation});
  }
}

/// Goes on until the owner gives this connection up, or throws.
async::Awaitable<> carry_records(LiveConnection connection, std::shared_ptr<FileOwnerHandle> owner,
                                 rtc::DataChannel channel) {
  require(session::is_session_channel(channel.settings(), channel_label), "Unexpected file channel configuration");
  require(co_await async::within(time_to_open, session::until_open(channel, "File transport failed before opening")),
          "File transport opening timed out");
  FileTransportAttachment attachment = owner->attach_file_transport();
  const auto link = std::make_shared<FileLink>(FileLink{
      owner,
      session::SealedChannel(std::move(channel), connection.keys->take_bulk_channel_keys(),
                             {"Oversized encrypted file record", "File transport disconnected"}, longest_message)});
  const async::Executor executor = co_await boost::asio::this_coro::executor;
  async::Task<> sending = async::spawn(executor, send_records(link, std::move(attachment.records)));
  async::Task<> receiving = async::spawn(executor, receive_records(link, attachment.generation));
  auto ended = co_await async::race(sending, receiving);
  std::visit([](auto& outcome) { std::move(outcome).value(); }, ended);
}

}  // namespace

async::Awaitable<> run_file_channel_task(LiveConnection connection) {
  if (!connection.grant.files) co_return;
  const auto owner = connection.core.part<FileOwnerRegistry>()->start_file_owner(connection.session);
  std::optional<rtc::DataChannel> channel;
  std::optional<std::string> failure;
  try {
    channel = co_await open_file_channel(connection);
    co_await carry_records(connection, owner, *channel);
  } catch (const EngineError& error) {
    failure = error.what();
  }
  if (channel) co_await async::within(time_to_close, channel->close());
  if (failure) owner->report_file_transport_lost(std::move(*failure));
}

}  // namespace zelto::features
