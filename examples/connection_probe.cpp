// Looks at the way from here to the connection service, until Ctrl+C:
//
//     connection_probe                              is the service there, and does it answer?
//     connection_probe 'Front desk'                 registers as this device of the local services, lets everybody in
//     connection_probe 'Back office' 200000001      registers, and goes through a session with that other one

#include <fmt/format.h>

#include <boost/asio/signal_set.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <charconv>
#include <csignal>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "async/runtime.hpp"
#include "backend/service_config.hpp"
#include "base/deployment.hpp"
#include "base/json.hpp"
#include "base/product.hpp"
#include "net/http_client.hpp"
#include "registration/computer/device_login.hpp"
#include "wire/device_proof.hpp"
#include "wire/record_keys.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::registration {
namespace {

namespace client = wire::client;
namespace server = wire::server;

/// What the peers would take from their DTLS certificates.
constexpr wire::Fingerprint controller_certificate = {1};
// Each side makes its hello with its own value and derives the keys with the other's, so both
// probes must agree on the pair.
constexpr wire::Fingerprint host_certificate = {2};

// Flushes line by line, so that a program reading through a pipe sees each step as it happens.
template <class... Arguments>
void tell(fmt::format_string<Arguments...> form, Arguments&&... arguments) {
  fmt::print("{}\n", fmt::format(form, std::forward<Arguments>(arguments)...));
  std::fflush(stdout);
}

/// A device of the local services. Its key can be made again from its name.
struct LocalDevice {
  std::string name;
  // Uses `name`, which must therefore stay declared above it. The same name gives the same key on
  // each start, so nothing has to be stored.
  SigningKey key = SigningKey(Seed(sha256(as_bytes("Zelto Remote local device " + name))));
  wire::DeviceTicket ticket;
};

async::Awaitable<wire::DeviceTicket> fetch_ticket(std::string name) {
  const net::HttpClient client({.time_limit = std::chrono::seconds(10)});
  const auto url = net::Url::parse(backend::built_in_service_config().identity_url)->resolve("/test/ticket");
  auto answer = co_await client.send({.url = *url, .json = json::write(json::object({{"device", name}}))});
  if (!answer || !answer->is_success()) throw EngineError("The local services give no ticket for " + name);
  co_return json::read<wire::DeviceTicket>((co_await answer->body()).value());
}

/// One device in its sessions: what it answers to each message of the service.
class Player {
public:
  // Keeps references to both, so connection and device must outlive the player. `wanted` also
  // decides the role: with a number this is the controller, without one the host.
  Player(ServiceConnection& connection, const LocalDevice& device, std::optional<std::uint32_t> wanted)
      : connection_(connection), device_(device), wanted_(wanted) {}

  async::Awaitable<> begin() {
    co_await say(client::Capabilities{{"join", "switch", "ending", "policy", "resume", "signed", "renewagain"}});
    co_await say(client::AppVersion{std::string(product::version), std::string(product::platform)});
    if (wanted_) co_await say(client::Request{*wanted_});
  }

  /// False when there is nothing more to do.
  async::Awaitable<bool> answer(const wire::ServerMessage& message) {
    // A session runs from `Consent` at the host over `Accepted` and the signals at both sides to
    // `Closed`. Messages of other kinds are passed over.
    if (const auto* consent = std::get_if<server::Consent>(&message)) {
      tell("{} asks for a session: accepted", consent->requester_connection);
      co_await say(client::Decide{consent->session, true});
    } else if (const auto* accepted = std::get_if<server::Accepted>(&message)) {
      co_await introduce(*accepted);
    } else if (const auto* ice = std::get_if<server::Ice>(&message)) {
      tell("relay lease with {} servers", ice->lease.servers.size());
    } else if (const auto* signal = std::get_if<server::Signal>(&message)) {
      co_await negotiate(*signal);
    } else if (const auto* closed = std::get_if<server::Closed>(&message)) {
      tell("session closed: {}", name_of(closed->reason));
      // The controller came for one session and is done; the host stays for the next.
      co_return !wanted_;
    } else if (const auto* error = std::get_if<server::Error>(&message)) {
      throw EngineError("The service refuses: " + name_of(error->code));
    }
    co_return true;
  }

private:
  async::Awaitable<> say(wire::ClientMessage message) { return send_service_message(connection_, std::move(message)); }

  /// Checks whom the service brought together, and tells the other side who is here.
  async::Awaitable<> introduce(const server::Accepted& accepted) {
    const auto authorities = authority_public_keys(backend::built_in_service_config());
    const auto& controller = accepted.controller_identity.value();
    const auto& host = accepted.host_identity.value();
    // Checks its own ticket as well, since both go into the binding.
    for (const auto* ticket : {&controller, &host}) {
      if (!verify_device_ticket(*ticket, authorities, unix_seconds())) throw EngineError("A ticket is not genuine");
    }
    // Computed from the session, its nonce and both tickets, so the two sides only reach the same
    // digest when they were told the same.
    const auto binding = attended_session_binding_digest(accepted.session, accepted.nonce, controller, host);
    tell("session between {} and {}", controller.identity.connection_id, host.identity.connection_id);
    co_await say(client::Ice{accepted.session});
    // Kept, because `negotiate` needs the local half when the other side's hello comes.
    hello_ = create_local_hello({controller.public_key, host.public_key, binding}, role(), device_.key,
                                wanted_ ? controller_certificate : host_certificate);
    co_await say(client::Signal{accepted.session, hello_->hello});
  }

  async::Awaitable<> negotiate(const server::Signal& signal) {
    if (const auto* hello = std::get_if<wire::Hello>(&signal.payload)) {
      // Throws when a hello arrives before `Accepted`, as there is no local one yet. The keys are
      // dropped, since the probe opens no record channel.
      derive_record_channel_keys(std::move(hello_.value()), *hello,
                                 wanted_ ? host_certificate : controller_certificate);
      tell("the other side has proved itself");
      // Only the controller goes on here, or both would send an offer. The host turns "an offer"
      // into "an answer to an offer", and the controller closes the session when it has that.
      if (wanted_) co_await say(client::Signal{signal.session, wire::signal::Offer{"an offer"}});
    } else if (const auto* offer = std::get_if<wire::signal::Offer>(&signal.payload)) {
      co_await say(client::Signal{signal.session, wire::signal::Answer{"an answer to " + offer->description}});
    } else if (const auto* answer = std::get_if<wire::signal::Answer>(&signal.payload)) {
      tell("got {}", answer->description);
      co_await say(client::Close{signal.session});
    }
  }

  wire::Role role() const { return wanted_ ? wire::Role::controller : wire::Role::host; }

  ServiceConnection& connection_;
  const LocalDevice& device_;
  std::optional<std::uint32_t> wanted_;  // whom to ask for a session
  std::optional<wire::LocalHello> hello_;
};

async::Awaitable<> wait_for_signal() {
  boost::asio::signal_set signals(co_await boost::asio::this_coro::executor, SIGINT, SIGTERM);
  co_await signals.async_wait(boost::asio::use_awaitable);
}

/// Stays on the line until the player has enough, or the person.
async::Awaitable<> stay(ServiceConnection& connection, std::optional<Player>& player) {
  // Started once, before the loop, and raced again in each round. A signal that comes while a
  // message is being answered is noticed in the next round.
  auto stop = async::spawn(co_await boost::asio::this_coro::executor, wait_for_signal());
  for (bool goes_on = true; goes_on;) {
    auto event = co_await async::race(stop, connection);
    // The index follows the order of the arguments: 0 is the signal, 1 a message or an error of
    // the connection.
    if (event.index() == 0) co_return;
    auto& message = std::get<1>(event);
    if (!message) throw std::move(message.error());
    // Without a player the messages are dropped, and only a signal or an error ends the loop.
    if (player) goes_on = co_await player->answer(*message);
  }
}

async::Awaitable<> probe(std::vector<std::string> arguments) {
  const auto endpoint = connection_service_endpoints(backend::built_in_service_config()).front();
  const Instant begin = SteadyClock::now();
  auto connection = co_await connect_service_with_timeout(endpoint);
  const std::chrono::duration<double, std::milli> time = SteadyClock::now() - begin;
  tell("connected to {} in {:.0f} ms", endpoint.text(), time.count());

  std::optional<LocalDevice> device;
  std::optional<Player> player;
  if (!arguments.empty()) {
    device = LocalDevice{.name = arguments[0], .ticket = co_await fetch_ticket(arguments[0])};
    // The ticket names the device, and the signature over the challenge shows that the probe holds
    // its key. The player may speak only after this.
    co_await log_in_device(connection, device->ticket, [&](const wire::DeviceLoginChallenge& challenge) {
      return sign_enrolled_device_login_preimage(challenge, device->key);
    });
    tell("registered as {}", device->ticket.identity.connection_id);
    // `stoul` throws on text that doesn't start with a number, which ends the probe through
    // `main`.
    const auto wanted = arguments.size() > 1 ? std::optional<std::uint32_t>(std::stoul(arguments[1])) : std::nullopt;
    player.emplace(connection, *device, wanted);
    co_await player->begin();
  }
  co_await stay(connection, player);
  // Moves from the connection while the player still refers to it, so the player mustn't be used
  // from here on.
  co_await std::move(connection).say_goodbye().join();
  tell("good bye");
}

}  // namespace
}  // namespace zelto::registration

int main(int count, char** arguments) {
  const zelto::async::Runtime runtime({.name = "probe"});
  try {
    // Blocks the main thread until the probe has ended. The first argument is skipped, being the
    // program's own name.
    runtime.spawn(zelto::registration::probe({arguments + 1, arguments + count})).wait().value();
    return 0;
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
  }
}
