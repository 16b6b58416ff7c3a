#pragma once

#include <functional>
#include <future>
#include <memory>
#include <tl/expected.hpp>

#include "base/error.hpp"
#include "platform/protections.hpp"

namespace zelto::host {

/// Holds one kind of protection while it is on. Used by one thread at a time. The desktop may hang at any moment, so
/// nothing here waits for it longer than two seconds.
class ProtectionSlot {
public:
  using Start = std::function<platform::Result<std::unique_ptr<platform::Protection>>()>;

  explicit ProtectionSlot(Start start) : start_(std::move(start)) {}

  bool is_on() const { return protection_ && protection_->is_on(); }

  /// Does nothing when the protection is as wanted. Switching off always succeeds; what hangs then ends by itself
  /// later.
  tl::expected<void, EngineError> set_protection_thread(bool on);

private:
  void end();
  bool has_ended();

  const Start start_;
  std::unique_ptr<platform::Protection> protection_;
  std::future<void> ending_;  // of the one before, or of a start that took too long: they would be in the way
};

}  // namespace zelto::host
