#include "base/json.hpp"

#include <gtest/gtest.h>

#include <limits>
#include <string>

namespace zelto {
namespace {

enum class Reason { rejected, expired };
constexpr auto json_words(json::Tag<Reason>) {
  return json::words_or_objects<Reason>({{"rejected", Reason::rejected}, {"expired", Reason::expired}});
}

struct Server {
  std::vector<std::string> urls;
  std::optional<std::uint32_t> port;
  SecretText credential;
  std::uint16_t retries = 3;
  bool operator==(const Server&) const = default;
};
constexpr auto json_record(json::Tag<Server>) {
  return json::record(json::field("urls", &Server::urls), json::field("port", &Server::port),
                      json::field("credential", &Server::credential),
                      json::field("retries", &Server::retries, json::defaulted));
}

struct Login {
  std::array<std::uint8_t, 2> nonce{};
  Uuid device;
  std::optional<Uuid> tenant;
  std::optional<std::uint32_t> delay;
  std::array<std::uint8_t, 2> signature{};
};
constexpr auto json_record(json::Tag<Login>) {
  return json::strict_record(json::field("nonce", &Login::nonce), json::field("device", &Login::device),
                             json::field("tenant", &Login::tenant, json::as<json::UuidBytes>),
                             json::field("delay", &Login::delay, json::omitted_when_none),
                             json::field("signature", &Login::signature, json::as<json::HexDigits<2>>));
}

struct Closed {
  Reason reason{};
  std::optional<Server> server;
};
constexpr auto json_record(json::Tag<Closed>) {
  return json::record(json::field("reason", &Closed::reason), json::field("server", &Closed::server, json::defaulted));
}

struct Key {
  std::uint16_t usage = 0;
};
constexpr auto json_record(json::Tag<Key>) {
  return json::strict_record(json::field("usage", &Key::usage));
}

struct Prewarm {};

using Message = std::variant<Closed, Key, Prewarm>;
constexpr auto json_tagged(json::Tag<Message>) {
  return json::tagged("type", json::alternative<Closed>("closed"), json::alternative<Key>("key"),
                      json::alternative<Prewarm>("prewarm"));
}

TEST(Json, a_record_is_read_and_written_from_one_table) {
  const auto server =
      json::read<Server>(R"( {"port":null, "new":[1,{"a":2}], "\u0075rls":["a","ä\n"],"credential":"x"} )");
  EXPECT_EQ(server, (Server{{"a", "ä\n"}, {}, SecretText("x"), 3}));
  EXPECT_EQ(json::write(server), R"({"urls":["a","ä\n"],"port":null,"credential":"x","retries":3})");
  EXPECT_EQ(json::read<Server>(json::write(server)), server);
  EXPECT_EQ(json::read<Server>(R"([["a","ä\n"],null,"x"])"), server);
}

TEST(Json, a_record_refuses_what_its_table_does_not_allow) {
  for (const char* text : {
           R"({"urls":[]})",
           R"({"urls":[],"credential":"x","port":null,"port":null})",
           R"({"URLS":[],"credential":"x"})",
           R"({"urls":null,"credential":"x"})",
           R"({"urls":[],"credential":"x","retries":null})",
           R"({"urls":[],"credential":"x","port":-1})",
           R"({"urls":[],"credential":"x","port":1.0})",
           R"({"urls":[],"credential":"x"} {})",
           R"([[],null])",
           R"([[],null,"x",3,4])",
           "null",
           "",
       }) {
    EXPECT_THROW(json::read<Server>(text), json::Error) << text;
  }
}

TEST(Json, fields_can_have_forms_of_their_own) {
  const std::string plain =
      R"({"nonce":[1,2],"device":"00000000-0000-0000-0000-00000000000a","tenant":null,"signature":"0aff"})";
  EXPECT_EQ(json::write(json::read<Login>(plain)), plain);
  Login login = json::read<Login>(plain);
  login.tenant = login.device;
  login.delay = 0;
  const SecretText text = json::write(login);
  EXPECT_NE(text.view().find(R"("tenant":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,10],"delay":0)"), std::string_view::npos);
  EXPECT_EQ(json::write(json::read<Login>(text)), text);
  EXPECT_THROW(json::read<Login>(plain.substr(0, plain.size() - 1) + R"(,"note":1})"), json::Error);
}

TEST(Json, a_variant_is_told_by_its_tag) {
  const auto closed = json::read<Message>(R"({"reason":"expired","else":1,"server":null,"type":"closed"})");
  EXPECT_EQ(std::get<Closed>(closed).reason, Reason::expired);
  EXPECT_EQ(json::write(closed), R"({"type":"closed","reason":"expired","server":null})");
  EXPECT_EQ(std::get<Closed>(json::read<Message>(R"(["closed",{"rejected":{}}])")).reason, Reason::rejected);
  EXPECT_EQ(std::get<Key>(json::read<Message>(R"({"type":"key","usage":4})")).usage, 4);
  EXPECT_EQ(json::write(json::read<Message>(R"({"more":{},"type":"prewarm"})")), R"({"type":"prewarm"})");
  for (const char* text : {
           R"({"usage":4})",
           R"({"type":"Key","usage":4})",
           R"({"type":"key","usage":4,"type":"key"})",
           R"({"type":"key","usage":4,"more":1})",
           R"({"type":"closed","reason":"lost"})",
           R"({"type":1})",
           R"(["prewarm",1])",
           "[]",
       }) {
    EXPECT_THROW(json::read<Message>(text), json::Error) << text;
  }
}

TEST(Json, a_tree_sorts_members_and_keeps_the_last_of_a_repeated_key) {
  const auto tree = json::read<json::Value>(R"({"b":1,"a":[true,-2,2.50,null,18446744073709551615],"b":"x"})");
  EXPECT_EQ(json::write(tree), R"({"a":[true,-2,2.5,null,18446744073709551615],"b":"x"})");
  EXPECT_EQ(tree, json::object({{"b", "x"}, {"a", tree["a"]}}));
  EXPECT_EQ(tree["c"]["d"], nullptr);
  EXPECT_EQ(json::from_value<Server>(json::to_value(Server{})), Server{});
}

TEST(Json, numbers_keep_their_64_bits_and_nothing_else_is_whole) {
  using json::Number;
  const std::pair<const char*, Number> cases[] = {
      {"0", std::uint64_t{0}},
      {"18446744073709551615", std::numeric_limits<std::uint64_t>::max()},
      {"18446744073709551616", 18446744073709551616.0},
      {"-9223372036854775808", std::numeric_limits<std::int64_t>::min()},
      {"-9223372036854775809", -9223372036854775809.0},
      {"-0", -0.0},
      {"1e2", 100.0},
      {"1.0", 1.0},
      {"1e-999", 0.0},
      {"0e999", 0.0},
      {"4.9e-324", 4.9e-324},
  };
  for (const auto& [text, number] : cases) {
    json::Reader reader(as_bytes(text));
    EXPECT_EQ(reader.number(), number) << text;
  }
  const std::string zeros(400, '0');
  EXPECT_EQ(json::read<double>("1" + zeros + "e-400"), 1);
  EXPECT_EQ(json::read<double>("0." + zeros + "1e401"), 1);
  for (const std::string& text :
       {std::string("01"), std::string("-"), std::string("1."), std::string(".5"), std::string("+1"), std::string("1e"),
        std::string("1e999"), "1" + zeros, "-1" + zeros, "1" + zeros + zeros + "e-400"}) {
    EXPECT_THROW(json::read<double>(text), json::Error) << text;
  }
}

TEST(Json, nesting_is_limited_only_where_values_are_read) {
  const auto nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  EXPECT_NO_THROW(json::read<json::Value>(nested(127)));
  EXPECT_THROW(json::read<json::Value>(nested(128)), json::Error);
  EXPECT_NO_THROW(json::read<Server>(R"({"deep":)" + nested(1'000'000) + R"(,"urls":[],"credential":""})"));
}

TEST(Json, the_pretty_layout_breaks_lines) {
  const auto tree = json::read<json::Value>(R"({"a":[1,{"b":{}}],"c":[]})");
  EXPECT_EQ(json::write(tree, json::Layout::pretty),
            "{\n  \"a\": [\n    1,\n    {\n      \"b\": {}\n    }\n  ],\n  \"c\": []\n}");
}

}  // namespace
}  // namespace zelto
