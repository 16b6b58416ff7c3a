/*
 * Tests the command layer at three levels: the argument getters, the JSON of answers, and whole
 * commands run through the dispatcher. Results and `EngineError` sentences both come back as text,
 * so one string comparison covers success and refusal. Another test holds the documented command
 * names against the registered ones. The fixture gives each dispatcher test a core of its own,
 * which a test may put into a certain state before it calls a command.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fmt/format.h>

#include <fstream>

#include "async/runtime.hpp"
#include "backend/device_directory.hpp"
#include "backend/staff_tools.hpp"
#include "base/deployment.hpp"
#include "base/error.hpp"
#include "commands/arguments.hpp"
#include "commands/device_records.hpp"
#include "commands/dispatcher.hpp"

namespace zelto::commands {
namespace {

/// The value that a getter finds in these arguments, or its refusal, as text.
template <class Getter>
std::string result_of(Getter getter, std::string_view key, std::string_view args) {
  try {
    // Parsing and reading share one try block, so a refusal from either stage is returned in the
    // same way.
    return std::string(json::write(getter(parse_command_arguments(SecretText(args)), key)).view());
  } catch (const EngineError& failure) {
    return failure.what();
  }
}

TEST(Arguments, each_kind_accepts_its_own_form_only) {
  constexpr std::string_view id = "\"0a0b0c0d-0000-4000-8000-00000000000f\"";
  const std::string refused = "Missing or invalid argument: a_key";
  // Each case pairs the raw JSON put in for `a_key` with the text expected back.
  const auto expect = [&](auto getter, std::initializer_list<std::pair<std::string, std::string>> cases) {
    for (const auto& [value, expected] : cases) {
      EXPECT_EQ(result_of(getter, "a_key", fmt::format(R"({{"a_key": {}}})", value)), expected) << value;
    }
  };
  expect(arg_text, {{R"("")", R"("")"}, {R"(" x ")", R"(" x ")"}, {"1", refused}, {"null", refused}});
  expect(arg_optional_text, {{"null", "null"}, {"false", refused}});
  expect(arg_bool, {{"true", "true"}, {"1", refused}, {"null", refused}});
  expect(arg_optional_bool, {{"null", "null"}, {"false", "false"}});
  // 4294967295 is the largest 32-bit value. One more, a negative number and a number written with
  // a fraction are refused, not wrapped or rounded.
  expect(arg_u32, {{"4294967295", "4294967295"}, {"4294967296", refused}, {"-1", refused}, {"30.0", refused}});
  expect(arg_optional_u32, {{"null", "null"}, {R"("42")", refused}, {"1e3", refused}});
  expect(arg_u16, {{"65535", "65535"}, {"65536", refused}});
  // An id may come in braces and upper case, but it is written back in lower case without them.
  expect(arg_uuid, {{std::string(id), std::string(id)},
                    {R"("{0A0B0C0D-0000-4000-8000-00000000000F}")", std::string(id)},
                    {R"("x")", refused}});
  expect(arg_optional_uuid, {{"null", "null"}, {R"("")", refused}});
  expect(arg_u32_list, {{"[]", "[]"}, {R"([1,"2"])", refused}});
  expect(arg_text_list, {{R"(["a"])", R"(["a"])"}, {"[null]", refused}});
  expect(arg_uuid_list, {{fmt::format("[{}]", id), fmt::format("[{}]", id)}, {"{}", refused}});

  const std::string registration = fmt::format(R"({{"device":{},"connection_id":7,"generation":8}})", id);
  // A registration may also be an array holding its members in order, and then none may be left
  // out. A member given twice in the object form is refused.
  expect(arg_registration_ref,
         {{"null", "null"},
          {registration, registration},
          {fmt::format("[{},7,8]", id), registration},
          {fmt::format("[{},7]", id), refused},
          {fmt::format(R"({{"device":{0},"device":{0},"connection_id":7,"generation":8}})", id), refused}});
  const std::string decision =
      fmt::format(R"({{"session":{},"accept":true,"source":"s","confirm":true,"control":false,"clipboard":false,)", id);
  // `decision` stops after a comma so that each case can finish the object. Leaving out `chat` and
  // `recording` gives false for both, while leaving out `files` is refused.
  expect(arg_decision, {{decision + R"("files":true})", decision + R"("files":true,"chat":false,"recording":false})"},
                        {decision + R"("chat":true})", refused}});
  expect(arg_drawing_message, {{R"({"kind":"undo"})", R"({"kind":"undo"})"}, {R"({"kind":"erase"})", refused}});
}

TEST(Arguments, the_exact_key_wins_over_its_camel_case_spelling) {
  EXPECT_EQ(result_of(arg_optional_text, "app_callback", R"({"appCallback":"b"})"), R"("b")");
  // A null under the exact key still counts as found, so the camel-case value is not used in its
  // place.
  EXPECT_EQ(result_of(arg_optional_text, "app_callback", R"({"appCallback":"b","app_callback":null})"), "null");
  EXPECT_EQ(result_of(arg_u32, "confirm_connection_id", R"({"confirmConnectionId":"x"})"),
            "Missing or invalid argument: confirm_connection_id");
  // Of two equal keys in the argument object the later one wins, unlike in a registration, where a
  // repeated member is refused.
  EXPECT_EQ(result_of(arg_u32, "a", R"({"a":1,"a":2})"), "2");
}

TEST(Answers, have_their_members_in_order) {
  const std::string id = "\"00000000-0000-0000-0000-000000000000\"";
  // Empty braces give the nil id or, for `next`, null. The values are set in the order of the
  // struct, which need not be the order in the JSON: the device id is set third in the first case
  // but written first.
  const std::pair<SecretText, std::string> cases[] = {
      {json::write(backend::DirectoryPage{{{"Front desk", "linux", {}, 100'000'000}}, 7}),
       R"({"devices":[{"device":)" + id + R"(,"connection_id":100000000,"name":"Front desk","os":"linux"}],"next":7})"},
      {json::write(backend::InventoryPage{{{{}, "Laptop", "macos"}}, {}}),
       R"({"devices":[{"id":)" + id + R"(,"name":"Laptop","os":"macos"}],"next":null})"},
      {json::write(CurrentEnrollment{{}, 1, "Laptop"}),
       R"({"device":)" + id + R"(,"connection_id":1,"name":"Laptop"})"},
  };
  for (const auto& [answer, expected] : cases) EXPECT_EQ(answer, expected);
}

/// Whoever adds a command writes its entry in docs/commands.md.
TEST(Reference, names_every_command_and_no_other) {
  std::ifstream reference(ZELTO_COMMAND_REFERENCE);
  std::vector<std::string> described;
  for (std::string line; std::getline(reference, line);) {
    // Drops the five characters before the name and the backquote after it. A heading for `ai_ask`
    // has 12 characters, so substr(5, 6) gives the bare name; a heading with anything after the
    // closing backquote would not match.
    if (line.starts_with("### `")) described.push_back(line.substr(5, line.size() - 6));
  }
  std::vector<std::string> known;
  for (const CommandFamily family : all_command_families()) {
    for (const Command& command : family) known.emplace_back(command.name);
  }
  // The order is free but the counts matter: a name described twice, or registered in two
  // families, fails as well.
  EXPECT_THAT(described, testing::UnorderedElementsAreArray(known));
}

class Dispatcher : public testing::Test {
protected:
  std::string call(std::string name, std::string_view args) {
    const auto families = all_command_families();
    try {
      // The text is copied into a string here because the view points into a temporary that ends
      // with this statement.
      return std::string(
          runtime_.spawn(dispatch_command(families, core_, std::move(name), SecretText(args))).wait().value().view());
    } catch (const EngineError& failure) {
      return failure.what();
    }
  }

  async::Runtime runtime_{{"test", 1}};
  EngineCore core_ = session::new_engine_core(testing::TempDir());
};

TEST_F(Dispatcher, arguments_are_judged_before_the_name) {
  constexpr const char* no_object = "The command arguments must be a JSON object";
  // The name is unknown too, yet the sentence is about the arguments, which shows which check
  // comes first.
  EXPECT_EQ(call("no_such_command", "[]"), no_object);
  for (const char* text : {"null", "{} x", "{", "\"{}\""}) EXPECT_EQ(call("screen_access", text), no_object) << text;
  // Blank texts count as an object without members, and a member that the command does not ask for
  // is ignored.
  for (const char* text : {"{}", "", "   ", "\n", "\xe2\x80\xa8", R"({"x":1})"}) {
    EXPECT_EQ(call("screen_access", text), "true") << text;
  }
  std::string text = "{}";
  // Padding brings the text to exactly the limit, which is still accepted; one more space is too
  // much, although it adds nothing to the object.
  text.resize(largest_command_arguments, ' ');
  EXPECT_EQ(call("screen_access", text), "true");
  EXPECT_EQ(call("screen_access", text + " "), "The command arguments are too large");
}

TEST_F(Dispatcher, a_name_must_match_exactly) {
  for (const char* name : {"Screen_access", "screen_access ", "screen_acces", ""}) {
    EXPECT_EQ(call(name, "{}"), fmt::format("Unknown command: {}", name));
  }
}

TEST_F(Dispatcher, changes_no_registration_while_it_is_in_use) {
  const auto queue = async::make_queue<session::RegistrationCommand>(1);
  // Makes the core look registered without any connection. The lock is held only inside the
  // lambda, so it is free again before a command runs.
  const auto register_as = [&](session::RegistrationKind kind) {
    const auto shared = core_.shared->try_lock();
    (*shared)->status.phase = session::Phase::ready;
    (*shared)->commands = queue.sender;
    (*shared)->registered_as = kind;
  };
  register_as(session::RegistrationKind::attended);
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"enroll_this_device", R"({"device":"0a0b0c0d-0000-4000-8000-00000000000f","confirmed":true})",
       "Go offline before enrolling this computer"},
      {"register_personal_device", R"({"name":""})", "Go offline before registering this device"},
      {"saas_add_this_device", "{}", "Go offline before adding this computer"},
      {"device_self_remove", R"({"confirmed":true,"registration":1})", "Go offline before removing this computer"},
  };
  for (const auto& [command, args, sentence] : cases) EXPECT_EQ(call(command, args), sentence);

  register_as(session::RegistrationKind::support_host);
  // The same command now gets past the offline check, which came first in the case above, and
  // stops at the missing sign-in instead.
  EXPECT_EQ(call("register_personal_device", R"({"name":""})"), "A current, verified Zelto sign-in is required")
      << "there is only help without an account";
}

TEST_F(Dispatcher, shows_a_name_for_this_computer) {
  // The raw strings keep their backslashes, so the JSON reader decodes the escapes. A name of
  // nothing but white space falls back to the default, the control character inside a name is
  // dropped, and 100 letters are cut to 80.
  const std::pair<std::string, std::string> cases[] = {
      {"{}", "This computer"},
      {R"({"device_name":" \t "})", "This computer"},
      {R"({"device_name":" Front\u0085 desk\n"})", "Front desk"},
      {fmt::format(R"({{"device_name":"{}"}})", std::string(100, 'a')), std::string(80, 'a')},
  };
  for (const auto& [args, name] : cases) EXPECT_EQ(call("this_computer_name", args), fmt::format("\"{}\"", name));
}

TEST_F(Dispatcher, accepts_links_to_its_own_meeting_rooms) {
  const std::string rooms = deployment().meeting_service + "/meet/#";
  const std::string key(32, 'F');
  // A room is three groups of four characters, optionally followed by a dot and a key of 32;
  // `key.substr(1)` leaves 31 and is refused. Upper case passes in the key but not in the room.
  const std::pair<std::string, bool> cases[] = {
      {rooms + "ab12-cd34-ef56", true},
      {rooms + "ab12-cd34-ef56." + key, true},
      {rooms + "ab12-cd34-ef56." + key.substr(1), false},
      {rooms + "ab12-cd34-ef56." + key + ".", false},
      {rooms + "AB12-cd34-ef56", false},
      {rooms + "ab12-cd34", false},
      {rooms + "ab1-cd345-ef56", false},
      {"https://other.example/meet/#ab12-cd34-ef56", false},
  };
  for (const auto& [link, is_ours] : cases) {
    // The quoted link serves both as the argument and as the expected answer, so an accepted link
    // must come back unchanged.
    const std::string quoted = fmt::format("\"{}\"", link);
    EXPECT_EQ(call("meeting_link", fmt::format(R"({{"link":{}}})", quoted)),
              is_ours ? quoted : "This is not a Zelto Meet link");
  }
}

}  // namespace
}  // namespace zelto::commands
