#include <gtest/gtest.h>

#include <arpa/inet.h>
#include <fmt/format.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <sched.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <array>
#include <regex>
#include <thread>
#include <vector>

#include "interface.hpp"
#include "support/processes.hpp"

// What the engine keeps on the computer, as applications reach it.
namespace zelto::test {
namespace {

namespace fs = std::filesystem;

using TwoApplications = TestHome;

/// Comes before the others, since the new processes would miss the threads that the library keeps from earlier work.
TEST_F(TwoApplications, that_make_the_identity_at_once_agree_on_one) {
  for (int round = 0; round < 100; ++round) {
    const auto codes = run_processes(2, [&](int process) {
      ZeltoEngine* engine = nullptr;
      Text answer;
      if (zelto_engine_new((home_ / "data").c_str(), &engine, nullptr) != 0) return 2;
      const int code = zelto_engine_call(engine, "open_device_identity", R"({"create":true})", &answer);
      std::ofstream(home_ / std::to_string(process)) << answer.get();
      return code;
    });
    ASSERT_EQ(codes, (std::vector<int>{0, 0})) << content(home_ / "0") << content(home_ / "1");
    ASSERT_EQ(content(home_ / "0"), content(home_ / "1"));
    fs::remove_all(home_ / "Zelto-Remote-Vara-QA");
    fs::remove_all(home_ / "zelto-remote-keys");
  }
}

/// What a computer on the network gets, until nothing comes any more: the port and the data of each packet.
std::vector<std::pair<int, std::string>> packets_on(int socket) {
  std::vector<std::pair<int, std::string>> packets;
  std::array<char, 2048> packet;
  while (const ssize_t size = recv(socket, packet.data(), packet.size(), 0)) {
    constexpr ssize_t headers = 28;  // of the address and of the port
    if (size < headers) break;
    const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(packet[at]); };
    packets.emplace_back(byte(22) << 8 | byte(23), std::string(packet.data() + headers, packet.data() + size));
  }
  return packets;
}

/// In a process of its own, whose network has nothing in it but what the test puts there.
TEST_F(TwoApplications, wake_a_third_computer) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can make networks";
  const std::string address = "\x02\x11\x22\x33\x44\x55";
  std::string signal(6, '\xff');
  for (int i = 0; i < 16; ++i) signal += address;
  const auto codes = run_processes(1, [&](int) {
    ZeltoEngine* engine = nullptr;
    if (unshare(CLONE_NEWNET) != 0 || zelto_engine_new((home_ / "data").c_str(), &engine, nullptr) != 0) return 1;
    const auto wake = [&] {
      Text answer;
      zelto_engine_call(engine, "wake_on_lan", R"({"macs":["02-11-22-33-44-55"]})", &answer);
      return answer.get();
    };
    if (wake() != "The wake signal could not be sent") return 2;
    if (std::system("ip link add here type veth peer name there && ip link set here up && ip link set there up && "
                    "ip address add 10.9.8.1/24 dev here && ip link add vpn type veth peer name far && "
                    "ip link set vpn up && ip link set far up && ip route add default dev vpn") != 0) {
      return 3;
    }
    const int there = socket(AF_PACKET, SOCK_DGRAM, htons(ETH_P_IP));
    sockaddr_ll place{};
    place.sll_family = AF_PACKET;
    place.sll_protocol = htons(ETH_P_IP);
    place.sll_ifindex = static_cast<int>(if_nametoindex("there"));
    const timeval patience{1, 0};
    if (bind(there, reinterpret_cast<const sockaddr*>(&place), sizeof(place)) != 0 ||
        setsockopt(there, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience)) != 0) {
      return 4;
    }
    if (wake() != "null") return 5;
    return packets_on(there) == std::vector<std::pair<int, std::string>>{{9, signal}, {7, signal}} ? 0 : 6;
  });
  EXPECT_EQ(codes, std::vector<int>{0});
}

class Computer : public Interface {
protected:
  void expect(const char* command, const std::string& arguments, const Result& result) const {
    EXPECT_EQ(call(command, arguments.c_str()), result) << command << arguments;
  }

  void expect_match(const char* command, const std::string& arguments, const char* pattern) const {
    const Result result = call(command, arguments.c_str());
    EXPECT_EQ(result.first, 0);
    EXPECT_TRUE(std::regex_match(result.second, std::regex(pattern))) << command << ": " << result.second;
  }

  const fs::path logs_ = home_ / "Zelto Remote" / "logs";
};

TEST_F(Computer, keeps_the_choices_for_connections) {
  const auto preferences = [&](std::uint32_t minutes, bool relay_only) {
    return Result(0, fmt::format(R"({{"idle_timeout_minutes":{},"log_dir":"{}","relay_only":{}}})", minutes,
                                 logs_.string(), relay_only));
  };
  expect("get_connection_prefs", "", preferences(0, false));
  expect("set_idle_timeout", R"({"minutes":1000})", {0, R"({"idle_timeout_minutes":480})"});
  expect("set_relay_only", R"({"enabled":true})", {0, R"({"relay_only":true})"});
  expect("set_idle_timeout", R"({"minutes":"30"})", {1, "Missing or invalid argument: minutes"});
  expect("get_connection_prefs", "", preferences(480, true));
  EXPECT_EQ(content(home_ / "Zelto Remote" / "connection-prefs.json"),
            "{\n  \"relay_only\": true,\n  \"idle_timeout_minutes\": 480\n}");
}

TEST_F(Computer, opens_web_pages) {
  add_program("xdg-open", "echo \"$1\" > \"$XDG_DATA_HOME/opened\"");
  expect("open_browser", R"({"url":"https://example.com/help"})", {0, "null"});
  EXPECT_EQ(content(home_ / "opened"), "https://example.com/help\n");
  expect("open_browser", R"({"url":"http://example.com"})",
         {1, "The browser destination must use HTTPS without embedded credentials"});
}

TEST_F(Computer, starts_with_the_desktop_when_asked) {
  const auto settings = [](bool autostart) {
    return Result(0,
                  fmt::format(R"({{"autostart":{},"launched_at_startup":false,"remembered":false,"restored":false}})",
                              autostart));
  };
  expect("startup_settings", "", settings(false));
  expect("set_autostart", R"({"enabled":true})", {0, "null"});
  expect("startup_settings", "", settings(true));
  expect("set_autostart", R"({"enabled":false})", {0, "null"});
  expect("startup_settings", "", settings(false));
  fs::create_directories(home_ / "autostart" / "zelto-remote.desktop");
  expect("set_autostart", R"({"enabled":true})", {1, "Cannot change the startup setting"});
}

TEST_F(Computer, finds_legal_pages) {
  const std::pair<const char*, Result> cases[] = {
      {R"({"page":"terms","lang":"de"})", {0, R"("https://localhost:9443/legal/terms?lang=de")"}},
      {R"({"page":"company-data","lang":"xx"})", {0, R"("https://localhost:9443/app/settings?lang=en")"}},
      {R"({"page":"legal"})", {0, R"("https://localhost:9443/legal?lang=en")"}},
      {R"({"page":"Terms"})", {1, "Unknown page"}},
      {R"({"lang":1})", {1, "Missing or invalid argument: page"}},
      {R"({"page":"none","lang":1})", {1, "Missing or invalid argument: lang"}},
  };
  for (const auto& [arguments, result] : cases) expect("legal_url", arguments, result);
}

TEST_F(Computer, describes_itself) {
  expect_match("device_health", "",
               R"re(\{"name":"[^"]*","os":"[^"]+","model":"[^"]*","cpu":"[^"]*","ram_gb":\d+,"disk_free_gb":\d+,)re"
               R"re("disk_total_gb":\d+,"user":"[^"]*","last_boot":"[^"]*","pending_reboot":(true|false)\})re");
  expect_match(
      "list_approved_scripts", "",
      R"re(\[\{"id":"system_info","name":"System & OS summary","description":"[^"]+","category":"Inventory"\},)re"
      R"re(\{"id":"network_check",.*\},\{"id":"disk_health",.*\},\{"id":"top_processes",.*\},)re"
      R"re(\{"id":"flush_dns",[^}]*\}\])re");
  expect_match(
      "run_approved_script", R"({"id":"system_info"})",
      R"re(\{"id":"system_info","name":"System & OS summary","exit_code":0,"output":"System:.*","duration_ms":\d+\})re");
  expect("run_approved_script", R"({"id":"reboot"})", {1, "Unknown or unapproved script 'reboot'"});
  expect_match("export_diagnostics", "",
               R"re(\{"path":".*/logs/zelto-remote-diagnostics-.*Z\.txt","size_bytes":\d+,"log_dir":".*/logs"\})re");
}

TEST_F(Computer, tells_a_lost_identity_from_a_new_one) {
  const std::string missing = "No saved device identity. Choose Create device identity to generate one locally.";
  expect("open_device_identity", R"({"create":false})", {1, missing});
  const Result created = call("open_device_identity", R"({"create":true})");
  EXPECT_TRUE(std::regex_match(
      created.second,
      std::regex(R"re(\{"public_key":"[0-9a-f]{64}","storage":"Windows user DPAPI","enrolled":false\})re")));
  expect("open_device_identity", R"({"create":false})", created);

  zelto_engine_free(engine_);
  Text error;
  EXPECT_EQ(zelto_engine_new(folder_.c_str(), &engine_, &error), 0);
  fs::remove_all(home_ / "zelto-remote-keys");
  expect("open_device_identity", R"({"create":true})",
         {1, "Windows user DPAPI failed (HRESULT(0x8009000B)); identity was not replaced"});
}

/// The log repeats what it refused, so an application can put anything into it.
TEST_F(Computer, logs_no_secret_and_keeps_three_generations) {
  const std::string secrets =
      "Bearer hidden eyJhidden.hidden.hidden.hidden GET https://a/?b=1&api_token=hidden password=hidden";
  const std::string masked =
      "Bearer [REDACTED] [REDACTED_JWT] GET https://a/?b=1&api_token=[REDACTED] password=[REDACTED]";
  const std::string filler(100'000, 'x');
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&] {
      const std::string arguments = fmt::format(R"({{"id":"{} {}"}})", filler, secrets);
      for (int i = 0; i < 70; ++i) EXPECT_EQ(call("run_approved_script", arguments.c_str()).first, 1);
    });
  }
  for (std::thread& thread : threads) thread.join();

  EXPECT_EQ(names_in(logs_), (std::vector<std::string>{"zelto-remote.log", "zelto-remote.log.1", "zelto-remote.log.2",
                                                       "zelto-remote.log.3"}));
  const std::string line_end = fmt::format("refused unknown script id={} {}", filler, masked);
  for (const std::string& name : names_in(logs_)) {
    std::ifstream log(logs_ / name);
    std::string line;
    while (std::getline(log, line)) ASSERT_TRUE(line.ends_with(line_end)) << name << line.substr(100'000);
    if (name == "zelto-remote.log") continue;
    EXPECT_GE(fs::file_size(logs_ / name), 5'242'880u);
    EXPECT_LT(fs::file_size(logs_ / name), 5'242'880u + 101'000u);
  }
}

}  // namespace
}  // namespace zelto::test
