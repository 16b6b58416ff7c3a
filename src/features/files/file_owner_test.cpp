/*
 * Plays both ends of file transfers in one process: two owners are driven by direct calls, records
 * are carried between them by hand, and the clock moves when a test moves it. One step delivers a
 * single record or takes the result of a single save, so a test can interfere after any number of
 * steps, and finish repeats steps until nothing moves. Tests then compare the phase and message
 * that each side shows with the files in the received folder. Saving is the part that takes real
 * time, so it is waited for by sleeping.
 */
#include "features/files/file_owner.hpp"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <fstream>
#include <thread>

#include "features/connection_end_test.hpp"
#include "support/test_home.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
namespace file = wire::file;

/// One computer, whose connection and clock are the test's.
struct Computer {
  // The receiving end of this queue is dropped at once, so every command sent through the handle
  // fails. Tests give commands to the owner directly and use the handle for its status and cancel
  // flags.
  std::shared_ptr<FileOwnerHandle> handle =
      std::make_shared<FileOwnerHandle>(new_session({}), async::make_queue<FileOwnerCommand>(1).sender);
  async::Unfinished unfinished;
  // Built from the two members above, so it has to be declared after them; it is also destroyed
  // before them.
  FileOwner owner{handle, unfinished.begin()};
  async::QueueReceiver<SecretBytes> records, older_records;  // of the connection before, while there are two
  std::uint64_t generation = 0, older_generation = 0, last_generation = 0;

  void connect(Instant now) {
    auto queue = async::make_queue<SecretBytes>(FileRecordOutput::capacity);
    // Dropping the earlier receiver is how the owner learns that the connection before has ended.
    // To keep both open, renew moves it away first.
    records = std::move(queue.receiver);
    generation = ++last_generation;
    owner.take(file_command::AttachTransport{std::move(queue.sender), generation}, now);
    owner.proceed(now);
  }
  void renew(Instant now) {
    older_records = std::move(records);
    older_generation = generation;
    connect(now);
  }
  void go_back(Instant now) {
    // This drops the newer receiver, which ends that connection. The highest number given stays as
    // it is, so a later connect does not use a number twice.
    records = std::move(older_records);
    generation = older_generation;
    owner.proceed(now);
  }
  void receive(SecretBytes record, Instant now) { receive(std::move(record), now, generation); }
  // A record can be delivered under another number than the current one, as if it came by the
  // older connection.
  void receive(SecretBytes record, Instant now, std::uint64_t by) {
    owner.take(file_command::RecordReceived{std::move(record), by}, now);
    owner.proceed(now);
  }
  void receive(const Uuid& id, const file::Message& message, Instant now) {
    receive(wire::encode_file_record({id, message}).value(), now);
  }

  /// What the application is answered.
  template <class Command, class... Arguments>
  std::string ask(Instant now, Arguments... arguments) {
    auto [reply, answer] = async::make_one_shot<file_command::Answer>();
    owner.take(Command{std::move(arguments)..., std::move(reply)}, now);
    // Nothing waits here, so the owner has to answer within take.
    const auto outcome = answer.try_take()->value();
    return outcome ? "done" : outcome.error().what();
  }

  session::FileTransferStatus status() const { return handle->file_transfer_status(); }
  // There has to be an incoming transfer, as its id is read without a check.
  Uuid offered() const { return status().incoming->id; }

  /// Phase and message, as the application sees them.
  static std::string shown(const std::optional<session::FileTransferEntry>& transfer) {
    if (!transfer) return "nothing";
    // The phase is read back from the JSON form to get its name as text. A failed transfer with
    // the message "x" becomes "failed: x", and an offer without a message is just "offered".
    const auto written = json::read<json::Value>(json::write(*transfer));
    return std::string(*written["phase"].text()) + (transfer->message.empty() ? "" : ": " + transfer->message);
  }
  std::string incoming() const { return shown(status().incoming); }
  std::string outgoing() const { return shown(status().outgoing); }
};

/// Two computers, and what travels between them one record at a time.
class Files : public test::TestHome {
protected:
  // By default SIGXFSZ ends the process. Ignored, it lets a write beyond the limit of limit_files
  // fail with an ordinary error that the receiver has to handle.
  Files() {
    ::signal(SIGXFSZ, SIG_IGN);
    fs::create_directory(home_ / "received");
    connect();
  }

  void connect() {
    sender.connect(now);
    receiver.connect(now);
  }
  void cut() {
    for (Computer* computer : {&sender, &receiver}) {
      // Without a receiver the connection is over, and proceed lets the owner notice it.
      computer->records = {};
      computer->owner.proceed(now);
    }
  }

  /// A new connection begins beside the old one, or fails. Each side notices some time after the other.
  void renew(std::same_as<Computer> auto&... computers) { (..., (computers.renew(now), step(), step(), step())); }
  // Three steps follow each computer's change, so the order of the arguments decides which side
  // notices first.
  void go_back(std::same_as<Computer> auto&... computers) { (..., (computers.go_back(now), step(), step(), step())); }

  /// What was under way on the last connection.
  static void lose(Computer& computer) {
    while (computer.records.try_take().value_or(std::nullopt)) continue;
  }

  std::string write(const std::string& name, std::size_t size) const {
    std::string text(size, 0);
    // The second term moves the pattern on by one for each 3000 bytes. Block k starts with 73k
    // modulo 256, for example 0, 73 and 146, so 256 blocks in a row all differ and a misplaced one
    // shows up in the comparison.
    for (std::size_t i = 0; i < size; ++i) text[i] = static_cast<char>(i * 31 + i / 3000);
    std::ofstream(home_ / name) << text;
    return (home_ / name).string();
  }

  std::string send(const std::string& path) { return sender.ask<file_command::SendFile>(now, path); }
  std::string accept(const std::string& name) {
    return receiver.ask<file_command::AcceptOffer>(now, receiver.offered(), (home_ / "received" / name).string());
  }

  /// Brings one record to the other side. False when nothing moves any more.
  bool step() {
    now += 1ms;
    // The sender's records go first, and on each side the current connection goes before the older
    // one. What the receiver has queued moves when nothing from the sender can.
    for (const auto [from, to] : {std::pair(&sender, &receiver), std::pair(&receiver, &sender)}) {
      if (pass(from->records, from->generation, *to)) return true;
      if (pass(from->older_records, from->older_generation, *to)) return true;
    }
    // Saves are looked at when no record can move. That lets a test stop at "verifying" and act
    // before the owner has heard the result.
    for (Computer* computer : {&sender, &receiver}) {
      if (!computer->owner.saving()) continue;
      computer->owner.take_saved(wait_for(computer->owner.saving()));
      computer->owner.proceed(now);
      return true;
    }
    return false;
  }
  bool pass(async::QueueReceiver<SecretBytes>& records, std::uint64_t generation, Computer& to) const {
    // A number that the other side has not reached yet belongs to a connection it does not know,
    // so the record stays queued until that side connects too.
    if (!records || generation > to.last_generation) return false;
    auto record = records.try_take();
    if (!record || !*record) return false;
    to.receive(std::move(**record), now, generation);
    return true;
  }
  static std::optional<FileReceiver::Saved> wait_for(async::Answer<FileReceiver::Saved>& saving) {
    while (true) {
      if (auto saved = saving.try_take()) return std::move(*saved);
      // The test's clock stands still meanwhile, so a slow disk cannot run into a transfer
      // deadline.
      std::this_thread::sleep_for(1ms);
    }
  }
  void finish() {
    // The bound ends the test if the two sides keep answering each other without end.
    for (int steps = 0; steps < 100'000 && step(); ++steps) continue;
  }

  /// A transfer from here to there, with nothing in its way.
  void expect_crossing(const std::string& name, std::size_t size) {
    const std::string path = write(name, size);
    EXPECT_EQ(send(path), "done");
    // The offer has to arrive before it can be accepted, and the second finish carries the content
    // and the confirmation.
    finish();
    ASSERT_EQ(receiver.incoming(), "offered") << name;
    EXPECT_EQ(accept(name), "done");
    finish();
    EXPECT_EQ(receiver.incoming(), "complete: Saved locally; SHA-256 and actual file bytes verified");
    EXPECT_EQ(sender.outgoing(), "complete: Remote peer confirmed a saved file and matching SHA-256");
    EXPECT_TRUE(content(home_ / "received" / name) == content(path));
  }

  void cancel(Computer& computer, const std::optional<session::FileTransferEntry>& transfer) const {
    if (!transfer || !is_active(transfer->phase)) return;
    // The handle raises the flag before it sends its command. The command fails for want of a
    // receiver, but the flag stands, and proceed makes the owner see it.
    EXPECT_THROW(computer.handle->cancel_file_transfer(transfer->id), EngineError) << "nobody takes commands here";
    computer.owner.proceed(now);
  }

  /// What is written beyond this size is refused.
  static void limit_files(rlim_t size) {
    rlimit limit{};
    ::getrlimit(RLIMIT_FSIZE, &limit);
    // The soft limit alone changes, held below the hard one, so that a later call with
    // RLIM_INFINITY can raise it again. It applies to the whole process and has to be lifted
    // before other files are written.
    limit.rlim_cur = std::min(size, limit.rlim_max);
    ::setrlimit(RLIMIT_FSIZE, &limit);
  }

  std::vector<std::string> received() const { return names_in(home_ / "received"); }

  Instant now = SteadyClock::now();
  Computer sender, receiver;
};

TEST_F(Files, cross_whole_whatever_their_size) {
  // The sizes lie around a chunk of 3000 bytes: nothing, a part, exactly one, and one with a
  // single byte left over. The last makes 166 full chunks and a rest of 2000 bytes.
  for (const std::size_t size : {0, 1, 3000, 3001, 500'000}) expect_crossing(std::to_string(size), size);
  EXPECT_THAT(received(), testing::SizeIs(5));
}

TEST_F(Files, go_where_the_link_of_a_folder_leads) {
  fs::create_directory_symlink("received", home_ / "downloads");
  ASSERT_EQ(send(write("file", 3001)), "done");
  finish();
  // The path leaves the received folder and comes back into it through the link, so the file has
  // to end up in the folder itself.
  EXPECT_EQ(accept("../downloads/file"), "done");
  finish();
  EXPECT_EQ(content(home_ / "received" / "file"), content(home_ / "file"));
}

/// Whatever happens at whatever moment: a file is there whole or not at all, nothing is left beside it, and the next
/// one crosses.
TEST_F(Files, survive_everything_at_every_step) {
  constexpr std::size_t size = 10'000;
  // Step 0 interferes before any record has moved; the later ones reach through offer, content and
  // confirmation of a 10'000 byte file.
  constexpr int last_step = 14;
  const struct {
    const char* name;
    std::function<void()> happens;
    bool arrives;  // always, though it was interrupted
  } cases[] = {
      {"line is cut", [&] { cut(), now += 10min, connect(); }, true},
      {"connection is replaced", [&] { connect(); }, true},
      {"connection is replaced, and the person accepts at once",
       [&] {
         step(), connect();
         if (receiver.incoming() == "offered") accept("file");
       },
       true},
      {"receiver is there first", [&] { receiver.connect(now), lose(sender), sender.connect(now); }, true},
      {"sender is there first", [&] { sender.connect(now), lose(receiver), receiver.connect(now); }, true},
      {"new connection fails", [&] { renew(sender, receiver), go_back(sender, receiver); }, true},
      {"new connection fails, as the receiver sees first", [&] { renew(receiver, sender), go_back(receiver, sender); },
       true},
      {"new connection fails late, and something of the older one is still under way",
       [&] {
         receiver.renew(now), sender.renew(now);
         // Both sides work on the new connection for a while, and records left in the older queues
         // can still be delivered in between.
         for (int steps = 0; steps < 5; ++steps) step();
         go_back(sender, receiver);
       },
       true},
      {"new connection reaches only the sender", [&] { renew(sender), go_back(sender), ++receiver.last_generation; },
       true},
      {"new connection reaches only the receiver",
       [&] { renew(receiver), go_back(receiver), ++sender.last_generation; }, true},
      {"new connection fails at once", [&] { sender.renew(now), sender.go_back(now), ++receiver.last_generation; },
       true},
      {"source changes", [&] { std::ofstream(home_ / "file", std::ios::app) << "more"; }, false},
      {"disk is full", [&] { limit_files(2000); }, false},
      {"sender cancels", [&] { cancel(sender, sender.status().outgoing); }, false},
      {"receiver cancels", [&] { cancel(receiver, receiver.status().incoming); }, false},
      {"receiver cancels without a line",
       [&] { cut(), cancel(receiver, receiver.status().incoming), now += 10min, connect(); }, false},
      {"sender cancels without a line", [&] { cut(), cancel(sender, sender.status().outgoing), connect(); }, false},
      {"place is taken", [&] { std::ofstream(home_ / "received" / "file") << "older"; }, false},
  };
  for (const auto& [name, happens, arrives] : cases) {
    for (int at = 0; at <= last_step; ++at) {
      SCOPED_TRACE(testing::Message() << name << " at step " << at);
      // An empty folder for each round; a file left by the round before would take the place of
      // this one.
      fs::remove_all(home_ / "received");
      fs::create_directory(home_ / "received");
      const std::string path = write("file", size), sent = content(path);
      ASSERT_EQ(send(path), "done");
      bool is_accepted = false;
      // Accepts the offer as soon as it is seen, and once. If the owner refuses, as it may when
      // the place is taken, the offer is cancelled so that the sender does not wait for an answer.
      const auto decide = [&] {
        if (is_accepted || receiver.incoming() != "offered") return;
        is_accepted = accept("file") == "done";
        if (!is_accepted) cancel(receiver, receiver.status().incoming);
      };
      for (int steps = 0; steps < at; ++steps) step(), decide();
      happens();
      // The offer may arrive only after the interruption, so the person gets another chance to
      // decide.
      finish(), decide(), finish();
      // Lifted here, since the crossing at the end of the round writes a whole file.
      limit_files(RLIM_INFINITY);
      now += 1s;
      finish();

      const std::string there = content(home_ / "received" / "file");
      // The other cases may end either way: a cancellation at a late step can come after the file
      // was saved.
      if (arrives) EXPECT_TRUE(there == sent) << there.size();
      EXPECT_TRUE(there.empty() || there == sent || there == "older");
      EXPECT_LE(received().size(), 1u) << testing::PrintToString(received());
      // An outgoing transfer that is still active would make the owner refuse the next file.
      EXPECT_FALSE(is_active(sender.status().outgoing->phase)) << sender.outgoing();
      // The same two computers go through all rounds, so anything left over from this one would
      // show here.
      expect_crossing("next", 5000);
    }
  }
}

TEST_F(Files, what_has_arrived_is_saved_though_the_session_ends) {
  const std::string path = write("file", 3'000'000);
  ASSERT_EQ(send(path), "done");
  finish();
  ASSERT_EQ(accept("file"), "done");
  while (receiver.incoming() != "verifying") ASSERT_TRUE(step());
  // From here clear_up takes the place of proceed. It is repeated, each time after the result of a
  // save, until it reports that nothing is left to do.
  receiver.handle->session->end();
  while (!receiver.owner.clear_up(now)) receiver.owner.take_saved(wait_for(receiver.owner.saving()));
  EXPECT_TRUE(content(home_ / "received" / "file") == content(path));
  EXPECT_THAT(received(), testing::SizeIs(1));
}

/// Older engines close the channel over a second word.
TEST_F(Files, the_other_side_hears_once_that_its_file_is_saved) {
  ASSERT_EQ(send(write("file", 3001)), "done");
  finish();
  ASSERT_EQ(accept("file"), "done");
  while (receiver.incoming() != "verifying") ASSERT_TRUE(step());
  cut();
  receiver.connect(now);
  // The save ends when the receiver has the new connection and the sender has not. The receiver
  // must keep silent and confirm when the offer comes again, otherwise the sender would hear it
  // twice.
  receiver.owner.take_saved(wait_for(receiver.owner.saving()));
  EXPECT_FALSE(receiver.records.try_take()) << "it will offer the file again";
  sender.connect(now);
  finish();
  EXPECT_THAT(sender.outgoing(), testing::StartsWith("complete"));
}

/// An application that quits may unload the engine then.
TEST_F(Files, the_engine_does_not_end_while_a_file_is_being_saved) {
  auto quitting = std::make_unique<Computer>();
  // This copy outlives the computer and still counts what its owner has begun.
  const async::Unfinished unfinished = quitting->unfinished;
  const Uuid id = Uuid::random();
  const Bytes chunk(3000, 1), whole(1000 * chunk.size(), 1);
  quitting->connect(now);
  quitting->receive(id, file::Offer{whole.size(), "file"}, now);
  ASSERT_EQ(quitting->ask<file_command::AcceptOffer>(now, id, (home_ / "received" / "file").string()), "done");
  for (std::size_t sent = 0; sent < whole.size(); sent += chunk.size()) {
    quitting->receive(id, file::Data{sent, chunk}, now);
    // Nobody reads the answers to the 1000 chunks, so they are thrown away before they fill the
    // queue.
    lose(*quitting);
  }
  quitting->receive(id, file::Digest{sha256(whole)}, now);
  ASSERT_EQ(quitting->incoming(), "verifying");
  // The owner goes away in the middle of the save; what it began has to end by itself within the
  // ten seconds below.
  quitting.reset();
  EXPECT_TRUE(async::Runtime({"quitting"}).spawn(unfinished.done_within(10s)).wait().value());
  for (const auto& open : fs::directory_iterator("/proc/self/fd")) {
    // A descriptor may be closed between the listing and this call. The error code turns that into
    // an empty path where an exception would end the test.
    std::error_code closed;
    EXPECT_THAT(fs::read_symlink(open, closed).string(), testing::Not(testing::HasSubstr("received/")));
  }
}

// Counted in bytes: three chunks of 3000 and one of 1000.
constexpr std::size_t some_chunks = 10'000;

/// Both sides are in the middle of a transfer, and a peer says something that makes no sense.
TEST_F(Files, a_peer_that_breaks_the_rules_is_no_longer_listened_to) {
  const Uuid stranger = Uuid::random();
  const Bytes chunk(3000, 1);
  using Make = std::function<file::Message()>;
  const struct {
    Computer& victim;
    bool about_this_file;
    // Ack{1} ends inside the first chunk, and some_chunks + 3000 is 13'000, which lies beyond the
    // end of a 10'000 byte file.
    Make message;
    const char* complaint;
  } cases[] = {
      {receiver, false, [&] { return file::Data{0, chunk}; }, "Unexpected incoming file bytes"},
      {receiver, false, [] { return file::Digest{}; }, "Unexpected file completion"},
      {receiver, false, [] { return file::Accept{}; }, "Unexpected file acceptance"},
      {receiver, false, [] { return file::Ack{}; }, "Unexpected file acknowledgment"},
      {receiver, false, [] { return file::Confirm{}; }, "Unexpected completed transfer receipt"},
      {receiver, true, [] { return file::Offer{1, "file"}; }, "Changed resumed file metadata"},
      {receiver, true, [] { return file::Offer{some_chunks, "other"}; }, "Changed resumed file metadata"},
      {sender, true, [] { return file::Accept{}; }, "Invalid file resume offset"},
      {sender, true, [] { return file::Ack{1}; }, "File acknowledgment is outside the transmitted window"},
      {sender, true, [] { return file::Ack{some_chunks + 3000}; },
       "File acknowledgment is outside the transmitted window"},
      {sender, true, [] { return file::Confirm{}; }, "The received-file digest does not match"},
  };
  for (const auto& [victim, about_this_file, message, complaint] : cases) {
    SCOPED_TRACE(complaint);
    fs::remove(home_ / "received" / "file");
    ASSERT_EQ(send(write("file", some_chunks)), "done");
    step();
    ASSERT_EQ(accept("file"), "done");
    // The first step above brought the offer; these bring the acceptance and begin the content, so
    // both sides are busy when the message comes.
    for (int steps = 0; steps < 3; ++steps) step();
    victim.receive(about_this_file ? receiver.offered() : stranger, message(), now);
    EXPECT_FALSE(victim.status().connected);
    EXPECT_EQ(victim.status().message,
              std::string(complaint) + ". Renew the connection to resume the same accepted transfer.");
    // The violation costs the connection and not the transfer: a new connection takes up the same
    // file and completes it.
    lose(sender), lose(receiver), connect(), finish();
    EXPECT_THAT(sender.outgoing(), testing::StartsWith("complete"));
  }
  receiver.receive(SecretBytes(100, 7), now);
  EXPECT_THAT(receiver.status().message, testing::StartsWith("invalid, expired or inconsistent file transfer. "));
}

/// Older engines offer at once by a new connection, and once more by the one before when it fails.
TEST_F(Files, a_peer_may_go_back_to_the_connection_before) {
  const Uuid id = Uuid::random();
  const Bytes chunk(3000, 1);
  const file::Offer offer{chunk.size(), "file"};
  receiver.receive(id, offer, now);
  ASSERT_EQ(accept("file"), "done");
  receiver.renew(now);
  receiver.receive(id, offer, now);
  // The older connection repeats the offer while the newer one is still current. It has to count
  // after going back, because the content then follows without a further offer.
  receiver.receive(wire::encode_file_record({id, offer}).value(), now, receiver.older_generation);
  receiver.go_back(now);
  receiver.receive(id, file::Data{0, chunk}, now);
  receiver.receive(id, file::Digest{sha256(chunk)}, now);
  finish();
  EXPECT_THAT(receiver.incoming(), testing::StartsWith("complete"));
}

TEST_F(Files, a_peer_that_breaks_the_rules_while_it_goes_back_is_no_longer_listened_to) {
  ASSERT_EQ(send(write("file", some_chunks)), "done");
  finish();
  renew(sender, receiver);
  receiver.receive(receiver.offered(), file::Offer{some_chunks, "file"}, now);
  const file::Offer changed{1, "file"};
  // The size changes from 10'000 to 1 on the connection that is not current. The violation must
  // not be forgotten when the receiver goes back to it.
  receiver.receive(wire::encode_file_record({receiver.offered(), changed}).value(), now, receiver.older_generation);
  receiver.go_back(now);
  EXPECT_FALSE(receiver.status().connected);
  EXPECT_THAT(receiver.status().message, testing::StartsWith("Changed resumed file metadata"));
}

TEST_F(Files, content_that_does_not_fit_ends_its_transfer_and_no_more) {
  const Bytes chunk(3000, 1);
  // The first message skips the bytes before 3000, and the second declares the file finished
  // before any have come.
  for (const file::Message& message : {file::Message(file::Data{3000, chunk}), file::Message(file::Digest{})}) {
    ASSERT_EQ(send(write("file", some_chunks)), "done");
    step();
    ASSERT_EQ(accept("file"), "done");
    step();
    // The step before took the acceptance to the sender. Its first chunks are dropped here, so the
    // receiver still expects offset 0.
    lose(sender);
    receiver.receive(receiver.offered(), message, now);
    finish();
    EXPECT_EQ(receiver.incoming(), "failed: invalid, expired or inconsistent file transfer");
    EXPECT_EQ(sender.outgoing(), "failed: Remote peer declined or cancelled this transfer");
    EXPECT_THAT(received(), testing::IsEmpty());
  }
  // There was no new connection in between, so the old one must still carry files.
  expect_crossing("next", some_chunks);
}

TEST_F(Files, late_words_about_a_file_that_is_over_do_no_harm) {
  expect_crossing("file", some_chunks);
  const Uuid id = receiver.offered();
  const Bytes chunk(3000, 1);
  const file::Message words[] = {file::Accept{}, file::Data{0, chunk}, file::Digest{}, file::Ack{},
                                 file::Cancel{}, file::Decline{},      file::Confirm{}};
  // The index is a place in the variant, so the numbers below have to follow if the kinds of
  // message are reordered.
  for (const file::Message& word : words) {
    // Each of the two knows the file from its own side.
    const bool for_sender = word.index() == 1 || word.index() == 4 || word.index() == 7;
    (for_sender ? sender : receiver).receive(id, word, now);
  }
  EXPECT_TRUE(sender.status().connected && receiver.status().connected);

  // A sender that missed the confirmation offers again, and the receiver confirms at once without
  // taking the file a second time. The same id with another name breaks the rules.
  receiver.receive(id, file::Offer{some_chunks, "file"}, now);
  const auto answer = receiver.records.try_take()->value();
  EXPECT_TRUE(std::holds_alternative<file::Confirm>(wire::decode_file_record(answer)->message));
  receiver.receive(id, file::Offer{some_chunks, "other"}, now);
  EXPECT_THAT(receiver.status().message, testing::StartsWith("Changed completed file offer"));
}

/// One file at a time, whatever a peer would like.
TEST_F(Files, further_offers_are_declined) {
  ASSERT_EQ(send(write("file", some_chunks)), "done");
  EXPECT_EQ(send(write("second", 1)), "One outgoing file can be transferred at a time");
  finish();
  for (int offers = 0; offers < 1000; ++offers) {
    receiver.receive(Uuid::random(), file::Offer{1, "another"}, now);
    // Each answer is taken at once, so the queue does not fill over the 1000 offers, and the offer
    // that waits stays untouched.
    const auto answer = receiver.records.try_take()->value();
    EXPECT_TRUE(std::holds_alternative<file::Decline>(wire::decode_file_record(answer)->message));
  }
  EXPECT_EQ(accept("file"), "done");
  finish();
  EXPECT_THAT(sender.outgoing(), testing::StartsWith("complete"));
}

TEST_F(Files, patience_depends_on_what_is_awaited) {
  // Looks one second before the deadline and one second after it. For 90 s the clock moves by 89 s
  // and then by 2 s. One computer alone gets a turn, so the other does not notice the time.
  const auto until_late = [&](Computer& computer, auto shown, Duration patience) {
    now += patience - 1s;
    computer.owner.proceed(now);
    EXPECT_THAT(shown(), testing::Not(testing::StartsWith("failed")));
    now += 2s;
    computer.owner.proceed(now);
    EXPECT_EQ(shown(), "failed: The file transfer deadline expired");
  };
  const auto outgoing = [&] { return sender.outgoing(); };
  const auto incoming = [&] { return receiver.incoming(); };
  const auto begin = [&] {
    // Carries over what the round before left behind, such as the word that the transfer has
    // failed, so that a new file can be sent.
    finish();
    ASSERT_EQ(send(write("file", some_chunks)), "done");
    step();
  };
  begin();
  until_late(receiver, incoming, 90s);
  EXPECT_EQ(outgoing(), "waiting");
  begin();
  until_late(sender, outgoing, 90s);

  begin();
  EXPECT_EQ(accept("file"), "done");
  step();
  // Once accepted, a transfer has to keep moving: each side waits 30 s for the other, where a
  // person had 90 s to decide.
  until_late(receiver, incoming, 30s);
  begin();
  EXPECT_EQ(accept("file"), "done");
  step();
  until_late(sender, outgoing, 30s);

  begin();
  EXPECT_EQ(accept("file"), "done");
  while (sender.outgoing() != "verifying") step();
  // All content has been acknowledged, and the other side may need long to check and save it, so
  // the sender waits half an hour.
  until_late(sender, outgoing, 1800s);

  begin();
  EXPECT_EQ(accept("file"), "done");
  for (int steps = 0; steps < 3; ++steps) step();
  cut();
  const Instant offered = now;
  until_late(sender, outgoing, 28'800s);
  // The clock goes back to the moment of the cut, so the receiver's eight hours are measured from
  // there too.
  now = offered;
  until_late(receiver, incoming, 28'800s);
  EXPECT_THAT(received(), testing::IsEmpty());
}

/// With full windows in both directions and nobody who takes the records away, nothing is lost.
TEST_F(Files, cross_both_ways_at_once) {
  ASSERT_EQ(send(write("there", 400'000)), "done");
  ASSERT_EQ(receiver.ask<file_command::SendFile>(now, write("back", 400'000)), "done");
  finish();
  ASSERT_EQ(accept("there"), "done");
  const std::string back = (home_ / "received" / "back").string();
  ASSERT_EQ(sender.ask<file_command::AcceptOffer>(now, sender.offered(), back), "done");
  // Each direction is 400'000 bytes, or 134 chunks. Emptying one queue completely makes the other
  // side queue its answers behind its own content, and an owner that dropped what finds no room
  // would leave a transfer unfinished.
  for (int rounds = 0; rounds < 1000; ++rounds) {
    // Everything that waits in one direction first: that is when the answers pile up.
    for (const auto [from, to] : {std::pair(&sender, &receiver), std::pair(&receiver, &sender)}) {
      while (auto record = from->records.try_take()) to->receive(std::move(**record), now);
    }
  }
  finish();
  for (const Computer* computer : {&sender, &receiver}) {
    EXPECT_THAT(computer->outgoing(), testing::StartsWith("complete"));
    EXPECT_THAT(computer->incoming(), testing::StartsWith("complete"));
  }
}

}  // namespace
}  // namespace zelto::features
