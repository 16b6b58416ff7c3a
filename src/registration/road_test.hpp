#pragma once

#include <thread>

#include "backend/service_config.hpp"
#include "platform/scripted/scripted_seat.hpp"
#include "registration/going_offline.hpp"
#include "registration/going_online.hpp"
#include "registration/handlers.hpp"
#include "registration/played_peers_test.hpp"
#include "registration/run_registration.hpp"
#include "registration/service_test.hpp"
#include "session/requests/invitation_answer.hpp"
#include "session/requests/session_requests.hpp"
#include "session/requests/stop_session.hpp"
#include "session/view/status_snapshot.hpp"
#include "support/eventually.hpp"

namespace zelto::registration {

using test::eventually;

/// Several computers of this process, each with an engine of its own, registered at the local services.
class RoadTest : public ServiceTest {
protected:
  class Computer {
  public:
    Computer(RoadTest& test, std::string_view name, std::string_view email) : test_(test), name_(name), email_(email) {
      const auto seat = std::make_shared<platform::ScriptedSeat>();
      seat->with_script([](auto& script) {
        script.outputs = std::vector{platform::DisplayOutput{.name = "screen", .right = 1280, .bottom = 800}};
      });
      registration.core = session::new_engine_core((test.home_.folder() / name).string(), seat);
      registration.core.peers = peers;
      registration.identity = std::make_shared<account::IdentityCell>(key_of(name));
      registration.commands = queue_.sender;
      sign_in();
    }
    ~Computer() {
      line = std::make_unique<SessionLine>();
      test_.run(disconnect_device(registration.core));
    }

    /// Logs in, and gives what the handlers work on. Nothing happens by itself.
    RegistrationState& log_in() {
      connect();
      test_.run(log_in_device(state_->connection, state_->device.ticket, signer_of(name_)));
      state_->ready_at = state_->now().instant;
      return *state_;
    }

    /// Registers and stays so, beside the test.
    void go_online() { test_.run(connect_device(registration.core, registration.identity)); }

    /// Asks the registration for something, as a command does that passed all checks.
    void post(session::RegistrationCommand command) {
      change([&](session::EngineSharedState& shared) { shared.commands.try_send(std::move(command)); });
    }

    template <class Change>
    void change(Change change) {
      test_.run([](const session::EngineCore& core, Change change) -> async::Awaitable<> {
        change(*co_await core.shared->lock());
      }(registration.core, std::move(change)));
    }

    session::EngineStatus status() { return test_.run(session::build_remote_status(registration.core)); }

    /// The phase of the computer and those of the sessions that it asked for: "ready: active".
    std::string phases() {
      const session::EngineStatus now = status();
      std::string text(json::word_of(now.phase));
      const char* separator = ": ";
      for (const auto& session : now.sessions) {
        text.append(std::exchange(separator, ", ")).append(json::word_of(session.phase));
      }
      return text;
    }

    // What its person does.

    Uuid request(std::uint32_t to, std::optional<SecretText> password = {}, bool unattended = false) {
      return test_.run(session::request_remote_connection(registration.core, to, std::move(password), unattended));
    }
    void decide(bool accept) {
      test_.run(session::decide_invitation(registration.core, {.session = status().session.value(),
                                                               .accept = accept,
                                                               .source = "dxgi:0:0:screen",
                                                               .confirm = true,
                                                               .control = true}));
    }
    void close(const Uuid& session) { test_.run(session::close_remote_session(registration.core, session)); }

    const std::shared_ptr<PlayedPeers> peers = std::make_shared<PlayedPeers>();
    Registration registration;
    std::unique_ptr<SessionLine> line = std::make_unique<SessionLine>();

  private:
    void connect() {
      const wire::DeviceTicket ticket = test_.ticket_of(name_, email_);
      const wire::DeviceLoginChallenge& identity = ticket.identity;
      VerifiedDevice device{.enrollment = {.identity = {identity.profile, 0, identity.tenant, ticket.staff},
                                           .device = identity.device,
                                           .generation = identity.generation,
                                           .connection_id = identity.connection_id,
                                           .key = ticket.public_key},
                            .ticket = ticket,
                            .authority_keys = backend::authority_public_keys(backend::built_in_service_config())};
      state_.reset();
      state_ = std::make_unique<RegistrationState>(RegistrationState{
          .registration = registration,
          .line = *line,
          .connection = test_.ServiceTest::connect(),
          .device = std::move(device),
          .authorization = test_.run(account::current_account_authorization(registration.core.account)),
          .commands = queue_.receiver,
          .errands = Errands(test_.runtime_.executor())});
      state_->authorization_expires_at = ticket.expires_at;
      line->permit.set(ticket.expires_at, BootClock::now() + std::chrono::seconds(899));
      change([&](session::EngineSharedState& shared) {
        shared.status.phase = session::Phase::ready;
        shared.status.host = identity.connection_id;
        shared.commands = registration.commands;
      });
    }

    void sign_in() {
      test_.run([](std::shared_ptr<account::Account> account, SecretText token) -> async::Awaitable<> {
        const auto service = account::identity_service_settings();
        auto identity = (co_await backend::resolve_staff_identity(service->data, token, true)).value();
        const auto state = co_await account->state.lock();
        state->phase = account::Phase::authenticated;
        state->service = service;
        state->tokens = backend::Tokens{std::move(token), SecretText("x"), 3600};
        state->authorization_expiry = identity.expires_at;
        state->authorization = std::move(identity);
      }(registration.core.account, test_.services_.token_of(email_)));
    }

    RoadTest& test_;
    const std::string name_, email_;
    async::QueueEnds<session::RegistrationCommand> queue_ =
        async::make_queue<session::RegistrationCommand>(session::registration_queue_capacity);
    std::unique_ptr<RegistrationState> state_;
  };

  /// What this computer and the others said to the service since the last call.
  std::string said(RegistrationState& state) {
    run(state.send(wire::client::Presence{}));
    std::string text;
    while (!text.ends_with("presence ")) {
      const json::Value messages = control("connection_messages");
      for (const json::Value& message : *messages.array()) text.append(*message["type"].text()).append(" ");
    }
    return text.substr(0, text.size() - std::string_view("presence ").size());
  }

  /// Lets the time run, above all where a computer only waits before it connects again.
  static void hurry(Computer& computer) {
    const bool waits = computer.status().phase == session::Phase::connecting;
    computer.registration.core.account->clock.skip(std::chrono::milliseconds(waits ? 1000 : 100));
  }

  static void expect(Computer& computer, std::string_view phases) {
    EXPECT_TRUE(eventually([&] { return computer.phases() == phases; }))
        << computer.phases() << " instead of " << phases << ": " << computer.status().message;
  }
};

}  // namespace zelto::registration
