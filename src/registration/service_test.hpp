#pragma once

#include <gtest/gtest.h>

#include "base/deployment.hpp"
#include "registration/computer/device_login.hpp"
#include "support/local_services.hpp"
#include "support/own_home.hpp"
#include "wire/device_proof.hpp"

namespace zelto::registration {

// Computers that tests/services/seed.json knows.
constexpr std::uint32_t front_desk = 200'000'001;
constexpr std::uint32_t back_office = 200'000'002;
constexpr std::uint32_t laptop = 300'000'001;

/// The sentence, and whether the engine may connect again.
inline std::string tell(const SessionError& failure) {
  EXPECT_EQ(failure.connected_for, Duration::zero());
  return failure.what() + std::string(failure.cause == Cause::passing ? ", again" : "");
}

template <class Work>
std::string failure_of(const Work& work) {
  try {
    work();
    return "fine";
  } catch (const SessionError& failure) {
    return tell(failure);
  }
}

/// Runs the local services, and gives the engine's side of what is said to the connection service.
class ServiceTest : public testing::Test {
protected:
  /// One of the services' commands for tests, with its arguments as JSON.
  json::Value control(std::string_view name, std::string_view arguments = "{}") {
    return services_.control(name, json::read<json::Value>(arguments));
  }

  template <class T>
  T run(async::Awaitable<T> work) {
    return runtime_.spawn(std::move(work)).wait().value();
  }

  ServiceConnection connect(std::string_view address = "wss://localhost:9444/v1/ws",
                            Duration limit = std::chrono::seconds(12)) {
    return run(connect_service_with_timeout(*net::Url::parse(address), limit));
  }

  /// A ticket of a device that tests/services/seed.json knows, for the person with that address.
  wire::DeviceTicket ticket_of(std::string_view device, std::optional<std::string> email = {}) {
    const auto arguments = json::object({{"device", device}, {"email", email}});
    return json::from_value<wire::DeviceTicket>(services_.control("ticket", arguments));
  }

  static SigningKey key_of(std::string_view device) {
    return SigningKey(Seed(sha256(as_bytes("Zelto Remote local device " + std::string(device)))));
  }

  static DeviceLoginSigner signer_of(std::string_view device) {
    return [key = key_of(device)](const wire::DeviceLoginChallenge& challenge) {
      return sign_enrolled_device_login_preimage(challenge, key);
    };
  }

  const test::OwnHome home_;
  test::LocalServices services_;
  async::Runtime runtime_{{"test", 2}};
};

}  // namespace zelto::registration
