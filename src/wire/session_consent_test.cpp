/*
 * Drives the consent gate with made-up instants instead of a real clock, so each deadline can be
 * hit to the second or nanosecond. The fixture supplies a matching context and peer record, and
 * its helpers build a gate that is either fresh or already authenticated. The tests cover the
 * normal path, refusals that close the gate for good, the conditions for input, and peer
 * comparison.
 */
#include "wire/session_consent.hpp"

#include <gtest/gtest.h>

namespace zelto::wire {
namespace {

using namespace std::chrono_literals;

class Consent : public testing::Test {
protected:
  const BootInstant start{};
  const HelloContext context{.controller_key = {1}, .host_key = {2}, .session_binding = {3}};
  const AuthenticatedPeer peer{.context = context,
                               .own_fingerprint = {4},
                               .peer_fingerprint = {5},
                               .transcript_hash = {6},
                               .own_role = Role::host};

  SessionConsent proposed(Role role = Role::host, bool input = true) const { return {start, context, role, input}; }
  // The peer record takes on the requested role, because authenticate() closes the gate when the
  // two roles differ.
  SessionConsent authenticated(Role role = Role::host, bool input = true) const {
    SessionConsent consent = proposed(role, input);
    AuthenticatedPeer own = peer;
    own.own_role = role;
    EXPECT_TRUE(consent.decide(true, start));
    EXPECT_TRUE(consent.authenticate(own, start));
    return consent;
  }
};

TEST_F(Consent, opens_after_acceptance_and_proof) {
  SessionConsent consent = proposed();
  EXPECT_FALSE(consent.is_active(start));
  EXPECT_FALSE(consent.authenticate(peer, start)) << "not accepted yet";
  EXPECT_TRUE(consent.decide(true, start + 89s));
  EXPECT_FALSE(consent.decide(true, start + 89s));
  EXPECT_FALSE(consent.is_active(start + 89s));
  // Acceptance at 89 s moved the deadline to 119 s, so a proof at 118 s is still in time.
  EXPECT_TRUE(consent.authenticate(peer, start + 118s));
  EXPECT_FALSE(consent.authenticate(peer, start + 118s));
  EXPECT_TRUE(consent.is_active(start + 118s));
  EXPECT_EQ(consent.peer_fingerprints(start + 118s)->peer, peer.peer_fingerprint);

  // The lifetime counts from the proof, not from the start: it ends at 1018 s, and that instant is
  // already outside.
  const BootInstant end = start + 118s + 900s;
  EXPECT_TRUE(consent.input_allowed(end - 1ns));
  EXPECT_FALSE(consent.is_active(end));
  EXPECT_FALSE(consent.host_active(end));
  EXPECT_FALSE(consent.input_allowed(end));
  EXPECT_FALSE(consent.peer_fingerprints(end));
  EXPECT_FALSE(consent.matches_peer(peer, end));
}

TEST_F(Consent, closes_for_good_when_late_declined_or_not_the_expected_peer) {
  SessionConsent late = proposed();
  EXPECT_FALSE(late.decide(true, start + 90s));
  // An earlier instant does not help: the late attempt has left the gate closed.
  EXPECT_FALSE(late.decide(true, start));

  SessionConsent declined = proposed();
  EXPECT_TRUE(declined.decide(false, start));
  EXPECT_FALSE(declined.authenticate(peer, start));

  AuthenticatedPeer foreign = peer;
  foreign.context.host_key = {9};
  AuthenticatedPeer mirrored = peer;
  mirrored.own_role = Role::controller;
  // The first record is right but arrives exactly on the 30 s deadline; the other two are punctual
  // but differ in the host key or in the role.
  const std::pair<AuthenticatedPeer, Duration> refused[] = {{peer, 30s}, {foreign, 0s}, {mirrored, 0s}};
  for (const auto& [record, delay] : refused) {
    SessionConsent consent = proposed();
    EXPECT_TRUE(consent.decide(true, start));
    EXPECT_FALSE(consent.authenticate(record, start + delay));
    // Even the right record at a good time now fails, since the first refusal closed the gate.
    EXPECT_FALSE(consent.authenticate(peer, start));
  }
}

TEST_F(Consent, lets_input_through_only_on_a_host_that_permits_it) {
  EXPECT_TRUE(authenticated().input_allowed(start));
  EXPECT_TRUE(authenticated(Role::host, false).host_active(start));
  EXPECT_FALSE(authenticated(Role::host, false).input_allowed(start));
  EXPECT_TRUE(authenticated(Role::controller).is_active(start));
  EXPECT_FALSE(authenticated(Role::controller).host_active(start));
  EXPECT_FALSE(authenticated(Role::controller).input_allowed(start));
}

TEST_F(Consent, knows_its_peer_in_every_field) {
  const SessionConsent consent = authenticated();
  EXPECT_TRUE(consent.matches_peer(peer, start));
  AuthenticatedPeer other = peer;
  // The transcript hash alone differs here, which shows that matches_peer() compares more than
  // keys and fingerprints.
  other.transcript_hash = {7};
  EXPECT_FALSE(consent.matches_peer(other, start));
}

}  // namespace
}  // namespace zelto::wire
