#include "registration/sessions/renewal_policy.hpp"

#include <algorithm>
#include <chrono>

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;

constexpr int most_attempts = 3;

std::uint64_t seconds_left(std::uint64_t expiry, std::uint64_t now) {
  return expiry > now ? expiry - now : 0;
}

}  // namespace

std::string_view name_of(RenewalDecision decision) {
  constexpr std::string_view names[] = {"Wait", "Send", "Retry", "GiveUp", "Expired"};
  return names[static_cast<std::size_t>(decision)];
}

RenewalDecision renewal_decision(const PeerSessionRecord& record, const session::Moment& now, bool active,
                                 bool direct) {
  const std::uint64_t expiry = record.link.lease_expires_at;
  const Duration age = now.instant - record.linked_at;
  if (!active || record.is_stopped()) return RenewalDecision::Wait;
  if (!record.renewal_attempted_at) {
    // Without a relay only the consent of both sides runs out, which lasts longest.
    const bool is_due =
        now.instant - record.link.since >= 720s || (!direct && seconds_left(expiry, now.unix_time) <= 90);
    return age >= between_renewals && is_due ? RenewalDecision::Send : RenewalDecision::Wait;
  }
  if (now.instant - *record.renewal_attempted_at < 6s) return RenewalDecision::Wait;
  if (record.renewal_attempts < most_attempts) return RenewalDecision::Retry;
  const bool ends_now = expiry != 0 && seconds_left(expiry, now.unix_time) < 6;
  return ends_now ? RenewalDecision::Expired : RenewalDecision::GiveUp;
}

bool record_renewal_step(PeerSessionRecord& record, RenewalDecision decision, BootInstant now) {
  switch (decision) {
    case RenewalDecision::Send:
    case RenewalDecision::Retry:
      record.renewal_attempted_at = now;
      record.renewal_attempts = static_cast<std::uint8_t>(std::min(record.renewal_attempts + 1, 255));
      return true;
    case RenewalDecision::GiveUp:
      record.forget_renewal_attempt();
      record.linked_at = now;
      return false;
    case RenewalDecision::Wait:
    case RenewalDecision::Expired:
      return false;
  }
  return false;
}

bool is_renewable(const PeerSessionRecord& record, BootInstant now) {
  return record.is_launched() && !record.is_stopped() && !record.renewal_attempted_at &&
         now - record.linked_at >= between_renewals;
}

}  // namespace zelto::registration
