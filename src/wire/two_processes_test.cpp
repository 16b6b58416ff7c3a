/*
 * Runs the host side of a session in a forked child and the controller side in the test, joined by
 * a socket pair. Both exchange hellos through meet() and derive their record channels separately,
 * so they agree only if the derivation does. The host then answers each message, sealed or with a
 * plain refusal, until the line closes. The tests send good, reordered, altered, misdirected and
 * foreign records and check the answers.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>
#include <utility>

#include "wire/record_keys.hpp"
#include "wire/signal.hpp"

namespace zelto::wire {
namespace {

// The seed is the number followed by zeros, so both processes get the same keys without exchanging
// them.
SigningKey known_key(std::uint8_t number) {
  return SigningKey(Seed(std::array<std::uint8_t, 32>{number}));
}

const HelloContext context{
    .controller_key = known_key(1).public_key(), .host_key = known_key(2).public_key(), .session_binding = {3}};

/// One end of a line between two processes that carries whole messages.
class Line {
public:
  explicit Line(int socket) : socket_(socket) {}
  // The source is left with -1, so its destructor does not close the socket a second time.
  Line(Line&& other) noexcept : socket_(std::exchange(other.socket_, -1)) {}
  ~Line() {
    if (socket_ >= 0) close(socket_);
  }

  // Without MSG_NOSIGNAL, writing to a side that has gone would raise SIGPIPE and could end the
  // process.
  void send(BytesView message) const { ::send(socket_, message.data(), message.size(), MSG_NOSIGNAL); }
  void send(std::string_view text) const { send(as_bytes(text)); }

  /// Empty once the other side is gone.
  Bytes receive() const {
    Bytes message(8192);
    // An error (-1) and a closed line (0) both become an empty message. One longer than 8,192
    // bytes would be cut.
    message.resize(static_cast<std::size_t>(std::max<ssize_t>(0, recv(socket_, message.data(), message.size(), 0))));
    return message;
  }

private:
  int socket_;
};

std::pair<Line, Line> make_line() {
  int sockets[2];
  // SOCK_SEQPACKET keeps message boundaries, so one recv() takes one send().
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, sockets) != 0) throw std::runtime_error("no socket pair");
  return {Line(sockets[0]), Line(sockets[1])};
}

struct Channels {
  SessionRecordKeys keys;

  RecordChannel& operator[](char channel) {
    // Any letter other than 'f' and 't' selects the control channel; the tests use 'c'.
    return channel == 'f' ? *keys.bulk : channel == 't' ? *keys.chat : keys.control;
  }
};

/// Tells the other side who is here, as the connection service would carry it, and derives the session's keys.
Channels meet(const Line& line, Role role) {
  const Fingerprint certificate = {static_cast<std::uint8_t>(role == Role::host ? 8 : 7)};
  const Fingerprint peer_certificate = {static_cast<std::uint8_t>(role == Role::host ? 7 : 8)};
  LocalHello local = create_local_hello(context, role, known_key(role == Role::host ? 2 : 1), certificate);
  // Both sides send before they receive, so neither waits for the other to begin.
  line.send(json::write(Signal(local.hello)));
  const auto signal = json::read<Signal>(line.receive());
  return {derive_record_channel_keys(std::move(local), std::get<Hello>(signal), peer_certificate)};
}

/// Answers every record on the channel that it names in its first letter: sealed, or openly with the refusal.
void run_host(const Line& line) {
  Channels channels = meet(line, Role::host);
  SecretBytes plaintext;
  for (Bytes message; !(message = line.receive()).empty();) {
    RecordChannel& channel = channels[static_cast<char>(message[0])];
    // Caught inside the loop, so a refused record does not stop the host from answering later
    // ones.
    try {
      channel.open(BytesView(message).subspan(1), plaintext);
      const std::string answer = "got " + std::string(as_text(plaintext));
      channel.seal_and_enqueue(as_bytes(answer), [&](const Bytes& record) noexcept { line.send(record); });
    } catch (const RecordOpenError& error) {
      line.send(error.what());
    }
  }
}

class TwoProcesses : public testing::Test {
protected:
  // The socket pair must exist before fork() so that both processes inherit it.
  TwoProcesses() : TwoProcesses(make_line()) {}
  explicit TwoProcesses(std::pair<Line, Line> ends) : line(std::move(ends.first)) {
    host = fork();
    if (host == 0) {
      {
        // Closes the child's copy of the parent's end. If it stayed open, the host would never see
        // the line close and would wait forever.
        const Line here = std::move(line);
      }
      int status = 0;
      try {
        run_host(ends.second);
      } catch (const std::exception&) {
        status = 1;
      }
      // Leaves at once, so the child neither returns into the test runner nor runs the destructors
      // inherited from the parent.
      _exit(status);
    }
  }
  ~TwoProcesses() override {
    {
      // Must come before waitpid(): closing the line gives the host the empty message that ends
      // its loop. The other order would wait forever.
      const Line closed = std::move(line);
    }
    int status = -1;
    waitpid(host, &status, 0);
    EXPECT_EQ(status, 0);
  }

  Bytes seal(Channels& channels, char channel, std::string_view text) {
    Bytes record;
    channels[channel].seal(as_bytes(text), record);
    // The channel letter goes in front after sealing, outside the record; the host strips it
    // before opening.
    record.insert(record.begin(), static_cast<std::uint8_t>(channel));
    return record;
  }

  /// What the host answers, opened when it is sealed.
  std::string answer(Channels& channels, const Bytes& message) {
    line.send(message);
    const Bytes answer = line.receive();
    // The prefix is 25 characters long, and the next 10 are enough to tell the reasons apart.
    if (as_text(answer).starts_with("control record rejected: ")) return std::string(as_text(answer).substr(25, 10));
    SecretBytes plaintext;
    channels[static_cast<char>(message[0])].open(answer, plaintext);
    return std::string(as_text(plaintext));
  }

  Line line;
  pid_t host = -1;
};

TEST_F(TwoProcesses, meet_and_understand_each_other_alone) {
  Channels channels = meet(line, Role::controller);
  for (const char channel : {'c', 'f', 't'}) {
    SCOPED_TRACE(channel);
    EXPECT_EQ(answer(channels, seal(channels, channel, "hello")), "got hello");

    // Both are sealed in order but sent in reverse. The second is refused while the first is
    // outstanding and accepted after it, so refusals must leave the host's counter alone.
    const Bytes first = seal(channels, channel, "first");
    const Bytes second = seal(channels, channel, "second");
    Bytes altered = first;
    altered.back() ^= 1;
    Bytes elsewhere = first;
    elsewhere[0] = channel == 'c' ? 't' : 'c';
    EXPECT_EQ(answer(channels, second), "replay or ");
    EXPECT_EQ(answer(channels, altered), "bad tag (c");
    EXPECT_NE(answer(channels, elsewhere).substr(0, 3), "got");
    EXPECT_EQ(answer(channels, first), "got first") << "nothing before has moved a counter";
    EXPECT_EQ(answer(channels, first), "replay or ");
    EXPECT_EQ(answer(channels, second), "got second");
  }
}

TEST_F(TwoProcesses, records_of_another_session_of_the_same_devices_are_refused) {
  Channels channels = meet(line, Role::controller);
  // Repeats the context, signing keys and certificates of the running session, so only what
  // create_local_hello() makes afresh can set the derived keys apart.
  const LocalHello host_again = create_local_hello(context, Role::host, known_key(2), {8});
  Channels foreign{derive_record_channel_keys(create_local_hello(context, Role::controller, known_key(1), {7}),
                                              host_again.hello, {8})};
  EXPECT_EQ(answer(channels, seal(foreign, 'c', "hello")), "bad tag (c");
  EXPECT_EQ(answer(channels, seal(channels, 'c', "hello")), "got hello");
}

}  // namespace
}  // namespace zelto::wire
