/*
 * Sends the file commands by name with JSON arguments and compares the exact text that comes back.
 * The fixture opens one active session and gives it a consent id, by which the commands address
 * it. Two things are arranged apart from that: the permission on the session entry, and the owner
 * that the registry starts for the same session object. One test meets the refusals while these
 * pieces appear and vanish again. The other attaches a transport, starts and cancels a file going
 * out, and accepts one coming in.
 */
#include <fmt/format.h>

#include <fstream>

#include "engine/engine_test.hpp"
#include "features/files/file_owner_registry.hpp"
#include "features/files/record_output.hpp"
#include "support/own_home.hpp"

namespace zelto::engine {
namespace {

class FileCommands : public TestEngine {
protected:
  FileCommands() {
    const Uuid id = open_active_session();
    // open_active_session() sets no consent, so it is added here. The session object is kept as
    // well, because the registry needs it to start an owner and a test ends it later.
    change([&](EngineSharedState& shared) {
      SessionEntry& entry = *find_session_entry(shared.sessions, id);
      entry.consent = consent_;
      session_ = entry.link.session;
    });
  }

  void allow_files(bool allowed = true) {
    change([&](EngineSharedState& shared) { find_session_by_consent_id(shared.sessions, consent_)->files = allowed; });
  }

  // `more` goes straight behind the consent, so it has to bring its own leading comma, as path()
  // and id() do.
  std::string ask(const char* name, const std::string& more = "") const {
    return call(name, fmt::format(R"({{"consent":"{}"{}}})", consent_.text(), more).c_str()).second;
  }
  static std::string path(const std::string& path) { return fmt::format(R"(,"path":"{}")", path); }
  static std::string id(const Uuid& id) { return fmt::format(R"(,"id":"{}")", id.text()); }

  const test::OwnHome home_;
  const Uuid consent_ = Uuid::random();
  std::shared_ptr<session::Session> session_;
};

TEST_F(FileCommands, say_why_no_file_can_cross) {
  const std::string file = path("/etc/hostname");
  EXPECT_EQ(ask("remote_file_send"), "The host has not granted active file transfer permission");
  allow_files();
  // Permission alone is not enough: no owner runs for this session yet, and the sentence changes
  // accordingly.
  EXPECT_EQ(ask("remote_file_send", file), "File permission is not active");
  const auto owners = core().part<features::FileOwnerRegistry>();
  owners->start_file_owner(session_);
  EXPECT_EQ(ask("remote_file_send", file), "Wait for the encrypted file channel");
  // No transfer or offer was ever made here. An unknown id gets the same sentence as one whose
  // transfer is over.
  EXPECT_EQ(ask("remote_file_cancel", id(Uuid::random())), "This transfer is already finished");
  EXPECT_EQ(ask("remote_file_pending", id(Uuid::random())), "This offer is no longer waiting");
  EXPECT_EQ(ask("remote_file_accept"), "Missing or invalid argument: id");
  allow_files(false);
  EXPECT_EQ(ask("remote_file_status"), "The host has not granted active file transfer permission");
  allow_files();
  // The permission is granted again before this, so the refusal that follows comes from the ended
  // session. Either of two sentences will do.
  session_->end();
  EXPECT_THAT(ask("remote_file_status"),
              testing::AnyOf("File transfer permission has expired", "File permission is not active"));
}

TEST_F(FileCommands, bring_a_file_on_its_way_and_take_one) {
  allow_files();
  const auto owner = core().part<features::FileOwnerRegistry>()->start_file_owner(session_);
  auto transport = owner->attach_file_transport();
  while (!owner->file_transfer_status().connected) std::this_thread::yield();
  EXPECT_EQ(ask("remote_file_status"),
            R"({"connected":true,"incoming":null,"outgoing":null,"message":"Encrypted file channel connected"})");

  const std::string file = (home_.folder() / "file").string();
  std::ofstream(file) << "content";
  EXPECT_EQ(ask("remote_file_send", path("file")), "Choose a file to send");
  // A folder and an entry of /proc share one sentence, whereas the relative path above is already
  // refused as no choice at all.
  for (const std::string& other : {home_.folder().string(), std::string("/proc/self/status")}) {
    EXPECT_EQ(ask("remote_file_send", path(other)), "Choose a regular file with a supported name, up to 16 GiB");
  }
  EXPECT_EQ(ask("remote_file_send", path(file)), "null");
  // Nothing takes the first file off the transport, so it is still outgoing and holds the single
  // place.
  EXPECT_EQ(ask("remote_file_send", path(file)), "One outgoing file can be transferred at a time");
  const Uuid sent = owner->file_transfer_status().outgoing->id;
  // The answer does not wait for the transfer to end, so the phase is polled before the message is
  // read.
  EXPECT_EQ(ask("remote_file_cancel", id(sent)), "null");
  while (is_active(owner->file_transfer_status().outgoing->phase)) std::this_thread::yield();
  EXPECT_EQ(owner->file_transfer_status().outgoing->message, "Cancelled locally");

  const Uuid offered = Uuid::random();
  // Plays an offer from the other side: the record is encoded as on the wire and carries the
  // generation of the attached transport.
  owner->send_file_owner_command(features::file_command::RecordReceived{
      *wire::encode_file_record({offered, wire::file::Offer{0, "report.pdf"}}), transport.generation});
  while (!owner->file_transfer_status().incoming) std::this_thread::yield();
  EXPECT_EQ(ask("remote_file_pending", id(offered)), "\"report.pdf\"");
  EXPECT_EQ(ask("remote_file_accept", id(offered) + path("report.pdf")), "Choose where to save the received file");
  // This file was written above as the one to send, so it exists and must not be replaced. A free
  // name is then accepted, which uses up the offer.
  EXPECT_EQ(ask("remote_file_accept", id(offered) + path(file)),
            "Choose a new destination filename; existing files are preserved");
  EXPECT_EQ(ask("remote_file_accept", id(offered) + path(file + "2")), "null");
  EXPECT_EQ(ask("remote_file_accept", id(offered) + path(file + "3")), "This offer is no longer waiting");
}

}  // namespace
}  // namespace zelto::engine
