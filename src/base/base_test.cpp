#include <dlfcn.h>
#include <gtest/gtest.h>

#include <clocale>
#include <new>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "base/crypto.hpp"
#include "base/encoding.hpp"
#include "base/secret.hpp"
#include "base/text.hpp"
#include "base/uuid.hpp"

namespace {

bool has_locales = true;

}  // namespace

/// Stands before the C library's own.
extern "C" [[gnu::visibility("default")]] locale_t __newlocale(int mask, const char* name, locale_t base) noexcept {
  using Function = locale_t (*)(int, const char*, locale_t);
  static const auto original = reinterpret_cast<Function>(::dlsym(RTLD_NEXT, "__newlocale"));
  return has_locales ? original(mask, name, base) : nullptr;
}

namespace zelto {
namespace {

TEST(Bytes, a_short_read_gives_nothing_and_moves_nothing) {
  const Bytes bytes = {1, 2, 3};
  ByteReader reader(bytes);
  EXPECT_EQ(reader.u16(), 0x0102);
  EXPECT_EQ(reader.u32(), std::nullopt);
  EXPECT_EQ(reader.take(2), std::nullopt);
  EXPECT_EQ(reader.u8(), 3);
  EXPECT_TRUE(reader.at_end());
}

TEST(Bytes, numbers_come_back_in_both_byte_orders) {
  SecretBytes out;
  ByteWriter(out).u16(0x0102).u32_little(0x03040506).u64(7).text("x");
  ByteReader reader(out);
  EXPECT_EQ(reader.u16(), 0x0102);
  EXPECT_EQ(reader.u32_little(), 0x03040506u);
  EXPECT_EQ(reader.u64(), 7u);
  EXPECT_EQ(as_text(reader.rest()), "x");
}

TEST(Text, utf8_is_checked_strictly) {
  const std::pair<std::string, bool> cases[] = {
      {"", true},          {"a\xc3\xa4\xe2\x82\xac\xf0\x9f\x98\x80", true},
      {"\xc0\x80", false}, {"\xed\xa0\x80", false},
      {"\xe2\x82", false}, {"\xf4\x90\x80\x80", false},
      {"\x80", false},     {"\xe0\x9f\xbf", false},
  };
  for (const auto& [text, valid] : cases) EXPECT_EQ(is_valid_utf8(text), valid) << to_hex(as_bytes(text));
}

TEST(Text, broken_utf8_is_replaced_piece_by_piece) {
  const std::pair<std::string, std::string> cases[] = {
      {"a\xc3\xa4", "a\xc3\xa4"},
      {"\xe2\x82", "\ufffd"},
      {"\xe2\x82x\xff", "\ufffdx\ufffd"},
      {"\xf0\x9f\x98\xf0\x9f\x98\x80", "\ufffd\U0001f600"},
      {"\xed\xa0\x80", "\ufffd\ufffd\ufffd"},
      {"\xc0\x80", "\ufffd\ufffd"},
  };
  for (const auto& [bytes, text] : cases) {
    std::string repaired;
    append_repaired(repaired, bytes);
    EXPECT_EQ(repaired, text) << to_hex(as_bytes(bytes));
  }
}

TEST(Text, trims_every_kind_of_white_space) {
  EXPECT_EQ(trim("\xe3\x80\x80 \t a b\xc2\xa0\xe2\x80\xa8"), "a b");
  EXPECT_EQ(trim(" \n"), "");
}

TEST(Text, small_letters_exist_in_every_script) {
  EXPECT_EQ(to_lower("\u00c4RGER \u0416 \u039f\u03a3 1"), "\u00e4rger \u0436 \u03bf\u03c3 1");
  EXPECT_EQ(to_lower("\u03bf\u03c2"), to_lower("\u039f\u03a3"));
}

TEST(Text, ascii_letters_become_small_on_every_system) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, which has not looked for locales yet
  EXPECT_EXIT(
      {
        has_locales = false;
        std::exit(to_lower("\u00c4RGER") == "\u00c4rger" ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}

TEST(Text, tokens_between_commas_stay_as_they_are) {
  using Tokens = std::vector<std::string>;
  EXPECT_EQ(split_comma_tokens(""), Tokens{""});
  EXPECT_EQ(split_comma_tokens("a,, b,"), (Tokens{"a", "", " b", ""}));
  EXPECT_EQ(split_comma_tokens(std::string(20, ',')), Tokens(16));
}

TEST(Encoding, unknown_bytes_are_shown_without_control_characters) {
  EXPECT_EQ(printable_record_prefix(as_bytes("A \x7f\xffzB"), 5), "A...z");
  EXPECT_EQ(printable_record_prefix(as_bytes("ab"), 20), "ab");
}

TEST(Encoding, refuses_what_is_not_exact) {
  EXPECT_EQ(from_hex("0aF"), std::nullopt);
  EXPECT_EQ(from_hex("0g"), std::nullopt);
  EXPECT_EQ(from_hex("0aFf"), (Bytes{10, 255}));
  EXPECT_EQ(from_hex(""), Bytes{});
  EXPECT_EQ(decode_hex_pairs<2>("00Ff"), (std::array<std::uint8_t, 2>{0, 255}));
  for (const char* text : {"00", "00ff00", "0x0f", "+0ff", "00f "}) EXPECT_EQ(decode_hex_pairs<2>(text), std::nullopt);
  EXPECT_EQ(from_base64("YQ", Base64::standard), std::nullopt);
  EXPECT_EQ(from_base64("YR==", Base64::standard), std::nullopt);
  EXPECT_EQ(from_base64("Y Q==", Base64::standard), std::nullopt);
  EXPECT_EQ(as_text(from_base64("YQ==", Base64::standard).value()), "a");
  EXPECT_EQ(to_base64(Bytes{0xfb, 0xff}, Base64::url_unpadded), "-_8");
}

TEST(Clock, writes_dates_in_utc) {
  EXPECT_EQ(format_utc_timestamp(0), "1970-01-01T00:00:00Z");
  EXPECT_EQ(format_utc_timestamp(951'827'696), "2000-02-29T12:34:56Z");
  EXPECT_EQ(format_utc_timestamp(4'107'542'399), "2100-02-28T23:59:59Z");
}

TEST(Uuid, is_read_in_its_four_forms) {
  const std::string plain = "0102030405060708090a0B0c0D0e0f10";
  const std::string hyphenated = "01020304-0506-0708-090a-0b0c0d0e0f10";
  for (const std::string& text : {plain, hyphenated, "{" + hyphenated + "}", "URN:uuid:" + hyphenated}) {
    const auto id = Uuid::parse(text);
    ASSERT_TRUE(id) << text;
    EXPECT_EQ(id->text(), hyphenated);
  }
  for (const std::string& text : {std::string("12"), "{" + plain + "}", hyphenated + " ", "(" + hyphenated + ")",
                                  std::string("010203040506-0708-090a-0b0c0d0e0f10-")}) {
    EXPECT_FALSE(Uuid::parse(text)) << text;
  }
}

/// Looks at a block after it went back to the allocator: the memory belongs to the test all along.
TEST(Secret, memory_is_wiped_before_it_is_released) {
  alignas(std::max_align_t) static char memory[64];
  std::fill(std::begin(memory), std::end(memory), 'x');
  wipe(memory, 40);
  EXPECT_EQ(std::count(std::begin(memory), std::end(memory), 'x'), 24);
  SecretText text("short");
  text += " and then much longer than before";
  const SecretText moved = std::move(text);
  EXPECT_EQ(moved, std::string_view("short and then much longer than before"));
  EXPECT_TRUE(text.empty());  // NOLINT(bugprone-use-after-move): a moved secret leaves nothing behind
}

TEST(Crypto, a_digest_can_be_taken_between_two_pieces) {
  const std::string text = "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq";
  Sha256 hash;
  hash.add(as_bytes(text.substr(0, 3)));
  EXPECT_EQ(to_hex(hash.digest()), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  const Sha256 earlier = hash;
  hash.add(as_bytes(text.substr(3)));
  EXPECT_EQ(to_hex(hash.digest()), "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1");
  EXPECT_EQ(hash.digest(), sha256(as_bytes(text)));
  EXPECT_EQ(earlier.digest(), sha256(as_bytes("abc")));
}

TEST(Crypto, signatures_are_checked_strictly) {
  const SigningKey key = SigningKey::generate();
  const Bytes message = {1, 2, 3};
  Signature signature = key.sign(message);
  EXPECT_TRUE(verify_signature(key.public_key(), message, signature));
  signature[0] ^= 1;
  EXPECT_FALSE(verify_signature(key.public_key(), message, signature));
  PublicKey small_order{};
  small_order[0] = 1;
  EXPECT_FALSE(is_sound_public_key(small_order));
}

}  // namespace
}  // namespace zelto
