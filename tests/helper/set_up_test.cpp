/*
 * Runs shell lines with the helper program on a computer of the test's own and compares what they
 * say, and the files they leave, with exact expectations. The fixture installs the program, enters
 * a token in the local services and puts the same token into a file there; each test goes on from
 * that state. Since run joins the failure code, output and errors in one string, an empty string
 * means that a line succeeded in silence.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "base/deployment.hpp"
#include "base/encoding.hpp"
#include "support/local_services.hpp"
#include "support/own_computer.hpp"
#include "support/test_home.hpp"

// What the helper program's set-up commands say, and what they leave on a computer.
namespace zelto::test {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using testing::HasSubstr;

class SetUp : public TestHome {
protected:
  SetUp() {
    computer_.put_program(ZELTO_HELPER, "/usr/bin/zelto-remote-helper");
    // The token admits one computer only. Enrolling again with it can work only where the service
    // recognises the computer.
    services_.control("add", json::read<json::Value>(R"({"table":"rollout_tokens","rows":[
      {"id":"10000000-0000-4000-8000-000000000001","client":"c0000000-0000-4000-8000-000000000001","max_uses":1,
       "uses":0,"expires_at":"2100-01-01T00:00:00Z","revoked_at":null}]})"));
    std::ofstream(file("root/token")) << token_ << '\n';
    fs::permissions(file("root/token"), fs::perms(0600));
  }

  // The path must not begin with a slash: joining an absolute path would drop the computer's root
  // and lead to the real file system.
  fs::path file(const std::string& path) const { return computer_.root() / path; }

  /// What a line of a shell says there, after the code with which it failed.
  std::string run(const std::string& line) const {
    const platform::ProgramRun run = computer_.run({"sh", "-c", line}, 60s);
    // A refusal reads "2 Invalid settings\n", a silent failure with code 1 reads "1 ", and a run
    // without an exit code begins with -1.
    return (run.exit_code == 0 ? "" : fmt::format("{} ", run.exit_code.value_or(-1))) + run.output + run.errors;
  }

  /// Rights, owner and name of each file.
  std::string list(const std::string& folder) const {
    // The shell's `*` leaves out names that begin with a dot, so hidden files do not show in the
    // list; `.` adds the folder itself.
    return run(fmt::format("cd {} && LC_ALL=C stat -c '%A %U %n' . *", folder));
  }

  /// The number under which the computer is known, if it is set up.
  std::uint64_t number() const {
    const std::string text = content(file("var/lib/zelto-remote/signin-host.json"));
    // 0 cannot be mistaken for a real number, since the helper refuses even 99999999 as a
    // connection id.
    return text.empty() ? 0 : json::from_value<std::uint64_t>(json::read<json::Value>(text)["connection_id"]);
  }

  // The id of the row above without its hyphens, after the prefix of the deployment.
  const std::string token_ = deployment().token_prefix + "10000000000040008000000000000001";
  // The token comes in on standard input, because the helper refuses it on the command line.
  const std::string enroll_ = "zelto-remote-helper --signin-enroll </root/token";
  LocalServices services_;
  OwnComputer computer_{home_ / "computer"};
};

// The JSON travels as hex, so the shell needs no quoting. Neither argument is escaped: settings
// must be JSON, and the name must be free of quotes and backslashes.
std::string install(std::string_view settings, std::string_view name = "Desk") {
  return "zelto-remote-helper --signin-install " +
         to_hex(as_bytes(fmt::format(R"({{"settings":{},"name":"{}"}})", settings, name)));
}

TEST_F(SetUp, says_what_it_refuses_and_turns_nothing_on) {
  // Valid with an id such as 100000000 and generation 1, so that each case below spoils one thing.
  // The digits 1, 2 and 3 complete the three identifiers.
  const auto settings = [](std::string_view id, std::string_view generation, std::string_view more = "") {
    return fmt::format(R"({{"version":1,"device":"{0}1","profile":"{0}2","tenant":"{0}3","connection_id":{1},)"
                       R"("generation":{2},"control":true{3}}})",
                       "10000000-0000-4000-8000-00000000000", id, generation, more);
  };
  const std::string invalid = "2 Invalid settings\n";
  const std::string missing_token =
      "2 The deploy token is missing: set ZELTO_DEPLOY_TOKEN or pipe the token in on standard input\n";
  const std::string invalid_token = "2 The deploy token is missing or invalid\n";
  const std::string on_command_line =
      "2 The deploy token is not accepted on the command line (other users could read it in the process list). Set "
      "ZELTO_DEPLOY_TOKEN or pipe the token in: printf '%s\\n' \"$TOKEN\" | zelto-remote --signin-enroll\n";
  const std::string helper = "zelto-remote-helper ";
  // Each shell line stands with its whole answer. The hex cases have an odd digit count, a wrong
  // letter and too great a length; 9223372036854775808 is one more than a signed 64-bit number
  // holds. The line with `script` gives the helper a terminal as its input and writes the code 2
  // itself. A token with one digit too many still reaches the service, which refuses it, while a
  // shortened one is turned down before.
  const std::pair<std::string, std::string> cases[] = {
      {helper + "--signin-", "2 Unknown sign-in screen command\n"},
      {helper + "--signin-update", "2 Sign-in screen access is not turned on\n"},
      {helper + "--signin-install", "2 Missing settings\n"},
      {helper + "--signin-install 7b7d7d7", invalid},
      {helper + "--signin-install 7x", invalid},
      {helper + "--signin-install " + std::string(8194, '0'), invalid},
      {install(settings("99999999", "1")), invalid},
      {install(settings("100000000", "0")), invalid},
      {install(settings("100000000", "9223372036854775808")), invalid},
      {install(settings("100000000", "1", R"(,"note":1)")), invalid},
      {install(settings("100000000", "1"), std::string(201, 'a')), invalid},
      {helper + "--signin-enroll </dev/null", missing_token},
      {"echo ' ' | " + helper + "--signin-enroll", missing_token},
      {"script -qec 'zelto-remote-helper --signin-enroll 2>/root/said' /dev/null </dev/null; cat /root/said; exit 2",
       missing_token},
      {helper + "--signin-enroll " + token_, on_command_line},
      {"ZELTO_DEPLOY_TOKEN=" + token_ + " " + helper + "--signin-enroll " + token_, on_command_line},
      {"ZELTO_DEPLOY_TOKEN=" + token_ + ". " + helper + "--signin-enroll", invalid_token},
      {"echo " + token_.substr(0, 19) + " | " + helper + "--signin-enroll", invalid_token},
      {"echo " + token_ + "2 | " + helper + "--signin-enroll",
       "2 The deploy link was refused or the service could not be reached. Check that the link is not expired, revoked "
       "or used up and that the company is within its device limit, then run the command again.\n"},
      {helper + "--signin-remove", ""},
      {helper + "--signin-provision", ""},
  };
  for (const auto& [line, said] : cases) EXPECT_EQ(run(line), said) << line;
  // Looked at after all the cases, so anything that one of them left behind would show: there are
  // no settings among the files.
  EXPECT_EQ(list("/var/lib/zelto-remote"),
            "drwxr-xr-x root .\n"
            "-rw------- root machine-identity-v1.dpapi\n"
            "-rw-r--r-- root machine-identity.pub\n"
            "-rw------- root machine.key\n"
            "-rw------- root set-up.lock\n");
  EXPECT_EQ(content(file("var/lib/zelto-remote/machine-identity.pub")).size(), 64u);
  EXPECT_FALSE(fs::exists(file("etc/systemd/system/ZeltoRemoteSignIn.service")));
}

TEST_F(SetUp, leaves_what_others_may_read_and_takes_back_what_it_brought) {
  // Somebody else on the computer reads whatever can be read.
  run("setsid --fork setpriv --reuid 65534 --regid 65534 --clear-groups sh -c "
      "'while :; do cat /var/lib/zelto-remote/.[!.]* /var/lib/zelto-remote/*; done >/tmp/seen 2>/dev/null'");
  std::ofstream(file("etc/environment")) << "no_proxy=example.com\n";  // where all programs learn of proxies
  // This umask would hide every new file from others, yet the list below wants some readable, so
  // the helper has to set the rights itself.
  ASSERT_EQ(run("umask 077; " + enroll_), "");
  const std::uint64_t known = number();
  EXPECT_EQ(content(file("var/lib/zelto-remote/rollout-result.txt")), fmt::format("Remote ID {}\n", known));
  // These files belong to the running service and may or may not be there yet; the list would
  // otherwise depend on timing.
  EXPECT_EQ(run("cd /var/lib/zelto-remote; rm -f signin-host.log* session-active.json"), "");
  EXPECT_EQ(list("/var/lib/zelto-remote"),
            "drwxr-xr-x root .\n"
            "-rw------- root machine-identity-v1.dpapi\n"
            "-rw-r--r-- root machine-identity.pub\n"
            "-rw------- root machine.key\n"
            "-rw-r--r-- root rollout-result.txt\n"
            "-rw-r--r-- root sas-policy-set\n"
            "-rw------- root set-up.lock\n"
            "-rw-r--r-- root signin-host-status.json\n"
            "-rw------- root signin-host.json\n");
  EXPECT_EQ(list("/opt/zelto-remote-signin"), "drwxr-xr-x root .\n-rwxr-xr-x root zelto-remote-signin\n");
  const std::string seen = content(file("tmp/seen"));
  // Shows that the reader in the background did work; without this the two absences below would
  // prove nothing. As it reads in a loop, it can also catch a file that is open to others only for
  // a moment.
  EXPECT_THAT(seen, HasSubstr("Remote ID"));
  EXPECT_EQ(seen.find("profile"), seen.npos) << "settings of the host";
  EXPECT_EQ(seen.find(content(file("var/lib/zelto-remote/machine.key"))), seen.npos);

  // This time the token comes through the environment, with nothing on standard input.
  EXPECT_EQ(run("ZELTO_DEPLOY_TOKEN=$(cat /root/token) zelto-remote-helper --signin-enroll </dev/null"), "");
  EXPECT_EQ(number(), known) << "the token lets one computer in, and that is known already";

  // A disk on which a second copy of the program finds no room.
  const auto room = fs::file_size(ZELTO_HELPER) * 3 / 2;
  // The small file system has room for one and a half programs. It is mounted over the program's
  // folder, and a copy of the present program is put back into it.
  ASSERT_EQ(run(fmt::format("cd /opt && cp -a zelto-remote-signin /root/ && mount -t tmpfs -o size={},mode=755 none "
                            "zelto-remote-signin && cp -a /root/zelto-remote-signin/* zelto-remote-signin/",
                            room)),
            "");
  // The `$` keeps the shell that runs this line from being found, as its own command line goes on
  // after the pattern.
  const std::string service = "pgrep -f -- '--signin-service$'";
  const std::string runs = run(service);
  // The service must have taken over the line written to /etc/environment before the set-up.
  EXPECT_EQ(run("tr '\\0' '\\n' </proc/$(" + service + ")/environ | grep no_proxy"), "no_proxy=example.com\n");
  EXPECT_EQ(run("zelto-remote-helper --signin-update"), "2 Cannot update the sign-in screen program\n");
  EXPECT_EQ(run(service), runs) << "the old program serves on";
  // A failed update leaves no partial copy beside the program. Unmounting brings back the original
  // folder for the next update.
  EXPECT_EQ(run("ls -A /opt/zelto-remote-signin; umount /opt/zelto-remote-signin"), "zelto-remote-signin\n");
  // The update also has to manage without the unit file, and the new process number shows that the
  // service was started afresh.
  EXPECT_EQ(run("rm /etc/systemd/system/ZeltoRemoteSignIn.service; zelto-remote-helper --signin-update"), "");
  EXPECT_NE(run(service), runs);

  // The file is made by hand so that the removal surely has one to take away; it is missing from
  // the list below.
  EXPECT_EQ(run("touch /var/lib/zelto-remote/session-active.json; zelto-remote-helper --signin-remove"), "");
  EXPECT_EQ(run(service), "1 ");
  // The code 2 comes from the last `ls`, which finds neither the program's folder nor any policy.
  // The identity, the key, the result and the lock stay.
  EXPECT_EQ(run("cd /var/lib/zelto-remote; rm -f signin-host.log*; ls; ls -d /opt/zelto-remote-signin "
                "/etc/zelto-remote/* 2>/dev/null"),
            "2 machine-identity-v1.dpapi\nmachine-identity.pub\nmachine.key\nrollout-result.txt\nset-up.lock\n");
}

TEST_F(SetUp, leaves_a_policy_alone_that_was_there_before) {
  // The policy exists before the set-up, so the removal must leave both the file and its value.
  // With umask 0, nothing but the helper's own care keeps its files from being writable by all,
  // which the search at the end checks.
  ASSERT_EQ(run("mkdir /etc/zelto-remote; echo 0 >/etc/zelto-remote/SoftwareSASGeneration; umask 0; " + enroll_), "");
  ASSERT_EQ(run("zelto-remote-helper --signin-remove; cat /etc/zelto-remote/SoftwareSASGeneration"), "0\n");
  EXPECT_EQ(run("find /var/lib/zelto-remote -perm /022"), "");
}

TEST_F(SetUp, comes_to_its_end_when_it_is_run_again_after_it_was_killed) {
  const std::string remove = "zelto-remote-helper --signin-remove";
  // Each command is killed and then repeated from the state that `before` sets up; is_on tells
  // whether the computer must be enrolled at the end.
  const struct {
    std::string before, command;
    bool is_on;
  } cases[] = {{"rm -rf /var/lib/zelto-remote", "zelto-remote-helper --signin-provision", false},
               {remove, enroll_, true},
               {"true", "zelto-remote-helper --signin-update", true},
               {enroll_, remove, false}};
  for (const auto& [before, command, is_on] : cases) {
    // Kills after 2, 5, 11, 23, 47, 95, 191 and 383 ms, to hit early steps closely and late ones
    // too.
    for (int milliseconds = 2; milliseconds < 400; milliseconds = 2 * milliseconds + 1) {
      ASSERT_EQ(run(before), "");
      // The answer is not checked, because the command may be killed or may finish first. Only the
      // second run has to succeed.
      run(fmt::format("timeout -s KILL {}e-3 {}", milliseconds, command));
      ASSERT_EQ(run(command), "") << milliseconds;
      ASSERT_EQ(number() != 0, is_on) << milliseconds;
    }
  }
  // The last case ends with a removal, so nothing may be left; the "1 " is pgrep finding no
  // service.
  EXPECT_EQ(run("ls -d /opt/zelto-remote-signin /etc/zelto-remote/* 2>/dev/null; pgrep -f -- '--signin-service$'"),
            "1 ");
}

TEST_F(SetUp, lets_nobody_in_again_after_a_removal_that_was_stopped_half_way) {
  ASSERT_EQ(run(enroll_), "");
  // This systemctl kills the process that calls it, so the helper dies at its first call.
  run("cd /usr/local/sbin && printf '#!/bin/sh\\nkill -KILL $PPID' >systemctl && chmod +x systemctl");
  // 137 is 128 plus 9, the number of the KILL signal.
  EXPECT_EQ(run("PATH=/usr/local/sbin:$PATH zelto-remote-helper --signin-remove"), "137 Killed\n");
  // The settings must therefore be gone before the removal first calls systemctl; otherwise an
  // update could turn access on again.
  EXPECT_EQ(run("zelto-remote-helper --signin-update"), "2 Sign-in screen access is not turned on\n");
  EXPECT_EQ(run("zelto-remote-helper --signin-remove; pgrep -f -- '--signin-service$'"), "1 ");
}

TEST_F(SetUp, keeps_the_token_to_itself) {
  // The service takes the request but does not answer, which holds the helper in the middle of its
  // work while the test looks around.
  services_.spoil("/rest/v1/rpc/remote_enroll_with_token", R"({"silent":true})");
  // With `exec` the helper takes the shell's place and starts with the token in its environment,
  // where the search below must no longer find it.
  platform::WatchedProgram set_up(
      computer_.inside({"sh", "-c",
                        "read -r ZELTO_DEPLOY_TOKEN </root/token; export ZELTO_DEPLOY_TOKEN; "
                        "exec zelto-remote-helper --signin-enroll"}));
  // Waits up to 10 s for the request, by which time the helper has read the token.
  for (int look = 0; look < 1000 && services_.requests().empty(); ++look) std::this_thread::sleep_for(10ms);
  // A counter-check: here the token is put into grep's own environment and must be found, so the
  // search below is able to find one. The pattern is read from the file and so stays off the
  // command line.
  EXPECT_EQ(run("A=$(cat /root/token) grep -lsaf /root/token /proc/self/environ"), "/proc/self/environ\n");
  EXPECT_EQ(run("grep -lrsaf /root/token /proc/[0-9]*/environ /proc/[0-9]*/cmdline /var/lib /var/log /tmp /run /etc"),
            "1 ");
  // Without an answer the helper must give up by itself with code 2.
  EXPECT_EQ(set_up.wait(20s), 2);
}

TEST_F(SetUp, brings_a_printer_whose_documents_belong_to_those_who_print) {
  // The full path is needed, because PATH leads nowhere and the helper is meant to find no other
  // programs.
  EXPECT_EQ(run("umask 077; PATH=/nowhere /usr/bin/zelto-remote-helper --printer-install"),
            "2 Windows PowerShell could not be started\n");
  EXPECT_EQ(run("zelto-remote-helper --printer-install"), "2 The printer could not be changed\n") << "nothing prints";
  // Asks until the print service answers; the 60 s limit of run ends the wait if it never does.
  ASSERT_EQ(run("mkdir -p /run/cups; cupsd; until lpstat -r >/dev/null; do sleep 0.1; done"), "");
  // Installing twice must succeed like installing once; the removal below is held to the same.
  ASSERT_EQ(run("zelto-remote-helper --printer-install && zelto-remote-helper --printer-install"), "");

  const std::string document = "/var/lib/zelto-remote/print/job.pdf";
  const std::string as_daemon = "setpriv --reuid daemon --regid daemon --clear-groups ";
  // Prints as the user daemon, but `-U` can give another name for the owner of the job.
  const auto print = [&](const std::string& text, const std::string& name = "daemon") {
    return run(fmt::format("echo {} | {} lp -U {} -d Zelto_Remote_Printer", text, as_daemon, name));
  };
  // Waits up to 20 s, 200 times 0.1 s, and goes on even if no document came, so that the next
  // command reports its absence.
  const std::string wait = fmt::format("for i in $(seq 200); do [ -e {} ] && break; sleep 0.1; done; ", document);
  print("nothing", "nobody-here");  // ends with that document, and not with the printer
  print("first");
  EXPECT_EQ(run(wait + "stat -c '%A %U' " + document + "; " + as_daemon + "head -c 4 " + document),
            "-rw------- daemon\n%PDF");
  const std::string first = content(file(document.substr(1)));
  print("second");
  // That nothing changes cannot be waited for, so the second document gets 2 s in which it could
  // do harm.
  std::this_thread::sleep_for(2s);
  EXPECT_EQ(content(file(document.substr(1))), first) << "a document that waits is never replaced";
  // Once the first document is taken away, the second moves into its place.
  EXPECT_EQ(run("rm " + document + "; " + wait + "stat -c %U " + document), "daemon\n");

  // Provisioning must not take the waiting document from its owner.
  EXPECT_EQ(run("zelto-remote-helper --signin-provision; stat -c %U " + document), "daemon\n");
  EXPECT_EQ(run("zelto-remote-helper --printer-remove && zelto-remote-helper --printer-remove"), "");
  EXPECT_THAT(run("lpstat -p Zelto_Remote_Printer"), HasSubstr("1 "));
  // The removal also takes away the folder with the document still waiting in it.
  EXPECT_EQ(run("ls /usr/lib/cups/backend/zelto-remote /var/lib/zelto-remote/print 2>/dev/null"), "2 ");
}

}  // namespace
}  // namespace zelto::test
