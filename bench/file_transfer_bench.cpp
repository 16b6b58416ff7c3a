// Files between two processes over loopback, one way and both ways at once: how fast they cross beside the bare data
// channel that carries them, and what an open session costs while nobody sends anything.
//
//     file_transfer_bench [MiB of each file] [folder]

#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "async/runtime.hpp"
#include "features/chat/chat.hpp"
#include "features/chat/chat_task.hpp"
#include "features/connection_end_test.hpp"
#include "features/files/file_channel.hpp"
#include "features/files/file_owner_registry.hpp"
#include "peer_process.hpp"

namespace {

using namespace std::chrono_literals;
using namespace zelto;
using features::ConnectionEnd;
namespace fs = std::filesystem;

constexpr std::size_t sealed_chunk = 3053;
constexpr const char* bare_label = "bare";

/// One of the two computers, whose person takes every file once awake.
class Computer {
public:
  // The two constructors depend on each other: the viewer sends an offer and waits, the host waits
  // for it and sends the answer. They must therefore run at the same time, one in each process.
  // Both return only when the file owner and the chat are connected, which keeps the setup out of
  // the measurements.
  Computer(Road road, bool is_host, fs::path folder)
      : road_(road),
        folder_(std::move(folder)),
        session_(features::new_session({.is_host = is_host, .grants = {.files = true, .chat = true}})),
        end_(core_, session_, runtime_.executor()) {
    fs::create_directories(folder_);
    if (is_host) {
      road_.send(run(end_.answer(road_.receive())));
    } else {
      road_.send(run(end_.offer()));
      end_.take(road_.receive());
    }
    run(end_.until_connected());
    end_.tasks.start(features::run_chat_task(end_.live));
    end_.tasks.start(features::run_file_channel_task(end_.live));
    files_ = core_.part<features::FileOwnerRegistry>()->start_file_owner(session_);
    wait_until([&] { return files_->file_transfer_status().connected; });
    wait_until([&] { return bool(session_->part<features::Chat>()->transport()); });
  }
  ~Computer() {
    // Stops and joins the person's thread first, since it uses the file handle and the runtime.
    // The connection is closed next, while the members it was built from still exist.
    person_ = {};
    run(end_.close());
    run(core_.part<features::FileOwnerRegistry>()->finish_all());
  }

  template <class T>
  T run(async::Awaitable<T> body) const {
    // Blocks the calling thread until the task is done. Both the main thread and the person's
    // thread come through here.
    return runtime_.spawn(std::move(body)).wait().value();
  }

  void wake_person() {
    person_ = std::jthread([this](const std::stop_token& stop) { take_files(stop); });
  }

  /// Until the other side has saved it.
  void send_file(const std::string& path) {
    run(files_->files_command_offer(path));
    // Looks once a millisecond, so the measured time may be about that much too long.
    wait_until([&] { return !is_active(files_->file_transfer_status().outgoing->phase); });
    const auto sent = *files_->file_transfer_status().outgoing;
    // Any other end throws, so that a failed transfer cannot pass for a fast one.
    if (sent.phase != session::TransferPhase::complete) throw EngineError(sent.message);
  }

  /// The same number of bytes without files, records and encryption.
  void send_bare(std::uint64_t size) { run(send_messages(end_.live.channels, size)); }
  void swallow_bare() { end_.tasks.start(swallow_messages(end_.live.channels)); }

private:
  template <class Condition>
  static void wait_until(Condition condition) {
    while (!condition()) std::this_thread::sleep_for(1ms);
  }

  void take_files(const std::stop_token& stop) {
    // An offer may lie for up to 50 ms before it is answered, and that wait is part of the
    // measured transfer.
    for (; !stop.stop_requested(); std::this_thread::sleep_for(50ms)) {
      const auto incoming = files_->file_transfer_status().incoming;
      if (!incoming || incoming->phase != session::TransferPhase::offered) continue;
      // The same name comes back in each round, so the copy from the round before is removed
      // first.
      fs::remove(folder_ / incoming->name);
      run(files_->files_command_answer(incoming->id, (folder_ / incoming->name).string()));
    }
  }

  static async::Awaitable<> send_messages(std::shared_ptr<session::DataChannels> channels, std::uint64_t size) {
    rtc::DataChannel channel = channels->open(bare_label);
    const Bytes message(sealed_chunk, 'b');
    // Sends whole messages, so 512 MiB, which are 536,870,912 bytes, take 175,851 of them and end
    // 2191 bytes over.
    for (std::uint64_t sent = 0; sent < size; sent += message.size()) co_await channel.send(message);
    // Ends the inner loop of swallow_messages(), which can then accept the channel of the next
    // round.
    co_await channel.close();
  }
  static async::Awaitable<> swallow_messages(std::shared_ptr<session::DataChannels> channels) {
    while (true) {
      rtc::DataChannel channel = co_await channels->accept(bare_label);
      while (co_await channel.next_event()) continue;
    }
  }

  const Road road_;
  const fs::path folder_;
  // The connection end is built from the core, the session and the runtime, so these are declared
  // before it and destroyed after it.
  const session::EngineCore core_{};
  const async::Runtime runtime_{{.name = "computer"}};
  const std::shared_ptr<session::Session> session_;
  ConnectionEnd end_;
  std::shared_ptr<features::FileOwnerHandle> files_;
  std::jthread person_;
};

/// A file of this size that no disk can shorten.
std::string make_file(const fs::path& path, std::uint64_t size) {
  std::ofstream file(path, std::ios::binary);
  Bytes portion(1 << 20);
  for (std::uint64_t written = 0; written < size; written += portion.size()) {
    // Fresh random bytes at its start make each portion of 1 MiB differ from the others, without
    // the cost of filling it whole.
    fill_random(std::span(portion).first(4096));
    // The last portion is cut to what is still missing from the size.
    file.write(reinterpret_cast<const char*>(portion.data()),
               static_cast<std::streamsize>(std::min<std::uint64_t>(portion.size(), size - written)));
  }
  return path.string();
}

Digest digest_of(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  Bytes portion(1 << 20);
  Sha256 content;
  // The last read usually comes up short and marks the stream as failed, yet gcount() still tells
  // what it brought. The comma therefore lets the count decide, not the state of the stream.
  while (file.read(reinterpret_cast<char*>(portion.data()), static_cast<std::streamsize>(portion.size())),
         file.gcount() > 0) {
    content.add(BytesView(portion).first(static_cast<std::size_t>(file.gcount())));
  }
  return content.digest();
}

void expect_same(const fs::path& sent, const fs::path& received) {
  if (digest_of(sent) == digest_of(received)) return;
  fmt::print("{} and {} differ\n", sent.string(), received.string());
  std::exit(1);
}

template <class Work>
double seconds_of(Work work) {
  const Instant start = SteadyClock::now();
  work();
  return std::chrono::duration<double>(SteadyClock::now() - start).count();
}

/// The other process: sends its file whenever it is told to.
void serve(const Road& road, const fs::path& folder, std::uint64_t size) {
  // The messages below mirror those in main(): "ready" and "awake" each release a receive() there,
  // and so does "sent" in every round. A step added on one side needs its partner on the other.
  Computer host(road, true, folder / "host");
  host.swallow_bare();
  const std::string file = make_file(folder / "back", size);
  // Sent only when the file is written, so that writing it does not fall into the idle
  // measurement.
  road.send("ready");
  road.receive();
  host.wake_person();
  road.send("awake");
  // An empty message means that the viewer's process has closed its end.
  while (!road.receive().empty()) {
    host.send_file(file);
    road.send("sent");
  }
}

}  // namespace

int main(int count, char** arguments) {
  const std::uint64_t size = (count > 1 ? std::strtoull(arguments[1], nullptr, 10) : 512) << 20;
  // The process id keeps separate runs apart. It is read before the fork, so both processes get
  // the same folder.
  const fs::path folder =
      (count > 2 ? fs::path(arguments[2]) : fs::temp_directory_path()) / fmt::format("zelto-files-{}", getpid());
  fs::create_directories(folder);
  int sockets[2];
  // This kind of socket keeps the bounds of messages, so one receive never joins two of them.
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, sockets) != 0) return 1;
  const pid_t peer = fork();
  // Each process drops the end that belongs to the other. If the child kept a copy of the parent's
  // end, it would not notice the parent closing it.
  close(sockets[peer == 0 ? 0 : 1]);
  const Road road(sockets[peer == 0 ? 1 : 0]);
  if (peer == 0) {
    serve(road, folder, size);
    return 0;
  }

  {
    Computer viewer(road, false, folder / "viewer");
    const std::string file = make_file(folder / "there", size);
    road.receive();

    const double before = cpu_seconds(getpid()) + cpu_seconds(peer);
    constexpr auto idle_time = 20s;
    std::this_thread::sleep_for(idle_time);
    const double idle = cpu_seconds(getpid()) + cpu_seconds(peer) - before;
    // The time is that of both processes, hence the half: 0.02 CPU seconds in 20 seconds are 0.05%
    // on each side.
    fmt::print("idle session: {:.3f}% of a core on each side\n", idle / 2 / idle_time.count() * 100);

    // Only now, as the person's polling would have counted as idle cost.
    viewer.wake_person();
    road.send("wake up");
    road.receive();

    const double megabytes = static_cast<double>(size) / 1e6;
    for (int pair = 0; pair < 3; ++pair) {
      const double bare = megabytes / seconds_of([&] { viewer.send_bare(size); });
      const double one_way = megabytes / seconds_of([&] { viewer.send_file(file); });
      expect_same(file, folder / "host" / "there");
      // The host is told to send just before the viewer starts, and the clock stops when both
      // files are across, so the slower direction sets the figure.
      const double both_ways = megabytes / seconds_of([&] {
                                 road.send("send");
                                 viewer.send_file(file);
                                 road.receive();
                               });
      expect_same(file, folder / "host" / "there");
      expect_same(folder / "back", folder / "viewer" / "back");
      fmt::print("one way {:.0f} MB/s, {:.0f}% of the bare channel's {:.0f} MB/s; both ways {:.0f} MB/s each\n",
                 one_way, 100 * one_way / bare, bare, both_ways);
    }
    // Ends the loop in serve(). The viewer is destroyed at the end of this block, before the
    // parent waits for the child, so both sides can close together.
    close(sockets[0]);
  }
  waitpid(peer, nullptr, 0);
  fs::remove_all(folder);
  return 0;
}
