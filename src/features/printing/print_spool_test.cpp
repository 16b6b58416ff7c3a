/*
 * Tests the spool watch on a temporary folder with a clock that moves only when a test says so.
 * Each document needs two looks, one that notes it and one that takes it.
 */
#include "features/printing/print_spool.hpp"

#include <gmock/gmock.h>

#include <chrono>
#include <fstream>

#include "features/printing/print_job.hpp"
#include "support/test_home.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;

class PrintSpool : public test::TestHome {
protected:
  // Appends, so a second call makes the waiting document grow as a slow printer would.
  void print(std::string_view document) const { std::ofstream(job_, std::ios::app) << document; }

  // Moves the clock first, then looks; an empty string stands for no document.
  std::string look(Duration passed) {
    now_ += passed;
    const auto document = watch_.take_spooled_print_job(now_);
    return document ? std::string(as_text(*document)) : "";
  }

  const std::filesystem::path job_ = home_ / "job.pdf";
  PrintSpoolWatch watch_{home_};
  Instant now_;
};

std::string pdf(std::size_t size) {
  std::string document = "%PDF-1.7";
  document.resize(size, 'x');
  return document;
}

TEST_F(PrintSpool, gives_a_document_once_nobody_writes_to_it) {
  EXPECT_EQ(look(1s), "");
  print(pdf(63));
  EXPECT_EQ(look(1s), "");
  EXPECT_EQ(look(1s), "") << "too short for a document";
  // The 64th byte reaches the smallest size but also restarts the wait, so 399 ms is too early and
  // one more millisecond is enough.
  print("y");
  EXPECT_EQ(look(1s), "") << "it has just grown";
  EXPECT_EQ(look(399ms), "");
  EXPECT_EQ(look(1ms), pdf(63) + "y");
  EXPECT_THAT(names_in(home_), testing::IsEmpty());
}

TEST_F(PrintSpool, drops_what_no_viewer_would_take) {
  for (const std::string& document : {std::string(100, 'x'), pdf(largest_print_job + 1)}) {
    // The first is read and then found to be no PDF; the second is deleted for its size before it
    // is read.
    print(document);
    EXPECT_EQ(look(1s), "");
    EXPECT_EQ(look(1s), "");
    EXPECT_THAT(names_in(home_), testing::IsEmpty());
  }
  print(pdf(largest_print_job));
  look(1s);
  EXPECT_EQ(look(1s).size(), largest_print_job);
}

TEST_F(PrintSpool, leaves_alone_what_is_no_document) {
  std::ofstream(home_ / "secret") << pdf(100);
  // The link leads to a valid PDF, so its contents can't be the reason why it is refused.
  std::filesystem::create_symlink("secret", job_);
  look(1s);
  EXPECT_EQ(look(1s), "");
  watch_.clear_print_spool();
  EXPECT_THAT(names_in(home_), testing::ElementsAre("job.pdf", "secret"));

  std::filesystem::remove(job_);
  print(pdf(100));
  watch_.clear_print_spool();
  EXPECT_THAT(names_in(home_), testing::ElementsAre("secret"));
}

}  // namespace
}  // namespace zelto::features
