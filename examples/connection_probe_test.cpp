/*
 * Runs the real probe twice against local services, once as host and once as controller, and
 * checks what both print. The host must have registered before the viewer starts, because the
 * viewer asks for the number that the host was given.
 */
#include <gtest/gtest.h>

#include <csignal>
#include <cstdio>
#include <string>

#include "support/local_services.hpp"
#include "support/own_home.hpp"

namespace zelto {
namespace {

/// The probe as a person starts it, line by line.
class Probe {
public:
  explicit Probe(const std::string& arguments)
      : output_(popen(("echo $$; exec " ZELTO_CONNECTION_PROBE " " + arguments).c_str(), "r")) {
    // The shell prints its process id and then becomes the probe through `exec`, so this is the
    // probe's own id and `press_control_c` reaches it.
    id_ = std::stoi(next_line());
  }
  ~Probe() {
    if (output_ != nullptr) end();
  }

  std::string next_line() {
    char line[1000];
    // Lines keep their newline, so an empty string means the end of the output.
    return fgets(line, sizeof(line), output_) == nullptr ? "" : line;
  }

  void press_control_c() const { kill(id_, SIGINT); }

  /// The rest of what it says, and its result.
  std::string end() {
    std::string rest;
    for (std::string line; !(line = next_line()).empty();) rest += line;
    // An exit code of 0 adds "0" to the text. The exchange leaves a null pointer, or the
    // destructor would close the pipe again.
    return rest + std::to_string(pclose(std::exchange(output_, nullptr)));
  }

private:
  FILE* output_;
  pid_t id_;
};

TEST(ConnectionProbe, two_of_them_go_through_a_session) {
  const test::OwnHome home;
  const test::LocalServices services;
  Probe host("'Front desk'");
  EXPECT_TRUE(host.next_line().starts_with("connected to wss://localhost:9444/v1/ws in "));
  EXPECT_EQ(host.next_line(), "registered as 200000001\n");

  Probe viewer("'Back office' 200000001");
  EXPECT_TRUE(viewer.next_line().starts_with("connected"));
  const std::string story = viewer.end();
  EXPECT_TRUE(story.starts_with("registered as 200000002\nsession between 200000002 and 200000001\n"));
  EXPECT_TRUE(story.ends_with("got an answer to an offer\nsession closed: Requested\ngood bye\n0")) << story;

  for (std::string line; line != "session closed: Requested\n";) {
    line = host.next_line();
    ASSERT_FALSE(line.empty());
  }
  host.press_control_c();
  EXPECT_EQ(host.end(), "good bye\n0");
}

}  // namespace
}  // namespace zelto
