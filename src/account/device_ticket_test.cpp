/*
 * Tests requests for device tickets against test services that can be told to misbehave. The
 * program's own `clock_gettime` shifts the wall clock by `seconds_fast`, which outlasts a case, so
 * a case that moves it sets it back. The fixture derives the keys of known computers and signs
 * people in, and `ask` turns a result into a short text: the ticket's version, or the error's
 * sentence with ", again" after it when the fault is passing. Cases then alter the clock, the time
 * that answers tell, the ticket or the transport.
 */
#include "account/device_ticket.hpp"

#include <fmt/format.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <ctime>

#include "account/sign_in_test.hpp"
#include "backend/service_config.hpp"
#include "base/session_error.hpp"

namespace {

// Atomic because other threads may read the clock while a test moves it.
std::atomic<int> seconds_fast = 0;

}  // namespace

/// The clock of a computer that somebody set wrong. A program's own function takes the place of the C library's.
extern "C" [[gnu::visibility("default")]] int clock_gettime(clockid_t clock, timespec* time) noexcept {
  // Asks the kernel directly, since a call by name would end in this function again. Only the wall
  // clock shifts; time limits on a monotonic clock run on undisturbed.
  const long result = ::syscall(SYS_clock_gettime, clock, time);
  if (clock == CLOCK_REALTIME) time->tv_sec += seconds_fast;
  return static_cast<int>(result);
}

namespace zelto::account {
namespace {

/// Computers and people of tests/services/seed.json.
class Tickets : public SignInTest {
protected:
  // `id('d', 1)` gives d0000000-0000-4000-8000-000000000001, so `kind` has to be a hex digit.
  static Uuid id(char kind, int number) {
    return *Uuid::parse(fmt::format("{}0000000-0000-4000-8000-{:012}", kind, number));
  }

  // The seed is a hash of the name, so a name has the same key in each run.
  static std::shared_ptr<IdentityCell> key_of(std::string_view device) {
    const Seed seed(sha256(as_bytes("Zelto Remote local device " + std::string(device))));
    return std::make_shared<IdentityCell>(SigningKey(seed));
  }

  AccountAuthorization authorize(std::string_view email) {
    const auto client = identity_service_settings()->data;
    SecretText token = services_.token_of(email);
    const auto identity = run(backend::resolve_staff_identity(client, token, true)).value();
    return {std::move(token), client, identity};
  }

  /// The version of the ticket, or the failure.
  std::string ask(std::shared_ptr<IdentityCell> identity, const DeviceBinding& binding,
                  const std::optional<AccountAuthorization>& authorization) {
    // Only a `SessionError` is caught, so another kind of exception fails the test and the
    // function is held to its promise.
    try {
      const auto ticket = run(request_device_ticket(std::move(identity), binding, authorization));
      EXPECT_EQ(ticket.identity.device, binding.device);
      return fmt::format("version {}", ticket.version);
    } catch (const SessionError& failure) {
      return failure.what() + std::string(failure.cause == Cause::passing ? ", again" : "");
    }
  }

  std::string ask(const std::optional<AccountAuthorization>& authorization) {
    return ask(front_desk_, binding_, authorization);
  }

  const std::shared_ptr<IdentityCell> front_desk_ = key_of("Front desk");
  const DeviceBinding binding_{
      .device = id('d', 1), .profile = id('b', 2), .tenant = id('c', 1), .connection_id = 200'000'001, .generation = 1};
  // Declared last: the members above don't need the services, but this one asks `services_` of the
  // base class for a token, and that is set up by then.
  const AccountAuthorization max_ = authorize("max@example.com");
};

constexpr const char* denied = "The identity authority did not authorize this account and device";
constexpr const char* other = "The signed device identity does not match this account and enrollment";
constexpr const char* untrusted = "The device authority signature or lifetime is invalid";

TEST_F(Tickets, are_for_this_computer_and_this_person) {
  EXPECT_EQ(ask(max_), "version 1");
  EXPECT_EQ(ask(std::nullopt), "version 2");
  const DeviceBinding laptop{
      .device = id('d', 3), .profile = id('b', 3), .tenant = id('b', 3), .connection_id = 300'000'001, .generation = 1};
  EXPECT_EQ(ask(key_of("Pia's laptop"), laptop, authorize("pia@example.com")), "version 1");
  const DeviceBinding staffed{
      .device = id('d', 2), .profile = id('b', 1), .connection_id = 200'000'002, .generation = 3, .staff = true};
  EXPECT_EQ(ask(key_of("Back office"), staffed, authorize("ada@example.com")), "version 1");

  // Each part has to fit the others: here the key is of another computer, and in the next line the
  // person is not the one of the binding.
  EXPECT_EQ(ask(key_of("Back office"), binding_, max_), denied);
  EXPECT_EQ(ask(front_desk_, binding_, authorize("pia@example.com")), denied);
  DeviceBinding nobody = binding_;
  nobody.generation = 0;
  EXPECT_EQ(ask(front_desk_, nobody, max_), "peer authentication failed");
  EXPECT_EQ(ask(std::make_shared<IdentityCell>(), binding_, max_), "Load the saved device identity first");
}

TEST_F(Tickets, are_refused_with_any_number_altered) {
  // Counts runs of digits: in "12,3" the 1 and the 3 each begin one, so the result is 2.
  const auto count_numbers = [](std::string_view text) {
    int count = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
      count += std::isdigit(text[i]) && (i == 0 || !std::isdigit(text[i - 1]));
    }
    return count;
  };
  const int count = count_numbers(json::write(run(request_device_ticket(front_desk_, binding_, max_))));
  // Five single numbers, a nonce of 32 bytes, three ids of 16, a key of 32 and a signature of 64
  // make 181. The sum shows that the loop below reaches every number of the ticket, and it has to
  // change when the ticket gets another field with numbers.
  EXPECT_EQ(count, 5 + 32 + 3 * 16 + 32 + 64);
  for (int number = 0; number < count; ++number) {
    services_.spoil("/v1/device-ticket", fmt::format(R"({{"alter":{}}})", number));
    EXPECT_EQ(ask(max_), untrusted) << number;
  }
}

TEST_F(Tickets, are_got_by_a_computer_whose_clock_is_wrong) {
  constexpr int year = 365 * 24 * 60 * 60;
  for (const int difference : {-year, -3600, -60, 60, 3600, year}) {
    seconds_fast = difference;
    sign_in("max@example.com");
    EXPECT_EQ(told(), "authenticated: Zelto account verified") << difference;
    run(sign_out(account_));
    EXPECT_EQ(ask(std::nullopt), "version 2") << difference << ", where nobody signs in who would try again";
    EXPECT_EQ(ask(max_), "version 1") << difference;
  }
  services_.control("fault", json::object({{"fast", 60}, {"times", 1000}}));
  // Now the clock is two years off and the time in the answers 60 seconds, so neither serves for a
  // proof, and the person is told about the clocks.
  seconds_fast = 2 * year;
  sign_in("max@example.com");
  EXPECT_EQ(told(), "error: The clocks of this computer and of the Zelto identity service differ");
  services_.control("mend");

  seconds_fast = 1800;
  // With T as the true time, `now` is T + 1800. The clock then falls to T - 1800, yet
  // `service_seconds` has to give at least T - 10, where the 10 seconds are leeway.
  const std::uint64_t now = unix_seconds();
  EXPECT_GE(service_seconds(), now) << "a clock that somebody has just set counts";
  seconds_fast = -1800;
  EXPECT_GE(service_seconds() + 10, now - 1800) << "but time does not go back";
  seconds_fast = 0;
}

TEST_F(Tickets, are_got_also_where_a_proxy_tells_a_wrong_time) {
  constexpr int year = 365 * 24 * 60 * 60;
  for (const int difference : {-year, -3600, -60, 60, 3600, year}) {
    services_.control("fault", json::object({{"fast", difference}, {"times", 1000}}));
    sign_in("max@example.com");
    EXPECT_EQ(told(), "authenticated: Zelto account verified") << difference;
    // The key is the wrong one, so this is refused whatever the time. The refusal carries the
    // wrong date, and if that were kept, the requests below would be signed for a wrong time.
    EXPECT_EQ(ask(key_of("Back office"), binding_, max_), denied) << "which proves no other time";
    for (const auto& authorization : {std::optional(max_), std::optional<AccountAuthorization>()}) {
      EXPECT_EQ(ask(authorization), authorization ? "version 1" : "version 2") << difference;
    }
    run(sign_out(account_));
    services_.control("mend");
  }
}

TEST_F(Tickets, tell_the_time_only_as_they_come) {
  const net::HttpClient client({.time_limit = std::chrono::seconds(10)});
  const auto answer = run(client.send({.url = *net::Url::parse(backend::built_in_service_config().authority_url)}));
  EXPECT_TRUE(answer->date());
  // The date was there a moment ago; once the clock has leapt by an hour it is withheld, since it
  // no longer tells the present.
  seconds_fast = 3600;  // a virtual machine stood still in between
  EXPECT_FALSE(answer->date());
  seconds_fast = 0;
}

TEST_F(Tickets, say_what_was_asked) {
  const std::string nonce = fmt::format("[{}]", fmt::join(std::vector(32, 1), ","));
  // A wrong nonce or version comes with a good signature and fails only in the comparison with the
  // question. Version 2 therefore gets 120 seconds, a lifetime that passes the check before it.
  // The last three already fail in that earlier check.
  const std::pair<std::string, const char*> mistakes[] = {
      {R"({"nonce":)" + nonce + "}", other}, {R"({"version":2,"seconds":120})", other},
      {R"({"staff":true})", untrusted},      {R"({"seconds":901})", untrusted},
      {R"({"seconds":0})", untrusted},
  };
  for (const auto& [mistake, expected] : mistakes) {
    services_.control("ticket_mistake", json::read<json::Value>(mistake));
    EXPECT_EQ(ask(max_), expected) << mistake;
  }
  services_.control("ticket_mistake", json::object({{"version", 1}}));
  EXPECT_EQ(ask(std::nullopt), other);

  auto short_lived = max_;
  // The sign-in now ends in 300 seconds, sooner than the ticket that the authority gives.
  short_lived.identity.expires_at = unix_seconds() + 300;
  EXPECT_EQ(ask(short_lived), other) << "the ticket outlives the sign-in";
}

TEST_F(Tickets, have_a_sentence_for_each_fault) {
  constexpr const char* busy = "The device identity authority is temporarily unavailable, again";
  // Only faults that may pass end in ", again"; a refusal, a redirect or a useless body doesn't.
  // The two sizes lie on either side of the limit: 8192 bytes are still read, 8193 are not.
  const std::pair<const char*, const char*> faults[] = {
      {R"({"status":503})", busy},
      {R"({"status":429})", busy},
      {R"({"silent":true,"cut":true})", busy},
      {R"({"status":500})", busy},
      {R"({"status":403})", denied},
      {R"({"status":302})", denied},
      {R"({"size":8192})", "version 1"},
      {R"({"size":8193})", "Device authorization response exceeds its limit"},
      {R"({"deliver":9,"cut":true})", "Device authorization response interrupted, again"},
      {R"({"body":"{}"})", "Invalid signed device authorization"},
  };
  for (const auto& [fault, expected] : faults) {
    services_.spoil("/v1/device-ticket", fault);
    EXPECT_EQ(ask(max_), expected) << fault;
  }
}

}  // namespace
}  // namespace zelto::account
