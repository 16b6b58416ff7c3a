#pragma once

#include <thread>

#include "backend/service_config.hpp"
#include "media/display_selection.hpp"
#include "registration/handlers.hpp"
#include "registration/played_peers.hpp"
#include "registration/run_registration.hpp"
#include "registration/service_test.hpp"
#include "session/status_snapshot.hpp"

namespace zelto::registration {

constexpr std::uint32_t front_desk = 200'000'001;
constexpr std::uint32_t back_office = 200'000'002;
constexpr std::uint32_t laptop = 300'000'001;

/// Several computers of this process, each with an engine of its own, registered at the local services.
class RoadTest : public ServiceTest {
protected:
  class Computer {
  public:
    Computer(RoadTest& test, std::string_view name, std::string_view email) : test_(test), name_(name), email_(email) {
      registration.core = session::new_engine_core((test.home_.folder() / name).string());
      registration.core.peers = peers;
      registration.identity = std::make_shared<account::IdentityCell>(key_of(name));
      registration.commands = queue_.sender;
      registration.video = std::make_shared<session::VideoDeliveryState>();
      sign_in();
    }
    ~Computer() {
      go_offline();
      line = std::make_unique<SessionLine>();
      test_.run(registration.core.media_owners->wait_for_all());
    }

    /// Logs in, and gives what the handlers work on. Nothing happens by itself.
    RegistrationState& connect() {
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
      line->permit.set(ticket.expires_at, BootClock::now() + std::chrono::seconds(899));
      return *state_;
    }

    /// Registers, and serves the registration beside the test until something ends it.
    void go_online() {
      connect();
      change([&](session::EngineSharedState& shared) {
        shared.status.phase = session::Phase::ready;
        shared.status.host = state_->device.enrollment.connection_id;
        shared.commands = registration.commands;
        shared.video = registration.video;
      });
      run_ = test_.runtime_.spawn(run_registration(*state_));
    }

    /// As if the program had ended.
    void go_offline() {
      if (!run_) return;
      run_.abort();
      run_.wait();
      run_ = {};
    }

    /// Waits until the registration ends, and tells why.
    std::string failure() {
      auto task = std::exchange(run_, {});
      return failure_of([&] { task.wait().value(); });
    }

    template <class Change>
    void change(Change change) {
      test_.run([](const session::EngineCore& core, Change change) -> async::Awaitable<> {
        change(*co_await core.shared->lock());
      }(registration.core, std::move(change)));
    }

    session::EngineStatus status() { return test_.run(session::build_remote_status(registration.core)); }

    const std::shared_ptr<PlayedPeers> peers = std::make_shared<PlayedPeers>();
    Registration registration;
    std::unique_ptr<SessionLine> line = std::make_unique<SessionLine>();

  private:
    void sign_in() {
      const wire::DeviceTicket ticket = test_.ticket_of(name_, email_);
      test_.run([](std::shared_ptr<account::Account> account, wire::DeviceTicket ticket,
                   SecretText token) -> async::Awaitable<> {
        const auto state = co_await account->state.lock();
        state->phase = account::Phase::authenticated;
        state->service = account::identity_service_settings();
        state->tokens = backend::Tokens{std::move(token), SecretText("x"), 3600};
        state->authorization = backend::StaffIdentity{ticket.identity.profile, 0, ticket.identity.tenant, ticket.staff};
        state->authorization_expiry = unix_seconds() + 3600;
      }(registration.core.account, ticket, test_.services_.token_of(email_)));
    }

    RoadTest& test_;
    const std::string name_, email_;
    async::QueueEnds<session::RegistrationCommand> queue_ =
        async::make_queue<session::RegistrationCommand>(session::registration_queue_capacity);
    std::unique_ptr<RegistrationState> state_;
    async::Task<> run_;
  };

  /// Waits until something is the case.
  template <class Test>
  static bool eventually(const Test& test, Duration patience = std::chrono::seconds(10)) {
    const Instant end = SteadyClock::now() + patience;
    while (!test()) {
      if (SteadyClock::now() >= end) return false;
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
  }
};

}  // namespace zelto::registration
