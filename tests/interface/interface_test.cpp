#include <gtest/gtest.h>

#include <fmt/format.h>

#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "interface.hpp"

namespace zelto::test {
namespace {

constexpr const char* session = "0a0b0c0d-0000-4000-8000-00000000000f";
constexpr const char* key_event = R"({"kind":"key","usage":4,"down":true})";

TEST_F(Interface, tells_what_it_is) {
  EXPECT_EQ(zelto_core_abi_version(), 1u);
  Text info;
  EXPECT_EQ(zelto_engine_info(engine_, &info), 0);
  EXPECT_EQ(info.get(), R"({"abi":1,"controller_only":false,"platform":"windows","version":"2.2.9"})");
}

TEST_F(Interface, an_engine_needs_a_folder_of_its_own) {
  EXPECT_TRUE(std::filesystem::is_directory(folder_));
  EXPECT_TRUE(std::filesystem::is_empty(folder_));
  const std::pair<const char*, const char*> cases[] = {
      {"relative/folder", "The app data folder must be an absolute path"},
      {"", "The app data folder must be an absolute path"},
      {"/dev/null/folder", "The app data folder is unavailable"},
      {"/\xff", "Text arguments must be UTF-8"},
      {nullptr, "Missing text argument"},
  };
  for (const auto& [folder, sentence] : cases) {
    ZeltoEngine* engine = engine_;
    Text error;
    EXPECT_EQ(zelto_engine_new(folder, &engine, &error), 1);
    EXPECT_EQ(error.get(), sentence);
    EXPECT_EQ(engine, engine_);
  }
  Text error;
  EXPECT_EQ(zelto_engine_new(folder_.c_str(), nullptr, &error), 1);
  EXPECT_EQ(error.get(), "");
  EXPECT_EQ(zelto_engine_new("relative", &engine_, nullptr), 1);
}

TEST_F(Interface, runs_commands) {
  EXPECT_EQ(call("remote_signup_available", nullptr), Result(0, "true"));
  EXPECT_EQ(call("remote_signup_available", ""), Result(0, "true"));
  EXPECT_EQ(call("this_computer_name", R"({"device_name":"Büro"})"), Result(0, "\"Büro\""));
  EXPECT_EQ(call("make_coffee", nullptr), Result(1, "Unknown command: make_coffee"));
  EXPECT_EQ(call("make_coffee", "[]"), Result(1, "The command arguments must be a JSON object"));
  EXPECT_EQ(call(nullptr, "{}"), Result(1, "Missing text argument"));
  EXPECT_EQ(call("make_coffee", "\xff"), Result(1, "Text arguments must be UTF-8"));
  EXPECT_EQ(zelto_engine_call(engine_, "remote_signup_available", nullptr, nullptr), 0);
  EXPECT_EQ(zelto_engine_call(engine_, "make_coffee", nullptr, nullptr), 1);
}

TEST_F(Interface, tells_the_state_of_a_new_engine) {
  EXPECT_EQ(call("remote_status", nullptr),
            Result(0, R"({"last_refusal":null,"controller_only":false,"platform":"windows","phase":"offline",)"
                      R"("message":"Sign in and register this enrolled device to receive connections","host":null,)"
                      R"("session":null,"consent":null,"peer":null,"requester":null,"received":0,"sharing":false,)"
                      R"("control":false,"control_pending":false,"clipboard":false,"files":false,)"
                      R"("recording_permitted":false,"recording":null,"recording_parts":[],"previous_recording":null,)"
                      R"("input_access":false,"unattended_enabled":false,"unattended_pending":null,)"
                      R"("unattended_session":false,"pairing":null,"pairing_message":null,"code_required":false,)"
                      R"("support_code":null,"online":[],"displays":0,"display":0,"display_all":false,"print_jobs":[],)"
                      R"("host_actions":[],"signin_id":null,"host_macs":[],"meeting_offer":null,"cursor_shape":null,)"
                      R"("colleagues":[],"join_request":null,"invitations":[],"invite_message":null,)"
                      R"("joined_session":false,"switched":false,"peer_features":[],"sessions":[],"max_sessions":64,)"
                      R"("reconnecting":false,"reconnect_failed":false,"password_session":null,)"
                      R"("unattended_allowed":null,"video_stalled":false})"));
}

TEST_F(Interface, checks_input_before_it_looks_for_a_session) {
  EXPECT_EQ(input(session, key_event), Result(0, "not applied"));
  EXPECT_EQ(input(session, R"({"kind":"select_display","index":2})"), Result(0, "not applied"));
  EXPECT_EQ(input("12", "no event"), Result(1, "Invalid identifier"));
  EXPECT_EQ(input("12", nullptr), Result(1, "Missing text argument"));
  EXPECT_EQ(input(session, "no event"), Result(1, "Invalid input event"));
  EXPECT_EQ(input(session, R"({"kind":"key","usage":3,"down":true})"),
            Result(1, "invalid, oversized, or noncanonical input packet"));
  EXPECT_EQ(zelto_engine_input(engine_, session, key_event, nullptr, nullptr), 0);
}

TEST_F(Interface, has_no_picture_without_a_session) {
  std::uint8_t byte = 0;
  std::uint8_t* data = &byte;
  std::size_t size = 1;
  Text error;
  EXPECT_EQ(zelto_engine_next_video(engine_, session, 2, &data, nullptr, &error), 1);
  EXPECT_EQ(zelto_engine_next_video(engine_, session, 2, nullptr, &size, &error), 1);
  EXPECT_EQ(data, &byte);
  EXPECT_EQ(size, 1u);
  EXPECT_EQ(error.get(), "");

  EXPECT_EQ(zelto_engine_next_video(engine_, session, 2, &data, &size, &error), 0);
  EXPECT_EQ(data, nullptr);
  EXPECT_EQ(size, 0u);

  data = &byte;
  size = 1;
  EXPECT_EQ(zelto_engine_next_video(engine_, "12", 0, &data, &size, &error), 1);
  EXPECT_EQ(data, nullptr);
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(error.get(), "Invalid identifier");
}

TEST_F(Interface, goes_on_after_a_shutdown) {
  EXPECT_EQ(zelto_engine_shutdown(engine_, nullptr), 0);
  EXPECT_EQ(zelto_engine_shutdown(engine_, nullptr), 0);
  EXPECT_EQ(call("remote_signup_available", nullptr), Result(0, "true"));
}

TEST(InterfaceWithoutEngine, says_so) {
  constexpr const char* sentence = "The engine is not running";
  std::uint8_t* data = nullptr;
  std::size_t size = 0;
  Text texts[5];
  EXPECT_EQ(zelto_engine_call(nullptr, nullptr, nullptr, &texts[0]), 1);
  EXPECT_EQ(zelto_engine_info(nullptr, &texts[1]), 1);
  EXPECT_EQ(zelto_engine_input(nullptr, nullptr, nullptr, nullptr, &texts[2]), 1);
  EXPECT_EQ(zelto_engine_next_video(nullptr, nullptr, 0, &data, &size, &texts[3]), 1);
  EXPECT_EQ(zelto_engine_shutdown(nullptr, &texts[4]), 1);
  for (const Text& text : texts) EXPECT_EQ(text.get(), sentence);
  zelto_engine_free(nullptr);
  zelto_string_free(nullptr);
  zelto_bytes_free(nullptr, 1);
}

TEST_F(Interface, serves_eight_threads_at_once) {
  std::vector<std::thread> threads;
  for (int number = 0; number < 8; ++number) {
    threads.emplace_back([&, number] {
      for (int round = 0; round < 200; ++round) {
        const std::string name = fmt::format("\"{}.{}\"", number, round);
        EXPECT_EQ(call("this_computer_name", fmt::format(R"({{"device_name":{}}})", name).c_str()), Result(0, name));
        EXPECT_EQ(call("make_coffee", "{}"), Result(1, "Unknown command: make_coffee"));
        EXPECT_EQ(input(session, key_event), Result(0, "not applied"));
        if (round % 50 == number) {
          EXPECT_EQ(zelto_engine_shutdown(engine_, nullptr), 0);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace zelto::test
