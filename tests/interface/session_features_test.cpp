/*
 * Plays two signed-in computers of one person against local services and checks what a session
 * carries besides pictures: a print job and sound. Programs and servers that the test makes itself
 * stand in for the printer and the sound devices, so the result can be read back as a file or
 * heard as a tone. The computers take their surroundings from environment variables, which
 * therefore have to be set before each one is made. Both tests wait for a first picture before
 * they use the session.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <thread>

#include "platform/linux/pulse_sound.hpp"
#include "platform/scripted/sound_server.hpp"
#include "platform/scripted/virtual_server.hpp"
#include "support/eventually.hpp"
#include "support/local_services.hpp"
#include "support/signed_in_computer.hpp"
#include "support/test_home.hpp"

namespace zelto::test {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

/// A program that a computer has.
void add_program_at(const fs::path& computer, const std::string& name, const std::string& script) {
  fs::create_directories(computer / "programs");
  std::ofstream(computer / "programs" / name) << "#!/bin/sh\n" << script;
  fs::permissions(computer / "programs" / name, fs::perms::owner_all);
}

/// A computer with a printer for those who view it, and one that has a printer of its own.
class SessionPrinting : public TestHome {
  struct Printers {
    // The variable and the spool folder have to exist before the computers start, which is why
    // printers_ is declared ahead of host_ and viewer_.
    explicit Printers(const fs::path& home) : spool(home / "zelto-remote" / "print") {
      ::setenv("ProgramData", home.c_str(), 1);
      fs::create_directories(spool);
      add_program_at(home / "host", "lpstat", "exit 0");
      // Only the viewer's lpstat names a default destination; the one of the host succeeds and
      // prints nothing.
      add_program_at(home / "viewer", "lpstat", "echo 'system default destination: Office'");
      // The paper is a file: lp copies the document named by its first argument there, and the
      // test compares it byte for byte.
      add_program_at(home / "viewer", "lp", fmt::format("cat \"$1\" >'{}'", (home / "paper").string()));
    }
    ~Printers() { ::unsetenv("ProgramData"); }
    const fs::path spool;
  };

protected:
  const Printers printers_{home_};
  LocalServices services_;
  platform::VirtualServer screen_;
  SignedInComputer host_{home_ / "host", "Workshop", "pia@example.com", screen_.display()};
  SignedInComputer viewer_{home_ / "viewer", "Laptop", "pia@example.com"};
};

TEST_F(SessionPrinting, brings_a_document_from_one_computer_to_the_paper_of_another) {
  const std::string session = agree_to_session(viewer_, host_).id;
  ASSERT_TRUE(viewer_.next_picture(session, 20s));
  std::this_thread::sleep_for(1s);  // what was printed before the session is deleted
  const std::string document = "%PDF-1.7 " + std::string(200'000, 'x');
  // The job is written under another name and then renamed, so job.pdf appears with its whole
  // content and cannot be picked up half written.
  std::ofstream(printers_.spool / "new") << document;
  fs::rename(printers_.spool / "new", printers_.spool / "job.pdf");

  json::Value jobs;
  const Instant end = SteadyClock::now() + 20s;
  do {
    jobs = viewer_.status()["sessions"].array()->front()["print_jobs"];
  } while (jobs.array()->empty() && SteadyClock::now() < end);
  // The wait above also ends after 20 seconds without a job, so this stops the test before front()
  // would be called on an empty array.
  ASSERT_EQ(jobs.array()->size(), 1u);
  const json::Value answer =
      viewer_.call("print_job", json::object({{"path", jobs.array()->front()}, {"open", false}}));
  EXPECT_EQ(answer.text(), "printed");
  EXPECT_EQ(content(home_ / "paper"), document);
}

/// Two people, each with loudspeakers and a microphone, into which they hum different tones.
class SessionSound : public TestHome {
protected:
  static constexpr int host_hum = 500, viewer_hum = 900;

  // The variable belongs to the whole test process and the next call overwrites it, so it is set
  // right before the computer that shall use this sound server is made.
  SignedInComputer open(const platform::SoundServer& sound, const char* name, const std::string& display = "") {
    ::setenv("PULSE_SERVER", sound.address().c_str(), 1);
    return {home_ / name, name, "pia@example.com", display};
  }

  static platform::SoundDevices::Open listen(const platform::SoundServer& sound,
                                             const std::shared_ptr<platform::Ear>& ear) {
    return platform::PulseSound(sound.address()).open_own_sound(ear, 5s);
  }

  bool ask(const std::string& session, const char* action) {
    return viewer_.input(session, json::object({{"kind", "action"}, {"name", action}}));
  }

  LocalServices services_;
  platform::VirtualServer screen_;
  // The tones differ, so an ear can tell whose microphone it hears: 500 comes from the host and
  // 900 from the viewer.
  const platform::SoundServer at_host_{home_ / "host-sound", {.microphone_tone = host_hum}};
  const platform::SoundServer at_viewer_{home_ / "viewer-sound", {.microphone_tone = viewer_hum}};
  SignedInComputer host_ = open(at_host_, "Workshop", screen_.display());
  SignedInComputer viewer_ = open(at_viewer_, "Laptop");
};

TEST_F(SessionSound, lets_people_hear_the_other_computer_and_each_other) {
  const auto viewers_ear = std::make_shared<platform::Ear>(), hosts_ear = std::make_shared<platform::Ear>();
  auto at_viewer = listen(at_viewer_, viewers_ear), at_host = listen(at_host_, hosts_ear);
  const std::string session = agree_to_session(viewer_, host_).id;
  ASSERT_TRUE(viewer_.next_picture(session, 20s));

  const auto tone = std::make_shared<platform::Tone>(700);
  // The loudspeakers of the host play 700, which is neither hum, so hearing it at the viewer
  // proves that the computer's sound travels and not a voice.
  auto playing = platform::PulseSound(at_host_.address()).open_loudspeakers(tone, 5s);
  tone->start();
  EXPECT_TRUE(viewers_ear->hears(700));
  playing.reset();

  // The computer's sound goes off before the voices are checked, so that the hums have to arrive
  // by way of the voice connection.
  EXPECT_TRUE(ask(session, "sound:off"));
  EXPECT_TRUE(ask(session, "voice:on"));
  EXPECT_TRUE(viewers_ear->hears(host_hum));
  EXPECT_TRUE(hosts_ear->hears(viewer_hum));

  // The test's own ears are closed first, so they cannot be among the listeners counted below.
  at_viewer.reset();
  at_host.reset();
  viewer_.call("remote_close", json::object({{"session", session}}));
  host_.reach("ready");
  EXPECT_TRUE(eventually([&] { return at_host_.listeners() + at_viewer_.listeners() == 0; }));
}

}  // namespace
}  // namespace zelto::test
