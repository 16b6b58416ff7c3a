#pragma once

#include <optional>
#include <string>
#include <tl/expected.hpp>
#include <vector>

#include "rtc/sdp/negotiation.hpp"

namespace zelto::rtc {

/// The one offer and the one answer of a connection, from this side's wishes to what both sides agree on.
class Negotiator {
public:
  template <class T = void>
  using Result = tl::expected<T, std::string>;

  Negotiator(MediaEngine engine, LocalParameters local) : engine_(std::move(engine)), local_(std::move(local)) {}

  void add(Transceiver transceiver) { transceivers_.push_back(std::move(transceiver)); }
  void add_data_channels() { local_.has_data_channels = true; }

  Result<SessionDescription> create_offer();
  Result<SessionDescription> create_answer();
  Result<> set_local(const SessionDescription& description);
  Result<> set_remote(const SessionDescription& description);

  /// The local description as it stands: candidates are added to it as they are found.
  std::optional<SessionDescription>& local() { return own_; }

  /// Only once an offer is set.
  LocalRole role() const { return role_.value(); }
  /// Present once both descriptions are set.
  const std::optional<Agreement>& agreement() const { return agreement_; }

private:
  Result<> agree_with(const SessionDescription& own, const SessionDescription& peers);

  const MediaEngine engine_;
  LocalParameters local_;
  std::vector<Transceiver> transceivers_;

  std::optional<SessionDescription> created_;
  std::optional<SessionDescription> own_;
  std::optional<SessionDescription> peers_;
  std::optional<LocalRole> role_;
  std::optional<Agreement> agreement_;
};

}  // namespace zelto::rtc
