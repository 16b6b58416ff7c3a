#pragma once

#include <tl/expected.hpp>

#include "backend/service_error.hpp"

namespace zelto::upkeep {

/// What became of the request by which this computer leaves its company.
enum class SelfRemovalReply {
  removed,
  stale,        // there was nothing left to remove
  retry_later,  // the request stays queued
};

/// From the service's answer: whether it removed something, or why it didn't. A refusal for good is thrown as an
/// `EngineError` with the service's message.
SelfRemovalReply classify_self_removal_reply(const tl::expected<bool, backend::SaasError>& answer);

}  // namespace zelto::upkeep
