#include <gtest/gtest.h>

#include <fmt/format.h>

#include "base/error.hpp"
#include "platform/log.hpp"
#include "support/test_home.hpp"
#include "upkeep/agent_commands.hpp"
#include "upkeep/approved_scripts.hpp"
#include "upkeep/device_health.hpp"
#include "upkeep/script_run.hpp"

namespace zelto::upkeep {
namespace {

class Scripts : public test::TestHome {
protected:
  static std::string log() { return content(*platform::log_folder_path() / "zelto-remote.log"); }
};

TEST_F(Scripts, output_is_joined_cut_and_trimmed) {
  const std::string long_text(40'000, 'x');
  const struct {
    std::string script;
    std::int32_t exit_code;
    std::string output;
  } cases[] = {
      {"printf ' a'; echo b >&2; exit 7", 7, "a\nb"},
      {"echo a; echo b >&2", 0, "a\nb"},
      {"echo b >&2", 0, "b"},
      {"printf 'a\\377b'", 0,
       "a\xef\xbf\xbd"
       "b"},
      {"head -c 32767 /dev/zero | tr '\\0' x; printf 'ä'; echo no >&2", 0,
       long_text.substr(0, 32'767) + "\xef\xbf\xbd"},
      {"head -c 3000000 /dev/zero | tr '\\0' x >&2", 0, long_text.substr(0, 32'768)},
  };
  for (const auto& [script, exit_code, output] : cases) {
    const ScriptRun run = run_script(script);
    EXPECT_EQ(run.exit_code, exit_code) << script;
    EXPECT_TRUE(run.output == output) << script << "\n" << run.output.size();
  }
}

TEST_F(Scripts, each_of_the_catalogue_runs_here_and_is_logged) {
  add_program("resolvectl", "echo \"$1\" > \"$0.seen\"");
  for (const ApprovedScript& script : approved_script_catalogue()) {
    const ApprovedScriptRun run = run_approved_script_by_id(script.id);
    EXPECT_EQ(run.exit_code, 0) << script.id << ": " << run.output;
    EXPECT_EQ(run.name, script.name);
    EXPECT_FALSE(run.output.empty()) << script.id;
    EXPECT_NE(log().find(fmt::format("[script_audit] ran id={} exit=0 duration_ms={}\n", run.id, run.duration_ms)),
              std::string::npos);
  }
  EXPECT_EQ(content(home_ / "programs" / "resolvectl.seen"), "flush-caches\n");
}

TEST_F(Scripts, the_network_is_told_also_while_the_name_service_is_silent) {
  const std::pair<const char*, const char*> cases[] = {
      {"sleep 60", "none"}, {"sleep 6; echo 192.0.2.1", "192.0.2.1"},  // the first of two name servers is silent
  };
  for (const auto& [getent, told] : cases) {
    add_program("getent", getent);
    const ApprovedScriptRun run = run_approved_script_by_id("network_check");
    EXPECT_EQ(run.exit_code, 0) << run.output;
    EXPECT_TRUE(run.output.starts_with("Addresses:") && run.output.ends_with(told)) << run.output;
  }
}

TEST_F(Scripts, nothing_else_runs) {
  for (const std::string id : {"System_Info", "", "system_info; reboot", "device_health"}) {
    try {
      run_approved_script_by_id(id);
      ADD_FAILURE() << id;
    } catch (const EngineError& error) {
      EXPECT_EQ(error.what(), fmt::format("Unknown or unapproved script '{}'", id));
    }
  }
  EXPECT_NE(log().find("[script_audit] refused unknown script id=System_Info\n"), std::string::npos);
}

TEST_F(Scripts, health_is_read_also_when_the_computer_tells_little) {
  ::setenv("COMPUTERNAME", "a \"b\" \\ c\n", 1);
  ::setenv("LD_PRELOAD", "/missing.so", 1);  // of which each program complains
  const DeviceHealth health = collect_device_health();
  EXPECT_TRUE(collect_inventory(false));
  ::unsetenv("LD_PRELOAD");
  ::unsetenv("COMPUTERNAME");
  EXPECT_EQ(health.name, R"(a "b" \ c)");
  EXPECT_FALSE(health.os.empty());
  EXPECT_GT(health.ram_gb + health.disk_total_gb, 0u);
  EXPECT_EQ(health.last_boot.size(), std::string_view("2026-01-31 09:05").size());

  for (const char* tool : {"uname", "id", "df", "date", "sed", "cat"}) add_program(tool, "exit 1");
  const DeviceHealth little = collect_device_health();
  EXPECT_EQ(little.user + little.last_boot + little.model, "");
  EXPECT_EQ(little.disk_total_gb, 0u);
}

TEST_F(Scripts, health_names_who_sits_there) {
  add_program("id", "[ $1 = -u ] && echo $ID || echo runner");
  add_program("loginctl", R"(case "$*" in *ActiveSession) echo 7;; *" 7 -P Class") echo $CLASS;; *) echo max;; esac)");
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"1000", "user", "runner"}, {"0", "user", "max"}, {"0", "greeter", ""}};
  for (const auto& [id, session_class, user] : cases) {
    ::setenv("ID", id, 1);
    ::setenv("CLASS", session_class, 1);
    EXPECT_EQ(collect_device_health().user, user) << id << session_class;
  }
}

TEST(DeviceHealthText, one_wrong_member_refuses_all) {
  EXPECT_EQ(decode_device_health(R"({"name":"a","other":null} )").name, "a");
  for (const char* text :
       {R"({"user":null})", R"({"ram_gb":7.5})", R"({"ram_gb":-1})", R"({"os":"a","os":"b"})", "{} x"}) {
    try {
      decode_device_health(text);
      ADD_FAILURE() << text;
    } catch (const EngineError& error) {
      EXPECT_TRUE(std::string_view(error.what()).starts_with("Invalid health JSON: ")) << error.what();
    }
  }
}

}  // namespace
}  // namespace zelto::upkeep
