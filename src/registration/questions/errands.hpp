#pragma once

#include <functional>
#include <vector>

#include "async/queue.hpp"
#include "async/task.hpp"

namespace zelto::registration {

struct RegistrationState;

/// Waits of the handlers that would hold up all sessions: for an answer from elsewhere, or for something to end. An
/// errand runs beside the main loop and touches nothing of its state. What it returns is then done in the loop, and
/// what it throws ends the run. Errands that are out when the run ends are aborted.
class Errands {
public:
  using Step = std::function<async::Awaitable<>(RegistrationState&)>;

  explicit Errands(async::Executor executor) : executor_(std::move(executor)) {}

  void send(async::Awaitable<Step> errand);

  // The source of what the errands return.
  using value_type = Step;
  std::optional<Step> try_take();
  async::WatchList* watchers() { return steps_.receiver.watchers(); }

private:
  static async::Awaitable<> run(async::Awaitable<Step> errand, async::QueueSender<Step> steps);

  async::Executor executor_;
  async::QueueEnds<Step> steps_ = async::make_queue<Step>(64);
  std::vector<async::Task<>> out_;
};

}  // namespace zelto::registration
