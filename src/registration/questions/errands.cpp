#include "registration/questions/errands.hpp"

#include <exception>

namespace zelto::registration {

void Errands::send(async::Awaitable<Step> errand) {
  std::erase_if(out_, [](async::Task<>& task) { return task.try_take().has_value(); });
  out_.push_back(async::spawn(executor_, run(std::move(errand), steps_.sender)));
}

async::Awaitable<> Errands::run(async::Awaitable<Step> errand, async::QueueSender<Step> steps) {
  Step step;
  try {
    step = co_await std::move(errand);
  } catch (const EngineError&) {
    step = [failure = std::current_exception()](RegistrationState&) -> async::Awaitable<> {
      std::rethrow_exception(failure);
      co_return;
    };
  }
  co_await steps.send(std::move(step));
}

std::optional<Errands::Step> Errands::try_take() {
  auto step = steps_.receiver.try_take();
  return step ? std::move(*step) : std::nullopt;
}

}  // namespace zelto::registration
