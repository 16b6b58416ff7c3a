#include "backend/input_checks.hpp"

#include <gtest/gtest.h>

#include "backend/service_error.hpp"

namespace zelto::backend {
namespace {

/// What the check gives, or its sentence.
template <class Check>
std::string outcome(Check check) {
  try {
    const auto result = check();
    if constexpr (requires { result.has_value(); }) {
      return result ? std::string(*result) : "nothing";
    } else {
      return std::string(result);
    }
  } catch (const SaasError& error) {
    EXPECT_EQ(error.code, "22023");
    EXPECT_EQ(error.status, 400);
    return error.what();
  }
}

std::string umlauts(int count) {
  std::string text;
  for (int i = 0; i < count; ++i) text += "\xc3\xa4";
  return text;
}

TEST(InputChecks, names_are_measured_in_characters) {
  constexpr const char* refusal = "Enter a valid name";
  EXPECT_EQ(outcome([] { return checked_name(" \u3000 a b ", 60); }), "a b");
  EXPECT_EQ(outcome([] { return checked_name(" " + umlauts(60) + " ", 60); }), umlauts(60));
  EXPECT_EQ(outcome([] { return checked_name(umlauts(61), 60); }), refusal);
  EXPECT_EQ(outcome([] { return checked_name("a\tb", 60); }), refusal);
  EXPECT_EQ(outcome([] { return checked_name("  ", 60); }), refusal);

  const std::pair<std::string, bool> display_names[] = {
      {" " + umlauts(79), true}, {umlauts(81), false}, {"  ", false}, {"", false}, {"a\xc2\x85z", false}};
  for (const auto& [name, passes] : display_names) EXPECT_EQ(checked_display_name(name), passes) << name;
}

TEST(InputChecks, only_known_words_pass) {
  EXPECT_EQ(outcome([] { return parse_member_role("owner", true); }), "owner");
  EXPECT_EQ(outcome([] { return parse_member_role("owner", false); }), "Invalid role");
  EXPECT_EQ(outcome([] { return parse_member_role("Admin", true); }), "Invalid role");
  EXPECT_EQ(outcome([] { return parse_device_os("macos"); }), "macos");
  EXPECT_EQ(outcome([] { return parse_device_os("MacOS"); }), "Unsupported operating system");

  const std::pair<const char*, const char*> locales[] = {{"de-CH", "de"},   {" FR_fr", "fr"}, {"EN", "en"},
                                                         {"es", "nothing"}, {"", "nothing"},  {"deu", "nothing"}};
  for (const auto& [locale, language] : locales) EXPECT_EQ(outcome([&] { return mail_locale(locale); }), language);
}

TEST(InputChecks, a_report_ends_at_something_like_a_date) {
  const std::string longest(40, '1');
  constexpr const char* refusal = "Choose a valid period";
  const std::pair<std::string, std::string> bounds[] = {
      {" 2026-01-31T08:00:00+01:00 ", "2026-01-31T08:00:00+01:00"},
      {"  ", "nothing"},
      {longest, longest},
      {longest + "1", refusal},
      {"T08:00", refusal},
      {"31/01/2026", refusal},
  };
  for (const auto& [bound, expected] : bounds) {
    EXPECT_EQ(outcome([&] { return parse_report_period(bound); }), expected) << bound;
  }
}

TEST(InputChecks, notes_keep_their_lines) {
  constexpr const char* refusal = "Enter a note of at most 4000 characters";
  const std::pair<std::string, std::string> notes[] = {
      {"\n a\r\n\tb \r\n", "a\n\tb"}, {"\n\n", ""},      {umlauts(4'000), umlauts(4'000)},
      {umlauts(4'001), refusal},      {"a\rb", refusal},
  };
  for (const auto& [note, expected] : notes) EXPECT_EQ(outcome([&] { return normalize_session_note(note); }), expected);
}

TEST(InputChecks, hexadecimal_texts_have_their_exact_size_and_case) {
  EXPECT_EQ(bytea_hex_literal(std::array<std::uint8_t, 2>{0x00, 0xab}), "\\x00ab");

  EXPECT_EQ(parse_one_time_password(SecretText("0123456789aF")), SecretText("0123456789aF"));
  for (const char* wrong : {"0123456789a", "0123456789abc", "0123456789ag"}) {
    EXPECT_EQ(parse_one_time_password(SecretText(wrong)), std::nullopt) << wrong;
  }

  const wire::CommandSignature sound{.key_id = std::string(16, 'a'),
                                     .connection_id = 100'000'000,
                                     .issued_at = 1,
                                     .expires_at = 2,
                                     .nonce = std::string(64, '0'),
                                     .signature = std::string(128, 'f')};
  EXPECT_TRUE(command_signature_is_well_formed(sound));
  const std::pair<const char*, void (*)(wire::CommandSignature&)> changes[] = {
      {"key in capitals", [](auto& signature) { signature.key_id[0] = 'A'; }},
      {"short nonce", [](auto& signature) { signature.nonce.pop_back(); }},
      {"no digit", [](auto& signature) { signature.signature[0] = 'g'; }},
      {"connection ID", [](auto& signature) { signature.connection_id = 99'999'999; }},
      {"no lifetime", [](auto& signature) { signature.expires_at = 1; }},
  };
  for (const auto& [what, change] : changes) {
    wire::CommandSignature signature = sound;
    change(signature);
    EXPECT_FALSE(command_signature_is_well_formed(signature)) << what;
  }
}

}  // namespace
}  // namespace zelto::backend
