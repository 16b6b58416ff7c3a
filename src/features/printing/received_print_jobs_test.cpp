/*
 * Tests that a session stops accepting print jobs at its limit, with real files in a temporary
 * cache folder.
 */
#include "features/printing/received_print_jobs.hpp"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "base/error.hpp"
#include "features/printing/print_job.hpp"
#include "support/test_home.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
namespace clipboard = wire::clipboard;

class ReceivedJobs : public test::TestHome {
protected:
  // The cache folder is found through this variable, which keeps the stored files inside the
  // test's home.
  ReceivedJobs() { ::setenv("XDG_CACHE_HOME", home_.c_str(), 1); }
  ~ReceivedJobs() override { ::unsetenv("XDG_CACHE_HOME"); }

  // Builds a complete job from one chunk, without a connection. The documents are alike, but the
  // differing id is enough for add not to take them for repeats.
  static wire::ClipboardTransaction job(std::uint64_t id) {
    const auto [transaction, content] = prepare_print_job_record(id, SecretBytes{'%', 'P', 'D', 'F'});
    const Instant now = SteadyClock::now();
    const auto size = static_cast<std::uint32_t>(content.bytes.size());
    auto job = wire::ClipboardTransaction::begin_large({id, clipboard::Begin{size, content.digest}}, now).value();
    EXPECT_TRUE(job.append({id, clipboard::Chunk{0, content.bytes}}, now));
    return job;
  }
};

TEST_F(ReceivedJobs, come_to_an_end_also_when_the_host_prints_for_ever) {
  const auto jobs = std::make_shared<ReceivedPrintJobs>();
  std::size_t refused = 0;
  for (std::uint64_t id = 1; id <= 510; ++id) {
    try {
      jobs->add(job(id), SteadyClock::now());
    } catch (const EngineError&) {
      ++refused;
    }
    // Waits for each file before adding the next, so that the limit on waiting jobs plays no part.
    // Refused ids are subtracted: at id 501 with one refusal, 500 files are enough.
    const Instant end = SteadyClock::now() + 10s;
    while (jobs->files().get().size() < id - refused && SteadyClock::now() < end) std::this_thread::sleep_for(100us);
  }
  // Of 510 jobs, 500 are stored and the last 10 refused.
  EXPECT_EQ(refused, 10u);
  EXPECT_EQ(names_in(home_ / "Zelto Remote" / "Print").size(), 500u);
}

}  // namespace
}  // namespace zelto::features
