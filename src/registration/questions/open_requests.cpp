#include "registration/questions/open_requests.hpp"

#include <algorithm>
#include <chrono>

namespace zelto::registration {

using namespace std::chrono_literals;

void PendingRequests::mark_sent(const Uuid& entry, const PublicKey& device_key, BootInstant now) {
  const auto found = std::ranges::find(requests_, entry, &PendingRequest::entry);
  found->device_key = device_key;
  found->sent_at = now;
  std::rotate(found, found + 1, requests_.end());
}

void PendingRequests::drop(const Uuid& entry) {
  std::erase_if(requests_, [&](const PendingRequest& request) { return request.entry == entry; });
}

std::optional<PendingRequest> PendingRequests::take_oldest_sent() {
  const auto found =
      std::ranges::find_if(requests_, [](const PendingRequest& request) { return request.device_key.has_value(); });
  if (found == requests_.end()) return std::nullopt;
  std::optional<PendingRequest> taken(std::move(*found));
  requests_.erase(found);
  return taken;
}

void PendingRequests::cancel(const Uuid& entry) {
  for (PendingRequest& request : requests_) request.cancelled |= request.entry == entry;
}

bool PendingRequests::has_target(std::uint32_t connection) const {
  return std::ranges::find(requests_, connection, &PendingRequest::target) != requests_.end();
}

bool PendingRequests::waits_in_vain(BootInstant now) const {
  return std::ranges::any_of(
      requests_, [&](const PendingRequest& request) { return request.device_key && now - request.sent_at >= 20s; });
}

std::optional<PublicKey> KnownDevices::find(std::uint32_t connection, BootInstant now) const {
  const auto found = devices_.find(connection);
  if (found == devices_.end() || now - found->second.second >= 300s) return std::nullopt;
  return found->second.first;
}

RepeatStep ask_again_step(bool is_connected, bool is_pending, Duration age, std::optional<Duration> repeated) {
  if (is_connected) return RepeatStep::finish;
  if (age >= 60s) return RepeatStep::give_up;
  return is_pending || (repeated && *repeated < 1s) ? RepeatStep::wait : RepeatStep::repeat;
}

}  // namespace zelto::registration
