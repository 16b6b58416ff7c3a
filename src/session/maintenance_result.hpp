#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "wire/service_records.hpp"

namespace zelto::session {

/// Holds what became of the last maintenance command until the service knows it. Usable from every thread.
class MaintenanceResultSlot {
public:
  /// A newer result takes the place of one that still waits.
  void put(wire::AgentResult result) {
    const std::lock_guard lock(mutex_);
    result_ = std::move(result);
  }

  void put_back(wire::AgentResult result) {
    const std::lock_guard lock(mutex_);
    if (!result_) result_ = std::move(result);
  }

  std::optional<wire::AgentResult> take() {
    const std::lock_guard lock(mutex_);
    return std::exchange(result_, std::nullopt);
  }

private:
  std::mutex mutex_;
  std::optional<wire::AgentResult> result_;
};

/// A result on its way to the service, if there is one. Dropped before it has arrived, it waits in its slot again.
class DepartedResult {
public:
  DepartedResult() = default;
  explicit DepartedResult(std::shared_ptr<MaintenanceResultSlot> slot)
      : slot_(std::move(slot)), result_(slot_->take()) {}
  DepartedResult(DepartedResult&& other) noexcept
      : slot_(std::move(other.slot_)), result_(std::exchange(other.result_, std::nullopt)) {}
  DepartedResult& operator=(DepartedResult&& other) noexcept {
    std::swap(slot_, other.slot_);
    std::swap(result_, other.result_);
    return *this;
  }
  ~DepartedResult() {
    if (result_) slot_->put_back(*std::move(result_));
  }

  const std::optional<wire::AgentResult>& get() const { return result_; }
  void mark_arrived() { result_.reset(); }

private:
  std::shared_ptr<MaintenanceResultSlot> slot_;
  std::optional<wire::AgentResult> result_;
};

}  // namespace zelto::session
