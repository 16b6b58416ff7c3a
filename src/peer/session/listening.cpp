#include "peer/session/listening.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <span>
#include <string>

#include "async/race.hpp"
#include "base/encoding.hpp"
#include "base/error.hpp"
#include "peer/session/background_log.hpp"
#include "session/connection/viewer_choices.hpp"
#include "wire/control_words.hpp"
#include "wire/record_error.hpp"

namespace zelto::peer {
namespace {

using session::LiveConnection;

/// The kinds that a feature takes over. Until it does, a peer that sends them does no harm.
constexpr std::string_view host_records[] = {wire::idle_notice, wire::sound_prefix, wire::voice_prefix,
                                             wire::cursor_prefix, wire::print_prefix};
constexpr std::string_view viewer_records[] = {wire::voice_prefix, wire::drawing_record_prefix, wire::action_prefix};

/// Reports on the picture, clipboards that an application gets every few seconds, and the end of a talk, which each new
/// connection repeats: all that comes also when nobody sits at the viewer.
constexpr std::string_view records_without_person[] = {"zelto-video-", "ZCB1", "zelto-action-v1:voice:off"};

bool comes_without_person(BytesView record) {
  return std::ranges::any_of(records_without_person,
                             [&](auto beginning) { return as_text(record).starts_with(beginning); });
}

[[noreturn]] void refuse_record_of_host(BytesView record) {
  std::string line = fmt::format("dir=host->viewer control record rejected: unknown type (prefix={}, len={})",
                                 printable_record_prefix(record, 20), record.size());
  log_beside("control", line);
  throw EngineError(std::move(line));
}

std::shared_ptr<session::ControlRecords> usual_handlers(const session::SessionFacts& facts) {
  const auto records = std::make_shared<session::ControlRecords>();
  const std::span<const std::string_view> known = facts.is_host ? std::span<const std::string_view>(viewer_records)
                                                                : std::span<const std::string_view>(host_records);
  for (const std::string_view beginning : known) records->on(beginning, [](BytesView) {});
  if (!facts.is_host) {
    records->on_others(refuse_record_of_host);
  } else {  // all others are input
    records->on_others([may_control = facts.grants.control](BytesView) {
      throw EngineError(may_control ? "The input grant is unavailable" : "Remote input is not authorized");
    });
  }
  return records;
}

async::Awaitable<> pass_channels(async::QueueReceiver<rtc::DataChannel> opened,
                                 std::shared_ptr<session::DataChannels> channels) {
  while (auto channel = co_await opened.receive()) channels->on_opened_by_peer(std::move(*channel));
}

}  // namespace

LiveConnection make_live_connection(PeerLink& link, rtc::DataChannel control, wire::SessionRecordKeys keys) {
  const auto& start = link.start;
  LiveConnection connection{
      .core = start.core,
      .generation = start.generation,
      .session = start.session,
      .consent = link.consent,
      .peer = keys.control.peer(),
      .control = std::make_shared<session::ControlLink>(std::move(control), std::move(keys.control)),
      .records = usual_handlers(start.session->facts),
      .channels = std::make_shared<session::DataChannels>(link.transport.peer_connection),
      .keys = std::make_shared<wire::SessionRecordKeys>(std::move(keys))};
  link.tasks.start(pass_channels(std::move(link.transport.incoming_channels), connection.channels));
  return connection;
}

async::Awaitable<> listen(LiveConnection connection) {
  const bool is_host = connection.session->facts.is_host;
  const auto activity = connection.session->part<session::ViewerActivity>();
  // The tasks that have just been started set their handlers.
  co_await async::sleep_for({});
  while (true) {
    SecretBytes record;
    try {
      record = co_await connection.control->receive();
    } catch (const wire::RecordOpenError& error) {
      log_beside("control", fmt::format("dir={} {}", is_host ? "viewer->host" : "host->viewer", error.what()));
      throw error.summary();
    }
    if (!comes_without_person(record)) activity->note();
    connection.records->hand_over(record);
  }
}

}  // namespace zelto::peer
