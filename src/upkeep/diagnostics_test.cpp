#include "upkeep/diagnostics.hpp"

#include <gtest/gtest.h>

#include <regex>

#include "base/error.hpp"
#include "support/test_home.hpp"

namespace zelto::upkeep {
namespace {

namespace fs = std::filesystem;

class Diagnostics : public test::TestHome {
protected:
  /// The report without its times.
  static std::string report_in(const DiagnosticsFile& file) {
    const std::string text = content(file.path);
    EXPECT_EQ(text.size(), file.size_bytes);
    return std::regex_replace(text, std::regex(R"(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ)"), "TIME");
  }

  const fs::path settings_ = home_ / "Zelto Remote";
};

constexpr std::string_view head =
    "=== Zelto Remote Diagnostics ===\n"
    "Generated: TIME\n"
    "Version:   2.2.9\n"
    "OS / Arch: windows / x86_64\n"
    "Relay-only policy: false\n"
    "Idle timeout (min): 0\n\n"
    "--- Application Log (tail) ---\n";

TEST_F(Diagnostics, an_empty_report_says_so) {
  const DiagnosticsFile file = export_diagnostics("2.2.9");
  EXPECT_EQ(report_in(file), std::string(head) +
                                 "(no log entries yet)\n\n"
                                 "--- Performance Log (tail) ---\n(no perf entries)\n");
  EXPECT_EQ(file.log_dir, settings_ / "logs");
  EXPECT_TRUE(std::regex_match(file.path.substr(file.log_dir.size()),
                               std::regex(R"(/zelto-remote-diagnostics-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\dZ\.txt)")));
  EXPECT_TRUE(content(settings_ / "logs" / "zelto-remote.log").ends_with("[diagnostics] exported " + file.path + "\n"));
}

TEST_F(Diagnostics, only_the_end_of_each_log_is_told_and_no_secret) {
  fs::create_directories(settings_ / "logs");
  std::string log(1'000'000, 'x');
  const std::string end = "\nkept  password=secret\r\nlast";
  std::ofstream(settings_ / "logs" / "zelto-remote.log") << log << end;
  std::ofstream(settings_ / "perf.log") << std::string(60'000, 'p') << "\xff";
  EXPECT_EQ(report_in(export_diagnostics("2.2.9")), std::string(head) + std::string(153'600 - end.size(), 'x') +
                                                        "\nkept password=[REDACTED]\nlast\n\n"
                                                        "--- Performance Log (tail) ---\n" +
                                                        std::string(51'199, 'p') + "\xef\xbf\xbd");
}

TEST_F(Diagnostics, tells_why_it_cannot_write) {
  std::ofstream(home_ / "Zelto Remote") << "no folder";
  try {
    export_diagnostics("2.2.9");
    FAIL();
  } catch (const EngineError& error) {
    EXPECT_STREQ(error.what(), "Cannot create log directory: Not a directory");
  }
}

}  // namespace
}  // namespace zelto::upkeep
