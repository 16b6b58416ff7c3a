/*
 * Checks the clipboard path from the bytes of single records, through whole payloads, to the
 * collecting of a transfer, and then the rules for received file names. The wire forms are
 * compared with fixed hex strings, so a change of layout fails here even if encoder and decoder
 * still agree with each other. Limits are tried on both sides of their edge. Time is passed in as
 * offsets from a fixed start, so no test has to wait.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "base/encoding.hpp"
#include "wire/clipboard_transaction.hpp"
#include "wire/received_file_name.hpp"

namespace zelto::wire {
namespace {

using namespace std::chrono_literals;

// Builds a raw record with a zeroed body of the given size, so that tests can also make records
// that clipboard_record_encode refuses to build.
Bytes record(std::uint8_t kind, std::uint64_t transaction, std::size_t body_size) {
  Bytes bytes;
  ByteWriter(bytes).text("ZCB1").u8(kind).u64(transaction);
  bytes.resize(bytes.size() + body_size);
  return bytes;
}

TEST(ClipboardRecord, crosses_in_its_binary_form) {
  const Bytes data = {1, 2, 3};
  Digest digest{};
  digest[0] = 0xaa;
  const auto begin = clipboard_record_encode({7, clipboard::Begin{258, digest}});
  ASSERT_TRUE(begin);
  // Magic, kind 1, transaction 7, then 258 as 00000102 with the high byte first. The digest is aa
  // and 31 zero bytes, which are 62 hex digits.
  EXPECT_EQ(to_hex(*begin), "5a43423101000000000000000700000102aa" + std::string(62, '0'));
  EXPECT_EQ(std::get<clipboard::Begin>(clipboard_record_parse(*begin)->body), (clipboard::Begin{258, digest}));

  const auto chunk = clipboard_record_encode({7, clipboard::Chunk{3072, data}});
  // The offset 3072 is 0c00 in hex. The data carry no length of their own and run to the end of
  // the record.
  EXPECT_EQ(to_hex(*chunk), "5a43423102000000000000000700000c00010203");
  const auto read = clipboard_record_parse(*chunk);
  EXPECT_EQ(to_hex(std::get<clipboard::Chunk>(read->body).data), "010203");

  // RequestBinary is the alternative with index 6 and has no body, so the record is just the
  // 13-byte header.
  EXPECT_EQ(to_hex(*clipboard_record_encode({1, clipboard::RequestBinary{}})), "5a434231060000000000000001");
}

TEST(ClipboardRecord, lengths_and_limits_are_exact) {
  struct Case {
    const char* name;
    Bytes bytes;
    bool accepted;
  };
  Bytes begin_at_limit = record(1, 1, 36);
  // The body starts at byte 13, right after the header, so the size becomes 0x02000000, which is
  // 33,554,432.
  begin_at_limit[13] = 2;
  Bytes begin_beyond_limit = begin_at_limit;
  // This is the lowest byte of the size and makes it one too large.
  begin_beyond_limit[16] = 1;
  // Four bytes of offset and two of data. The offset becomes 0x01ffffff, or 33,554,431, so the
  // data would end one past the limit; the copy that loses a byte ends exactly on it.
  Bytes chunk_beyond_limit = record(2, 1, 6);
  chunk_beyond_limit[13] = 1;
  chunk_beyond_limit[14] = chunk_beyond_limit[15] = chunk_beyond_limit[16] = 0xff;
  Bytes chunk_at_limit = chunk_beyond_limit;
  chunk_at_limit.pop_back();
  // The last case holds 12 bytes, one less than the header needs.
  const Case cases[] = {
      {"whole chunk", record(2, 1, 4 + 3072), true},
      {"chunk too long", record(2, 1, 4 + 3073), false},
      {"empty chunk", record(2, 1, 4), false},
      {"chunk up to the limit", chunk_at_limit, true},
      {"chunk beyond the limit", chunk_beyond_limit, false},
      {"largest begin", begin_at_limit, true},
      {"begin beyond the limit", begin_beyond_limit, false},
      {"begin too short", record(1, 1, 35), false},
      {"begin too long", record(1, 1, 37), false},
      {"end with a body", record(3, 1, 1), false},
      {"unknown kind", record(7, 1, 0), false},
      {"no transaction", record(3, 0, 0), false},
      {"cut short", Bytes{'Z', 'C', 'B', '1', 3, 0, 0, 0, 0, 0, 0, 1}, false},
  };
  for (const Case& test : cases) EXPECT_EQ(clipboard_record_parse(test.bytes).has_value(), test.accepted) << test.name;
  // These kinds have no body, so the header alone is a whole record.
  for (std::uint8_t kind : {0, 3, 4, 5, 6}) EXPECT_TRUE(clipboard_record_parse(record(kind, 1, 0))) << int(kind);

  const Bytes too_much(3073);
  EXPECT_FALSE(clipboard_record_encode({0, clipboard::End{}}));
  EXPECT_FALSE(clipboard_record_encode({1, clipboard::Begin{33'554'433, {}}}));
  EXPECT_FALSE(clipboard_record_encode({1, clipboard::Chunk{0, too_much}}));
  EXPECT_FALSE(clipboard_record_encode({1, clipboard::Chunk{0, {}}}));
}

TEST(ClipboardPayload, comes_back_as_it_went) {
  const auto bytes = [](std::string_view text) { return SecretBytes(text.begin(), text.end()); };
  // In the files case, 0002 is followed by the count 02, and then each file gives name length,
  // name, content length and contents. The empty file "b" still carries its four length bytes.
  const std::pair<ClipboardPayload, std::string> cases[] = {
      {clipboard::Text{SecretText("h\xc3\xa9")}, "68c3a9"},
      {clipboard::Picture{bytes("123456789")}, "0001313233343536373839"},
      {clipboard::Files{{{"a.txt", bytes("xy")}, {"b", {}}}}, "0002020005612e74787400000002787900016200000000"},
  };
  for (const auto& [payload, hex] : cases) {
    const auto encoded = encode_clipboard_payload(payload);
    ASSERT_TRUE(encoded) << hex;
    EXPECT_EQ(to_hex(*encoded), hex);
    EXPECT_EQ(decode_clipboard_payload(*encoded), payload) << hex;
  }
}

TEST(ClipboardPayload, refuses_what_may_not_reach_a_clipboard) {
  // The count 0x41 is 65 and is refused before a file is read. The file cut short announces 2
  // bytes and brings 1. The last case names its files "a" and "A".
  const std::pair<const char*, std::string> cases[] = {
      {"nothing", ""},
      {"no UTF-8", "61ff"},
      {"zero character", "6100"},
      {"unknown kind", "000361"},
      {"kind missing", "00"},
      {"picture of 8 bytes", "00013132333435363738"},
      {"no files", "000200"},
      {"65 files", "000241"},
      {"file cut short", "00020100016100000002ff"},
      {"byte behind the files", "0002010001610000000000"},
      {"unsafe name", "0002010003612f6200000000"},
      {"same name in other letters",
       "00020200016100000000"
       "00014100000000"},
  };
  for (const auto& [name, hex] : cases) EXPECT_FALSE(decode_clipboard_payload(*from_hex(hex))) << name;

  EXPECT_FALSE(encode_clipboard_payload(clipboard::Text{}));
  EXPECT_FALSE(encode_clipboard_payload(clipboard::Text{SecretText(std::string(1'048'577, 'a'))}));
  // The 2 bytes of framing bring this to 33,554,433, one over the limit.
  EXPECT_FALSE(encode_clipboard_payload(clipboard::Picture{SecretBytes(33'554'431)}));
  EXPECT_FALSE(encode_clipboard_payload(clipboard::Picture{SecretBytes(8)}));
  EXPECT_FALSE(encode_clipboard_payload(clipboard::Files{}));
  EXPECT_FALSE(encode_clipboard_payload(clipboard::Files{std::vector<clipboard::File>(65, {"a", {}})}));
  EXPECT_FALSE(encode_clipboard_payload(clipboard::Files{{{"../a", {}}}}));
}

// Provides a text of 3,075 bytes, which takes two chunks, and the records to send it as
// transaction 9. The chunks are views into content, so they must not outlive the fixture.
class ClipboardTransfer : public testing::Test {
protected:
  const Instant start{};
  const std::string content = std::string(3072, 'a') + "end";

  // The digest is that of content whatever size is announced, which lets a test try sizes that it
  // never sends.
  ClipboardRecord begin(std::uint32_t size) const { return {9, clipboard::Begin{size, sha256(as_bytes(content))}}; }
  ClipboardRecord chunk(std::uint32_t offset, std::size_t size = 3072) const {
    // The last chunk is shortened to what is left: at offset 3072 that is 3 bytes.
    return {9, clipboard::Chunk{offset, as_bytes(content).subspan(offset, std::min(size, content.size() - offset))}};
  }
  ClipboardTransaction begun() const { return *ClipboardTransaction::begin_text(begin(3075), start); }
};

TEST_F(ClipboardTransfer, collects_chunks_in_their_order_only) {
  ClipboardTransaction transfer = begun();
  EXPECT_FALSE(transfer.append(chunk(3072), start)) << "the first is missing";
  EXPECT_FALSE(transfer.append({8, chunk(0).body}, start)) << "another transfer";
  EXPECT_FALSE(transfer.append({9, clipboard::End{}}, start));
  EXPECT_TRUE(transfer.append(chunk(0), start));
  EXPECT_FALSE(transfer.append(chunk(0), start)) << "repeated";
  EXPECT_TRUE(transfer.append(chunk(3072), start));
  // The offset is the expected one here, so it is the announced size that refuses the byte.
  EXPECT_FALSE(transfer.append({9, clipboard::Chunk{3075, as_bytes("x")}}, start)) << "more than announced";
  EXPECT_EQ(std::move(transfer).finish_text(9, start + 14s), std::optional(SecretText(content)));
}

TEST_F(ClipboardTransfer, gives_nothing_unless_all_of_it_came_unchanged_and_in_time) {
  // Finishing uses up a transfer, so each check needs a newly filled one.
  const auto filled = [&] {
    ClipboardTransaction transfer = begun();
    EXPECT_TRUE(transfer.append(chunk(0), start) && transfer.append(chunk(3072), start));
    return transfer;
  };
  // The content begins with a nonzero byte, so finish_bytes decodes it as a text.
  EXPECT_TRUE(filled().finish_bytes(9, start));
  EXPECT_FALSE(filled().finish_bytes(8, start));
  // A finish at the deadline itself is already too late.
  EXPECT_FALSE(filled().finish_bytes(9, start + 15s));
  EXPECT_FALSE(begun().finish_bytes(9, start));

  ClipboardTransaction late = begun();
  EXPECT_FALSE(late.append(chunk(0), start + 15s));

  ClipboardTransaction altered = begun();
  // Length and offsets match the announcement, so append accepts the chunks and only the digest
  // gives the change away at the end.
  const std::string other(3075, 'b');
  EXPECT_TRUE(altered.append({9, clipboard::Chunk{0, as_bytes(other).first(3072)}}, start));
  EXPECT_TRUE(altered.append({9, clipboard::Chunk{3072, as_bytes(other).last(3)}}, start));
  EXPECT_FALSE(std::move(altered).finish_bytes(9, start));
}

TEST_F(ClipboardTransfer, limits_depend_on_the_kind) {
  EXPECT_TRUE(ClipboardTransaction::begin_text(begin(1'048'576), start));
  EXPECT_FALSE(ClipboardTransaction::begin_text(begin(1'048'577), start));
  const auto large = ClipboardTransaction::begin_large(begin(33'554'432), start);
  ASSERT_TRUE(large);
  EXPECT_EQ(large->deadline(), start + 120s);
  // Both kinds start with 120 s. A chunk at 80 s leaves the first deadline alone but moves that of
  // the print job to 80 + 120 = 200 s.
  for (const auto& [begin_kind, end] :
       {std::pair(&ClipboardTransaction::begin_large, 120s), {&ClipboardTransaction::begin_print_job, 200s}}) {
    ClipboardTransaction slow = begin_kind(begin(3075), start).value();
    EXPECT_TRUE(slow.append(chunk(0), start + 80s));
    EXPECT_EQ(slow.deadline(), start + end);
  }
  EXPECT_FALSE(ClipboardTransaction::begin_large({9, clipboard::End{}}, start));
}

TEST(ReceivedFileName, is_safe_on_every_system) {
  // Names that merely resemble Windows device names must pass, and so must letters outside ASCII
  // and a length of exactly 200 bytes.
  for (const std::string& name : {std::string("conx.txt"), std::string(".profile"), std::string("com10"),
                                  std::string("com0"), std::string("Bericht \xc3\xbc.pdf"), std::string(200, 'a')}) {
    EXPECT_TRUE(is_safe_received_file_name(name)) << name;
  }
  // Windows reserves CON and LPT9 in any letter case, and CON even with an extension. The bytes c2
  // 85 are the control character U+0085 in UTF-8.
  for (const std::string& name :
       {std::string(), std::string("."), std::string(".."), std::string("CON.txt"), std::string("lpt9"),
        std::string("a:b"), std::string("x|y"), std::string("a/b"), std::string("a\\b"), std::string("dot."),
        std::string("space "), std::string(" space"), std::string("a\tb"), std::string("a\x7f"),
        std::string("a\xc2\x85"), std::string(201, 'a')}) {
    EXPECT_FALSE(is_safe_received_file_name(name)) << name;
  }
}

}  // namespace
}  // namespace zelto::wire
