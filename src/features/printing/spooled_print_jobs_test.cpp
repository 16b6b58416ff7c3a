/*
 * Tests that a job which is begun again and again without success gives way to the next.
 */
#include "features/printing/spooled_print_jobs.hpp"

#include <fstream>

#include "platform/folders.hpp"
#include "support/test_home.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;

class SpooledJobs : public test::TestHome {
protected:
  SpooledJobs() {
    ::setenv("ProgramData", home_.c_str(), 1);
    // The folder is derived from the variable set above, and must exist before a document can be
    // written to it.
    std::filesystem::create_directories(platform::print_spool_folder());
  }
  ~SpooledJobs() override { ::unsetenv("ProgramData"); }
};

TEST_F(SpooledJobs, do_not_wait_for_ever_behind_one_that_no_connection_carries) {
  const auto jobs = std::make_shared<SpooledPrintJobs>();
  Instant now;
  for (int i = 0; i < 2; ++i) {
    std::ofstream(platform::print_spool_folder() / "job.pdf") << "%PDF-1.7" << std::string(100, 'x');
    jobs->look(now);
    // The first look notes the file, and this one, a second later, takes it.
    jobs->look(now += 1s);
  }
  std::vector<std::uint64_t> begun;
  for (int connections = 0; connections < 4; ++connections) {
    jobs->send_again();
    const auto job = jobs->next();
    begun.push_back(job ? job->transaction : 0);
  }
  // Job 1 is handed out three times; the fourth call drops it and gives job 2.
  EXPECT_EQ(begun, (std::vector<std::uint64_t>{1, 1, 1, 2}));
}

}  // namespace
}  // namespace zelto::features
