/*
 * Measures how long an integer takes to reach an echoing task and come back through two queues,
 * with both tasks on one runtime or on two. Each iteration spawns one task that makes 1000
 * exchanges, so the cost of spawning is spread thinly.
 */
#include <benchmark/benchmark.h>

#include "async/queue.hpp"
#include "async/runtime.hpp"

namespace zelto::async {
namespace {

Awaitable<> echo(QueueReceiver<int> in, QueueSender<int> out) {
  while (const auto item = co_await in.receive()) co_await out.send(*item);
}

Awaitable<> ask(QueueReceiver<int>& in, QueueSender<int>& out, int rounds) {
  for (int i = 0; i < rounds; ++i) {
    co_await out.send(i);
    co_await in.receive();
  }
}

/// One message to another task and back: two hand-overs and two wake-ups.
void round_trip(benchmark::State& state) {
  const Runtime here({"here", 1});
  const Runtime there({"there", 1});
  auto forth = make_queue<int>(8);
  auto back = make_queue<int>(8);
  // The echo task owns its two queue ends, while ask() borrows the others, which stay here across
  // the iterations.
  const auto echoing =
      (state.range(0) == 0 ? here : there).spawn(echo(std::move(forth.receiver), std::move(back.sender)));
  for (auto _ : state) here.spawn(ask(back.receiver, forth.sender, 1000)).wait().value();
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(round_trip)->ArgName("other_runtime")->Arg(0)->Arg(1)->UseRealTime();

}  // namespace
}  // namespace zelto::async

BENCHMARK_MAIN();
