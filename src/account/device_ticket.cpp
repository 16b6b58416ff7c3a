/*
 * Gets a signed ticket for this computer from the identity authority and accepts it only if
 * signature, lifetime and content fit the question. One try makes a challenge with a fresh nonce,
 * signs a proof for a given time, sends it and checks the answer. The outer loop allows a second
 * try with another time when the first failed and its time turns out to be off. Passing network
 * trouble leaves at once as a `SessionError`; other failures end as final ones.
 */
#include "account/device_ticket.hpp"

#include "backend/service_config.hpp"
#include "base/session_error.hpp"
#include "net/http_status.hpp"
#include "wire/device_proof.hpp"

namespace zelto::account {
namespace {

using wire::DeviceTicket;

/// One question to the authority, and with what its answer has to agree.
struct TicketRequest {
  wire::DeviceLoginChallenge challenge;
  PublicKey public_key;
  bool staff;
  std::optional<std::uint64_t> latest_expiry;  // none for always-on hosting

  // The challenge holds the random nonce, so a ticket for an earlier question doesn't fit. For a
  // signed-in person the ticket must not be of the startup kind and must end no later than the
  // sign-in: if that has 300 seconds left, a ticket for 600 is refused.
  bool is_answered_by(const DeviceTicket& ticket) const {
    const bool is_startup_ticket = ticket.version == wire::startup_host_ticket;
    return ticket.public_key == public_key && ticket.identity == challenge && ticket.staff == staff &&
           is_startup_ticket == !latest_expiry && (!latest_expiry || ticket.expires_at <= *latest_expiry);
  }
};

net::HttpRequest startup_request(const net::Url& authority, const wire::TicketProof& proof, const PublicKey& key) {
  return {.url = require(authority.resolve("/v1/startup-host-ticket"), "Invalid device authorization endpoint"),
          .json = json::write(json::object({{"proof", json::to_value(proof)}, {"public_key", json::to_value(key)}}))};
}

// The account's token goes into the header and the body is the proof alone, whereas a startup
// request has no token and sends the public key along.
net::HttpRequest delegated_request(const net::Url& authority, const wire::TicketProof& proof, std::string_view token) {
  SecretText bearer("Bearer ");
  bearer += token;
  net::HttpRequest request{
      .url = require(authority.resolve("/v1/device-ticket"), "Invalid device authorization endpoint"),
      .json = json::write(proof)};
  request.headers.emplace_back("Authorization", std::move(bearer));
  return request;
}

/// Also leaves the time that came with the answer, even if that is a refusal.
async::Awaitable<SecretText> ask_authority(net::HttpRequest request, std::optional<std::uint64_t>& date) {
  const net::HttpClient client({.time_limit = std::chrono::seconds(20)});
  request.largest_answer = 8192;
  constexpr const char* busy = "The device identity authority is temporarily unavailable";
  auto answer = co_await client.send(std::move(request));
  if (!answer) {
    if (net::is_transient_network_error(answer.error())) throw session_error_from_message(busy);
    throw final_session_error("The device identity authority is unavailable");
  }
  if (net::is_passing(answer->status())) throw session_error_from_message(busy);
  // Stored before the status is judged, so that a refusal, which throws on the next line, still
  // gives the caller a time for its second try.
  date = answer->date();
  require(answer->is_success(), "The identity authority did not authorize this account and device");
  auto body = co_await answer->body();
  // An answer over the limit would be too large the next time as well, so only a broken transfer
  // counts as passing.
  require(body || body.error() != net::HttpFailure::too_large, "Device authorization response exceeds its limit");
  if (!body) throw session_error_from_message("Device authorization response interrupted");
  co_return *std::move(body);
}

// `date` is a reference into the caller's frame, so the caller has to keep it alive until this
// coroutine ends. The cell is shared by value and lives on by itself.
async::Awaitable<DeviceTicket> obtain_ticket(std::shared_ptr<IdentityCell> identity, DeviceBinding binding,
                                             std::optional<AccountAuthorization> authorization, std::uint64_t now,
                                             std::optional<std::uint64_t>& date) {
  require(now != 0, "System clock is unavailable");
  const backend::ServiceConfig config = backend::built_in_service_config();
  const auto authority = require(net::Url::parse(config.authority_url), "Invalid identity authority configuration");
  const TicketRequest request{
      .challenge = {random_array<32>(), binding.device, binding.profile, binding.tenant, binding.connection_id,
                    binding.generation},
      .public_key = current_device_identity(*identity).public_key(),
      .staff = binding.staff,
      .latest_expiry = authorization ? std::optional(authorization->identity.expires_at) : std::nullopt};
  const SecretText body = co_await ask_authority(
      authorization ? delegated_request(authority, sign_device_delegation_request(*identity, request.challenge, now),
                                        authorization->access_token)
                    : startup_request(authority, sign_unattended_startup_proof(*identity, request.challenge, now),
                                      request.public_key),
      date);

  auto ticket =
      require(backend::try_decode(backend::decode_device_ticket, body.bytes()), "Invalid signed device authorization");
  // One that has just come tells by its signature what time it is.
  const std::uint64_t issued_at = date ? ticket.issued_at : unix_time_now();
  require(wire::verify_device_ticket(ticket, backend::authority_public_keys(config), issued_at),
          "The device authority signature or lifetime is invalid");
  require(request.is_answered_by(ticket), "The signed device identity does not match this account and enrollment");
  // Comes last, since only the verified signature and the matching nonce show that this time is
  // the authority's and of now.
  if (date) note_service_time(issued_at);
  co_return ticket;
}

}  // namespace

async::Awaitable<DeviceTicket> request_device_ticket(std::shared_ptr<IdentityCell> identity, DeviceBinding binding,
                                                     std::optional<AccountAuthorization> authorization) {
  std::uint64_t now = service_seconds();
  for (bool is_first = true;; is_first = false) {
    std::optional<std::uint64_t> date;
    try {
      co_return co_await obtain_ticket(identity, binding, authorization, now, date);
    } catch (const SessionError&) {
      // Already has its sentence and its cause, and the caller needs the cause to tell whether to
      // ask again.
      throw;
    } catch (const EngineError& failure) {
      // The clock may be wrong, or the computer has slept: the proof was of another time. What came with a refusal
      // counts for this one question only, since whatever stands between may tell a time of its own.
      const std::uint64_t then = std::exchange(now, date.value_or(service_seconds()));
      // Suppose the clock is a year slow: the proof is refused, the refusal's date lies a year
      // after `then`, and the loop runs once more with that date. Without a date the service time
      // is read anew, which helps after a sleep. If both times are about equal, the time was not
      // the cause and the failure is final.
      if (!is_first || is_about_same_time(then, now)) throw final_session_error(failure.what());
    }
  }
}

}  // namespace zelto::account
