#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>

#include "base/error.hpp"
#include "registration/sessions/link_handover.hpp"
#include "registration/sessions/peer_identity.hpp"
#include "registration/sessions/recent_ids.hpp"
#include "registration/sessions/renewal_policy.hpp"
#include "registration/sessions/session_texts.hpp"
#include "wire/signed_bytes.hpp"

namespace zelto::registration {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t unix_now = 1'800'000'000;

TEST(RenewalPolicy, a_session_gets_new_keys_in_time) {
  struct Case {
    const char* name;
    Duration age;
    std::optional<std::uint64_t> left;  // of the relay lease
    bool direct = false;
    std::optional<Duration> attempted;  // so long ago
    int attempts = 0;
    RenewalDecision expected = RenewalDecision::Wait;
  };
  using enum RenewalDecision;
  const Case cases[] = {
      {"just begun", 30s, 10, false, {}, 0, Wait},
      {"the lease ends", 31s, 10, false, {}, 0, Send},
      {"no lease known", 31s, {}, false, {}, 0, Send},
      {"time and lease left", 719s, 91, false, {}, 0, Wait},
      {"the consent ends soon", 720s, 3000, false, {}, 0, Send},
      {"no relay needed", 719s, {}, true, {}, 0, Wait},
      {"no relay needed, but consent", 720s, {}, true, {}, 0, Send},
      {"asked a moment ago", 40s, 10, false, 5s, 1, Wait},
      {"no answer", 40s, 10, false, 6s, 2, Retry},
      {"no answer at all", 40s, 10, false, 6s, 3, GiveUp},
      {"no answer, and no time left", 40s, 5, false, 6s, 3, Expired},
      {"no answer, no lease", 40s, {}, false, 6s, 3, GiveUp},
  };
  for (const Case& one : cases) {
    const session::Moment now{.unix_time = unix_now};
    PeerSessionRecord record{.linked_at = now.instant - one.age};
    record.link.since = record.linked_at;
    if (one.left) record.link.lease_expires_at = unix_now + *one.left;
    if (one.attempted) record.renewal_attempted_at = now.instant - *one.attempted;
    record.renewal_attempts = static_cast<std::uint8_t>(one.attempts);
    EXPECT_EQ(renewal_decision(record, now, true, one.direct), one.expected) << one.name;
    EXPECT_EQ(renewal_decision(record, now, false, one.direct), Wait) << one.name;
    record.stop.flag().raise();
    EXPECT_EQ(renewal_decision(record, now, true, one.direct), Wait) << one.name;
  }

  PeerSessionRecord record;
  EXPECT_TRUE(record_renewal_step(record, Send, BootClock::now()));
  EXPECT_TRUE(record_renewal_step(record, Retry, BootClock::now()));
  EXPECT_EQ(record.renewal_attempts, 2);
  EXPECT_FALSE(record_renewal_step(record, GiveUp, BootClock::now()));
  EXPECT_EQ(renewal_decision(record, {}, true, false), Wait) << "counts anew";
}

/// A session whose first connection runs.
PeerSessionRecord running_session(const LinkId& id) {
  PeerSessionRecord record{.peer_id = id, .peer_ticket = wire::DeviceTicket()};
  record.link.session_id = id;
  record.link.signals = async::make_queue<wire::Signal>(1).sender;
  return record;
}

TEST(LinkHandover, a_session_goes_back_when_its_new_connection_fails) {
  const LinkId first = LinkId::random(), second = LinkId::random(), third = LinkId::random();
  const BootInstant now = BootClock::now();
  SessionLine line;
  PeerSessionRecord& record = line.further_sessions.emplace_back(running_session(first));
  const session::ConnectionFlags flags = record.link.flags;

  start_peer_link_handover(record, second, now);
  EXPECT_FALSE(record.is_launched());
  EXPECT_TRUE(flags.hold_end.get());
  const session::ConnectionFlags attempt = record.link.flags;
  start_peer_link_handover(record, third, now);
  EXPECT_TRUE(attempt.stop.is_raised()) << "nobody would end it";

  EXPECT_EQ(adopt_renewed_peer_transport(line, second, true, now), std::nullopt);
  EXPECT_EQ(adopt_renewed_peer_transport(line, third, true, now), third);
  EXPECT_EQ(record.session_id(), first);
  EXPECT_TRUE(record.is_launched());
  EXPECT_FALSE(flags.hold_end.get());
  EXPECT_FALSE(flags.stop.is_raised());
  EXPECT_EQ(renewal_decision(record, {now + 6s, unix_now}, true, false), RenewalDecision::Retry);

  start_peer_link_handover(record, second, now);
  adopt_renewed_peer_transport(line, second, false, now);
  EXPECT_EQ(renewal_decision(record, {now + 8h, unix_now}, true, false), RenewalDecision::Wait);

  start_peer_link_handover(record, second, now);
  flags.done.raise();
  EXPECT_EQ(adopt_renewed_peer_transport(line, second, true, now), std::nullopt) << "there is no way back";
  drop_previous_peer_link(record, first);
  EXPECT_FALSE(record.previous_link);
}

TEST(LinkHandover, a_failed_connection_never_takes_its_own_end_for_that_of_the_session) {
  const BootInstant now = BootClock::now();
  SessionLine line;
  PeerSessionRecord& record = line.further_sessions.emplace_back(running_session(LinkId::random()));
  for (int i = 0; i < 300; ++i) {
    start_peer_link_handover(record, LinkId::random(), now);
    std::atomic<bool> waits = false;
    session::OtherConnection other{};
    std::thread connection([&, own = record.link.flags, replaced = record.previous_link->flags] {
      waits = true;
      while (!own.stop.is_raised()) continue;
      other = other_connection(own, replaced);
    });
    while (!waits) std::this_thread::yield();
    adopt_renewed_peer_transport(line, record.session_id(), true, now);
    connection.join();
    ASSERT_FALSE(ends_session(session::Ending::Cause::told, other));
  }
}

TEST(LinkHandover, a_connection_grows_older_while_its_renewal_fails) {
  const BootInstant begin = BootClock::now();
  PeerSessionRecord record = running_session(LinkId::random());
  record.link.since = record.linked_at = begin;
  const auto decision_after = [&](Duration time) {
    return renewal_decision(record, {begin + time, unix_now}, true, true);
  };
  EXPECT_EQ(decision_after(720s), RenewalDecision::Send);
  start_peer_link_handover(record, LinkId::random(), begin + 720s);
  EXPECT_TRUE(keep_peer_session_if_usable(record));
  EXPECT_EQ(decision_after(750s), RenewalDecision::Wait);
  EXPECT_EQ(decision_after(751s), RenewalDecision::Send);
  record_renewal_step(record, RenewalDecision::GiveUp, begin + 770s);
  EXPECT_EQ(decision_after(800s), RenewalDecision::Wait);
  EXPECT_EQ(decision_after(801s), RenewalDecision::Send);
}

TEST(LinkHandover, a_reconnect_keeps_what_runs) {
  const std::pair<const char*, std::function<void(PeerSessionRecord&)>> cases[] = {
      {"+", [](PeerSessionRecord&) {}},
      {"+ asked for new keys", [](PeerSessionRecord& record) { record.renewal_attempted_at = BootClock::now(); }},
      {"+ is getting a new connection",
       [](PeerSessionRecord& record) { start_peer_link_handover(record, LinkId::random(), BootClock::now()); }},
      {"not launched", [](PeerSessionRecord& record) { record.link.signals = {}; }},
      {"stopped", [](PeerSessionRecord& record) { record.request_peer_stop(); }},
      {"ended", [](PeerSessionRecord& record) { record.link.flags.done.raise(); }},
      {"only accepted", [](PeerSessionRecord& record) { record.binding.emplace(); }},
  };
  for (const auto& [name, change] : cases) {
    PeerSessionRecord record = running_session(LinkId::random());
    const async::QueueSender<wire::Signal> signals = record.link.signals;
    change(record);
    EXPECT_EQ(keep_peer_session_if_usable(record), name[0] == '+') << name;
    EXPECT_FALSE(record.renewal_attempted_at) << name;
  }
}

TEST(SessionLine, ends_its_sessions_when_it_goes) {
  auto line = std::make_unique<SessionLine>();
  const session::SessionPermit permit = line->permit;
  line->main_session = running_session(LinkId::random());
  line->further_sessions.push_back(running_session(LinkId::random()));
  const async::StopFlag main = line->main_session->stop.flag(), further = line->further_sessions[0].stop.flag();
  for (int i = 0; i < 9; ++i) line->further_sessions.push_back(running_session(LinkId::random()));
  EXPECT_FALSE(further.is_raised()) << "a record may move";
  line->main_session.reset();
  EXPECT_TRUE(main.is_raised());
  line.reset();
  EXPECT_TRUE(further.is_raised());
  EXPECT_TRUE(permit.stop().is_raised());
}

TEST(RecentIds, are_known_for_a_minute) {
  RecentIds ids;
  const Uuid old = Uuid::random(), young = Uuid::random();
  const BootInstant now = BootClock::now();
  ids.remember(old, now);
  for (int i = 0; i < 100; ++i) ids.remember(Uuid::random(), now + 1s);
  EXPECT_TRUE(ids.contains(old, now + 59s));
  ids.remember(young, now + 60s);
  EXPECT_FALSE(ids.contains(old, now + 60s));
  EXPECT_TRUE(ids.contains(young, now + 60s));
}

TEST(SessionTexts, tell_how_a_session_ends) {
  EXPECT_EQ(session_closed_message(wire::CloseReason::expired), "The support session reached its 2-hour limit.");
  EXPECT_EQ(session_closed_message(wire::CloseReason::requested), "Session closed: Requested");
  for (const auto& [seconds, amount] :
       std::map<std::uint32_t, std::string>{{0, "1 minute"}, {60, "1 minute"}, {61, "2 minutes"}, {121, "3 minutes"}}) {
    EXPECT_EQ(
        support_session_limit_notice(seconds),
        "This support session ends in " + amount + " (support password limit). Ask for a new password to continue.");
  }
}

/// An authority, and the tickets of two devices of one company.
class PeerIdentity : public testing::Test {
protected:
  wire::DeviceTicket sign(wire::DeviceTicket ticket) const {
    const Signature signature = authority_.sign(wire::build_peer_identity_transcript(ticket));
    ticket.signature.assign(signature.begin(), signature.end());
    return ticket;
  }
  wire::DeviceTicket ticket(std::uint32_t connection) const {
    return sign({.version = 1,
                 .identity = {.nonce = random_array<32>(),
                              .device = Uuid::random(),
                              .profile = Uuid::random(),
                              .tenant = company_,
                              .connection_id = connection,
                              .generation = 1},
                 .public_key = SigningKey(Seed(random_array<32>())).public_key(),
                 .issued_at = unix_seconds() - 1,
                 .expires_at = unix_seconds() + 100});
  }
  template <class Change>
  wire::DeviceTicket changed(wire::DeviceTicket ticket, Change change) const {
    change(ticket);
    return sign(std::move(ticket));
  }

  template <class Check>
  static std::string result_of(const Check& check) {
    try {
      check();
      return "fine";
    } catch (const EngineError& failure) {
      return failure.what();
    }
  }

  const SigningKey authority_{Seed(random_array<32>())};
  const std::vector<PublicKey> keys_ = {authority_.public_key()};
  const Uuid company_ = Uuid::random();
  const backend::StaffIdentity account_{.profile = Uuid::random(), .organization = company_};
  const wire::DeviceTicket own_ = ticket(200'000'001);
  const wire::DeviceTicket peer_ = ticket(200'000'002);
};

TEST_F(PeerIdentity, who_may_have_a_session_is_checked) {
  const auto stranger = changed(peer_, [](auto& ticket) { ticket.identity.tenant = Uuid::random(); });
  const auto staff = changed(peer_, [](auto& ticket) {
    ticket.identity.tenant.reset();
    ticket.staff = true;
  });
  const auto startup = changed(peer_, [](auto& ticket) { ticket.version = 2; });
  const auto old = changed(peer_, [](auto& ticket) { ticket.expires_at = unix_seconds(); });
  auto forged = peer_;
  ++forged.identity.generation;
  const backend::StaffIdentity nobody, own_staff{.profile = Uuid::random(), .is_staff = true};

  const std::string unproven = "The remote identity authority proof is invalid or expired";
  const std::string unauthorized = "This peer is not authorized to request this connection";
  struct Case {
    const char* name;
    const wire::DeviceTicket& ticket;
    const backend::StaffIdentity& account;
    std::string as_host;  // when this computer is to be seen
    std::string as_viewer;
  };
  const Case cases[] = {
      {"a colleague", peer_, account_, "fine", "fine"},
      {"another company", stranger, account_, unauthorized, unauthorized},
      {"staff", staff, account_, "fine", unauthorized},
      {"own staff", stranger, own_staff, unauthorized, "fine"},
      {"none has a company", staff, nobody, "fine", unauthorized},
      {"a computer without a person", startup, account_, "An unattended host cannot request a connection", "fine"},
      {"an old ticket", old, account_, unproven, unproven},
      {"a forged ticket", forged, account_, unproven, unproven},
  };
  for (const Case& one : cases) {
    for (const bool is_host : {true, false}) {
      EXPECT_EQ(result_of([&] {
                  const PublicKey key = verify_requester_identity(one.ticket, 200'000'002, one.account, is_host, keys_);
                  EXPECT_EQ(key, one.ticket.public_key);
                }),
                is_host ? one.as_host : one.as_viewer)
          << one.name << is_host;
    }
  }
  EXPECT_EQ(result_of([&] { verify_requester_identity(peer_, 200'000'003, account_, true, keys_); }),
            "The verified remote identity does not match this connection ID");

  const auto renewed = changed(peer_, [](auto& ticket) { ++ticket.issued_at; });
  EXPECT_EQ(result_of([&] { verify_switched_side_identity(renewed, 200'000'002, peer_, keys_); }), "fine");
  EXPECT_EQ(result_of([&] { verify_switched_side_identity(stranger, 200'000'002, peer_, keys_); }),
            "The other side changed while switching sides");
}

TEST_F(PeerIdentity, a_colleague_needs_consent_and_two_sound_tickets) {
  using Change = std::function<void(PeerSessionRecord&, SessionProof&)>;
  const std::string no_consent = "The colleague has no current local consent";
  const std::tuple<const char*, Change, std::string> cases[] = {
      {"sound", [](auto&, auto&) {}, "fine"},
      {"not asked", [](auto& record, auto&) { record.consent = Consent::asking; }, no_consent},
      {"long ago", [](auto& record, auto&) { *record.consent_at -= 30s; }, no_consent},
      {"stopped", [](auto& record, auto&) { record.stop.flag().raise(); }, no_consent},
      {"nothing to see", [](auto& record, auto&) { record.grants.source.clear(); }, no_consent},
      {"twice", [](auto& record, auto&) { record.binding.emplace(); }, no_consent},
      {"no nonce", [](auto&, auto& proof) { proof.nonce = {}; }, no_consent},
      {"another host", [](auto&, auto& proof) { proof.host = proof.controller; },
       "The colleague's session does not belong to this device"},
      {"another colleague", [](auto& record, auto&) { record.verified_peer = {}; }, "The colleague's identity changed"},
      {"moved on", [](auto& record, auto&) { ++record.peer_ticket->identity.generation; },
       "The colleague's identity changed"},
  };
  for (const auto& [name, change, expected] : cases) {
    const BootInstant now = BootClock::now();
    PeerSessionRecord record{.peer_connection_id = 200'000'002,
                             .is_host = true,
                             .consent = Consent::accepted,
                             .consent_at = now,
                             .grants = {.source = "a display"},
                             .verified_peer = peer_.public_key,
                             .peer_ticket = peer_};
    SessionProof proof{Uuid::random(), random_array<32>(), peer_, own_};
    change(record, proof);
    EXPECT_EQ(result_of([&] { verify_colleague_identity(record, proof, now, own_, account_, keys_); }), expected)
        << name;
  }
}

}  // namespace
}  // namespace zelto::registration
