#include "upkeep/self_removal_reply.hpp"

#include "base/error.hpp"

namespace zelto::upkeep {
namespace {

/// Unreachable, timed out, too early, too many requests, or a fault on the service's side.
bool may_pass(std::uint16_t status) {
  return status == 0 || status == 408 || status == 425 || status == 429 || status >= 500;
}

}  // namespace

RemovalQueueState classify_self_removal_reply(const tl::expected<bool, backend::SaasError>& answer) {
  if (answer) return *answer ? RemovalQueueState::removed : RemovalQueueState::stale;
  require(may_pass(answer.error().status), answer.error().what());
  return RemovalQueueState::queued;
}

}  // namespace zelto::upkeep
