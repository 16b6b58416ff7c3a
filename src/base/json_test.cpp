/*
 * Exercises the JSON layer from the outside, through `json::read`, `json::try_read` and
 * `json::write`, and drives a `Reader` by hand where skipping or raw numbers matter. The types at
 * the top are small samples that between them use the field options, a strict and a lenient
 * record, a word list and a tagged variant. The tests after them go from records and variants to
 * trees, grammar, number ranges, held values, error messages and layout. Most pair accepted texts
 * with a list of refused ones, each expected to throw `json::Error`.
 */
#include "base/json.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>

namespace zelto {
namespace {

enum class Reason { rejected, expired };
constexpr auto json_words(json::Tag<Reason>) {
  // Read either as a plain word, "expired", or as an object with the word as its key,
  // `{"rejected":{}}`.
  return json::words_or_objects<Reason>({{"rejected", Reason::rejected}, {"expired", Reason::expired}});
}

// The lenient sample: `urls` and `credential` are required, `port` may be absent or null, and
// `retries` stays 3 when it is absent.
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

// The strict sample, in which fields of like types take different forms: `nonce` is a list of
// numbers and `signature` hex digits, `device` is text and `tenant` a list of 16 bytes.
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
  // An optional field may be missing from an object anyway, but the array form demands an element
  // for it, if only null. `defaulted` lets `["closed",reason]` end early.
  return json::record(json::field("reason", &Closed::reason), json::field("server", &Closed::server, json::defaulted));
}

struct Key {
  std::uint16_t usage = 0;
};
constexpr auto json_record(json::Tag<Key>) {
  return json::strict_record(json::field("usage", &Key::usage));
}

// Empty, so it needs no `json_record`: it gets a record without fields, which skips unknown keys
// but takes no further array elements.
struct Prewarm {};

using Message = std::variant<Closed, Key, Prewarm>;
// Found although `Message` is only an alias of a standard type, because argument-dependent lookup
// also searches the namespace of the variant's alternatives.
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
  // The array form goes by position; it stops before `retries`, which is defaulted.
  EXPECT_EQ(json::read<Server>(R"([["a","ä\n"],null,"x"])"), server);
}

TEST(Json, a_record_refuses_what_its_table_does_not_allow) {
  // Besides missing, repeated and miscased keys, this pins that `defaulted` allows absence but not
  // null, and that 1.0 is no whole number. As arrays, two elements end before `credential` and
  // five are one too many.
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
  // `tenant` comes back as null while the absent `delay` stays absent, which is the difference
  // `omitted_when_none` makes.
  EXPECT_EQ(json::write(json::read<Login>(plain)), plain);
  Login login = json::read<Login>(plain);
  login.tenant = login.device;
  // Zero is a value, so the field is written; only an empty optional is left out.
  login.delay = 0;
  const SecretText text = json::write(login);
  EXPECT_NE(text.view().find(R"("tenant":[0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,10],"delay":0)"), std::string_view::npos);
  EXPECT_EQ(json::write(json::read<Login>(text)), text);
  // Cuts off the closing brace to append one more member, which the strict record refuses.
  EXPECT_THROW(json::read<Login>(plain.substr(0, plain.size() - 1) + R"(,"note":1})"), json::Error);
}

TEST(Json, a_variant_is_told_by_its_tag) {
  // The tag stands last here, so the fields before it can only be decoded in the second pass.
  const auto closed = json::read<Message>(R"({"reason":"expired","else":1,"server":null,"type":"closed"})");
  EXPECT_EQ(std::get<Closed>(closed).reason, Reason::expired);
  EXPECT_EQ(json::write(closed), R"({"type":"closed","reason":"expired","server":null})");
  // In the array form the tag comes first and the fields follow in table order.
  EXPECT_EQ(std::get<Closed>(json::read<Message>(R"(["closed",{"rejected":{}}])")).reason, Reason::rejected);
  EXPECT_EQ(std::get<Key>(json::read<Message>(R"({"type":"key","usage":4})")).usage, 4);
  EXPECT_EQ(json::write(json::read<Message>(R"({"more":{},"type":"prewarm"})")), R"({"type":"prewarm"})");
  // A tag must be present, a text, spelled exactly and given once. `Key` is strict and refuses
  // `more`, though it lets the tag itself pass.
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
  // 18446744073709551615 is the largest unsigned 64-bit number and would lose digits as a double.
  const auto tree = json::read<json::Value>(R"({"b":1,"a":[true,-2,2.50,null,18446744073709551615],"b":"x"})");
  EXPECT_EQ(json::write(tree), R"({"a":[true,-2,2.5,null,18446744073709551615],"b":"x"})");
  EXPECT_EQ(tree, json::object({{"b", "x"}, {"a", tree["a"]}}));
  // A missing key reads as null, and so does a key looked up in that null, so lookups can be
  // chained.
  EXPECT_EQ(tree["c"]["d"], nullptr);
  EXPECT_EQ(json::from_value<Server>(json::to_value(Server{})), Server{});
}

TEST(Json, the_grammar_is_strict_and_skipping_is_only_lenient_about_contents) {
  struct Case {
    std::string text;
    // Whether a full read succeeds, which also needs valid contents.
    bool readable;
    // Whether the grammar alone is right. Lone surrogates, bytes that are not UTF-8 and numbers
    // too large for a double pass here but cannot be read.
    bool skippable;
  };
  const Case cases[] = {
      {" \t\r\n[ \"a\" , { \"b\" : null } , [ ] , { } ] \n", true, true},
      {R"("\"\\\/\b\f\n\r\t\u00e4\ud83d\ude00")", true, true},
      {"\"\x7f\"", true, true},
      {"", false, false},
      {" ", false, false},
      {"\xef\xbb\xbf{}", false, false},
      {"\v1", false, false},
      {"1 // one", false, false},
      {"{} {}", false, false},
      {std::string("{}\0", 3), false, false},
      {"nul", false, false},
      {"nulL", false, false},
      {"True", false, false},
      {"[1,]", false, false},
      {"[,1]", false, false},
      {"[1 2]", false, false},
      {"[1}", false, false},
      {"[[1]", false, false},
      {R"({"a":1,})", false, false},
      {R"({"a" 1})", false, false},
      {R"({"a":})", false, false},
      {R"({"a"})", false, false},
      {"{a:1}", false, false},
      {"{1:1}", false, false},
      {R"("a)", false, false},
      {R"("\)", false, false},
      {R"("\x")", false, false},
      {R"("\u12g4")", false, false},
      {R"("\u12)", false, false},
      {"\"\n\"", false, false},
      {R"("\ud800")", false, true},
      {R"("\ud800\n")", false, true},
      {R"("\ud800\u0041")", false, true},
      {R"("\udc00\ud800")", false, true},
      {"\"\xff\"", false, true},
      {"{\"\xff\":1}", false, true},
      {"1e999", false, true},
  };
  for (const Case& each : cases) {
    EXPECT_EQ(json::try_read<json::Value>(each.text).has_value(), each.readable) << each.text;
    // Puts the text under a key that `Prewarm` does not know. The first pass over a tagged object
    // holds such values instead of skipping them, so the outcome must follow `readable`, not
    // `skippable`.
    const std::string inside = R"({"usage":4,"type":"prewarm","unknown":)" + each.text + "}";
    EXPECT_EQ(json::try_read<Message>(inside).has_value(), each.readable) << "held: " << each.text;
    const auto skip = [&] {
      json::Reader reader(as_bytes(each.text));
      reader.skip();
      // `skip` takes just one value; without this call `{} {}` would pass.
      reader.finish();
    };
    if (each.skippable) {
      EXPECT_NO_THROW(skip()) << each.text;
    } else {
      EXPECT_THROW(skip(), json::Error) << each.text;
    }
  }
}

// Checks that both limits of `T` are read exactly and that their outer neighbours are refused,
// along with numbers in floating form, "-0" among them, and values of other kinds.
template <class T>
void expect_range(const std::string& lowest, const std::string& highest, const std::string& below,
                  const std::string& above) {
  EXPECT_EQ(json::read<T>(lowest), std::numeric_limits<T>::min());
  EXPECT_EQ(json::read<T>(highest), std::numeric_limits<T>::max());
  for (const std::string& text : {below, above, std::string("1.0"), std::string("5e0"), std::string("-0"),
                                  std::string("\"5\""), std::string("null"), std::string("true")}) {
    EXPECT_THROW(json::read<T>(text), json::Error) << text;
  }
}

TEST(Json, whole_numbers_must_fit_their_type) {
  expect_range<std::uint8_t>("0", "255", "-1", "256");
  expect_range<std::uint16_t>("0", "65535", "-1", "65536");
  expect_range<std::uint32_t>("0", "4294967295", "-1", "4294967296");
  // One above the limit no longer fits 64 bits and arrives as a double, so it is refused for not
  // being whole.
  expect_range<std::uint64_t>("0", "18446744073709551615", "-1", "18446744073709551616");
  expect_range<std::int32_t>("-2147483648", "2147483647", "-2147483649", "2147483648");
  // 9223372036854775808 still arrives as an unsigned whole number, so here the range check has to
  // refuse it.
  expect_range<std::int64_t>("-9223372036854775808", "9223372036854775807", "-9223372036854775809",
                             "9223372036854775808");
}

TEST(Json, lists_of_fixed_size_are_exact) {
  using Pair = std::array<std::uint8_t, 2>;
  EXPECT_EQ(json::read<Pair>("[0,255]"), (Pair{0, 255}));
  // The length must match, and each element must fit its byte. Hex text is not taken either, since
  // that form has to be asked for with `as`.
  for (const char* text : {"[1]", "[1,2,3]", "[1,256]", "[1,-1]", "[1,1.5]", "[1,2", "\"0102\"", "null"}) {
    EXPECT_THROW(json::read<Pair>(text), json::Error) << text;
  }
  EXPECT_EQ(json::read<Bytes>("[]"), Bytes{});
  // A pair is a list of two, and a `Uuid` is also read without its dashes.
  EXPECT_EQ((json::read<std::pair<Uuid, std::string>>(R"(["00000000000000000000000000000000","x"])").second), "x");
}

TEST(Json, a_held_value_is_decoded_later_with_its_repeated_keys) {
  const std::string text = R"({"a":{"usage":1,"usage":2},"b":[1],"b": {"usage":7} })";
  // The map keeps the last `b`, while the repeated `usage` inside `a` goes unnoticed until that
  // value is decoded.
  const auto held = json::read<std::map<std::string, json::Held>>(text);
  EXPECT_THROW(held.at("a").read<Key>(), json::Error);
  EXPECT_EQ(held.at("b").read<Key>().usage, 7);
  // Held values are written back as they stood, repeated keys included, without the white space
  // around them.
  EXPECT_EQ(json::write(held), R"({"a":{"usage":1,"usage":2},"b":{"usage":7}})");
}

TEST(Json, a_failure_never_tells_what_was_found) {
  // The marker word stands in turn as unknown key, wrong value, trailing text, whole document and
  // surplus element, so that different failures get the chance to leak it.
  for (const char* text : {
           R"({"hunter2":1,"usage":4})",
           R"({"usage":"hunter2"})",
           R"({"usage":4} hunter2)",
           R"("hunter2")",
           R"([4,"hunter2"])",
       }) {
    try {
      json::read<Key>(text);
      // Without this, a text that is wrongly accepted would pass the test unseen.
      ADD_FAILURE() << text;
    } catch (const json::Error& error) {
      EXPECT_EQ(std::string_view(error.what()).find("hunter2"), std::string_view::npos) << error.what();
    }
  }
}

TEST(Json, texts_and_floating_numbers_are_written_in_one_form) {
  // Only quotes, backslashes and control characters are escaped; the slash, 0x7f and non-ASCII
  // letters are written as they are.
  EXPECT_EQ(json::write(std::string("\"\\/\b\f\n\r\t\x01\x1f\x7f\u00e4")),
            "\"\\\"\\\\/\\b\\f\\n\\r\\t\\u0001\\u001f\x7f\u00e4\"");
  // A float gets the digits it needs as a float: widened to double first, 0.1f would show
  // 0.10000000149. Whole values keep ".0" so that they read back as floating, and what JSON cannot
  // express becomes null.
  const std::pair<float, std::string_view> cases[] = {
      {0.1f, "0.1"},          {3.0f, "3.0"},
      {-0.0f, "-0.0"},        {16777216.0f, "16777216.0"},
      {1e30f, "1e+30"},       {std::numeric_limits<float>::infinity(), "null"},
      {std::nanf(""), "null"}};
  for (const auto& [number, text] : cases) EXPECT_EQ(json::write(number), text);
  EXPECT_EQ(json::write(0.1), "0.1");
}

TEST(Json, numbers_keep_their_64_bits_and_nothing_else_is_whole) {
  using json::Number;
  // Comparing variants also compares the alternative held, so 1.0 must not arrive as the integer
  // 1. Numbers just outside 64 bits turn into doubles, and zero stays zero whatever its exponent.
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
      {"0e99999999999999999999", 0.0},
      {"-12e-9223372036854775807", -0.0},
      {"4.9e-324", 4.9e-324},
  };
  for (const auto& [text, number] : cases) {
    json::Reader reader(as_bytes(text));
    EXPECT_EQ(reader.number(), number) << text;
  }
  const std::string zeros(400, '0');
  // Digits and exponent must be weighed together: 1 with 400 zeros is beyond a double, yet e-400
  // brings it back to 1.
  EXPECT_EQ(json::read<double>("1" + zeros + "e-400"), 1);
  EXPECT_EQ(json::read<double>("0." + zeros + "1e401"), 1);
  // First the spellings that JSON forbids, then values too large for a double. In the last one,
  // 800 zeros less 400 still leave 1e400.
  for (const std::string& text :
       {std::string("01"), std::string("-"), std::string("1."), std::string(".5"), std::string("+1"), std::string("1e"),
        std::string("1e999"), std::string("12e9223372036854775807"), std::string("1e99999999999999999999"), "1" + zeros,
        "-1" + zeros, "1" + zeros + zeros + "e-400"}) {
    EXPECT_THROW(json::read<double>(text), json::Error) << text;
  }
}

TEST(Json, nesting_is_limited_only_where_values_are_read) {
  const auto nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  // 127 levels are the deepest that a tree accepts.
  EXPECT_NO_THROW(json::read<json::Value>(nested(127)));
  EXPECT_THROW(json::read<json::Value>(nested(128)), json::Error);
  // The unknown key `deep` is skipped, not read, so a million levels pass.
  EXPECT_NO_THROW(json::read<Server>(R"({"deep":)" + nested(1'000'000) + R"(,"urls":[],"credential":""})"));
}

TEST(Json, the_pretty_layout_breaks_lines) {
  const auto tree = json::read<json::Value>(R"({"a":[1,{"b":{}}],"c":[]})");
  // Two spaces for each level and one after the colon; empty arrays and objects stay on one line.
  EXPECT_EQ(json::write(tree, json::Layout::pretty),
            "{\n  \"a\": [\n    1,\n    {\n      \"b\": {}\n    }\n  ],\n  \"c\": []\n}");
}

}  // namespace
}  // namespace zelto
