#pragma once

#include <tl/expected.hpp>

#include "backend/service_error.hpp"
#include "base/json.hpp"

namespace zelto::upkeep {

/// What became of the request by which this computer leaves its company.
enum class RemovalQueueState {
  removed,
  queued,  // the service can't hear it now
  stale,   // there was nothing left to remove
};
constexpr auto json_words(json::Tag<RemovalQueueState>) {
  return json::words<RemovalQueueState>({{"removed", RemovalQueueState::removed},
                                         {"queued", RemovalQueueState::queued},
                                         {"stale", RemovalQueueState::stale}});
}

/// From the service's answer: whether it removed something, or why it didn't. A refusal for good is thrown as an
/// `EngineError` with the service's message.
RemovalQueueState classify_self_removal_reply(const tl::expected<bool, backend::SaasError>& answer);

}  // namespace zelto::upkeep
