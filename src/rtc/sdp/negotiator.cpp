/*
 * Leads a connection through one offer and one answer, and refuses calls that come out of turn.
 * role_ is empty until an offer is set, by set_local on the offering side or by set_remote on the
 * answering side, and then decides which calls are still open. Whichever side sets its second
 * description computes the agreement.
 */
#include "rtc/sdp/negotiator.hpp"

namespace zelto::rtc {
namespace {

using Refusal = tl::unexpected<std::string>;

}  // namespace

Negotiator::Result<SessionDescription> Negotiator::create_offer() {
  if (role_) return Refusal("the connection has an offer already");
  created_ = make_offer(engine_, transceivers_, local_);
  if (created_->sections.empty()) return Refusal("there is nothing to offer: no track, no receiver and no channel");
  return *created_;
}

Negotiator::Result<SessionDescription> Negotiator::create_answer() {
  if (role_ != LocalRole::answerer || own_) return Refusal("there is no offer to answer");
  created_ = make_answer(engine_, *peers_, transceivers_, local_);
  return *created_;
}

Negotiator::Result<> Negotiator::set_local(const SessionDescription& description) {
  // Compares the whole description, so one changed field is enough for a refusal, as is having
  // created none.
  if (own_ || description != created_) return Refusal("this is not the description that was created last");
  if (role_ == LocalRole::answerer) {
    if (auto agreed = agree_with(description, *peers_); !agreed) return agreed;
  }
  role_ = role_.value_or(LocalRole::offerer);
  own_ = description;
  return {};
}

Negotiator::Result<> Negotiator::set_remote(const SessionDescription& description) {
  if (peers_) return Refusal("the connection has the peer's description already");
  if (role_ == LocalRole::offerer) {
    // Checked before peers_ is stored, so after an answer that does not fit another one can still
    // be set.
    if (auto agreed = agree_with(*own_, description); !agreed) return agreed;
  } else {
    if (auto accepted = accept_offer(engine_, description, transceivers_); !accepted) return accepted;
    role_ = LocalRole::answerer;
  }
  peers_ = description;
  return {};
}

Negotiator::Result<> Negotiator::agree_with(const SessionDescription& own, const SessionDescription& peers) {
  // role() throws while role_ is empty; both callers get here only once it is known.
  auto agreed = agree(engine_, role(), own, peers);
  if (!agreed) return Refusal(std::move(agreed.error()));
  agreement_ = std::move(*agreed);
  return {};
}

}  // namespace zelto::rtc
