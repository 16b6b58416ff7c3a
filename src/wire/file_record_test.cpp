/*
 * Pins down the bytes of file records and the limits on their values and names. Each limit case
 * goes through `encode_file_record`, and what it accepts goes back through `decode_file_record`,
 * whole, with a byte added and cut short. File names are also put to `file_name_is_transferable`
 * directly.
 */
#include "wire/file_record.hpp"

#include <gtest/gtest.h>

#include <string>

#include "base/encoding.hpp"

namespace zelto::wire {
namespace {

constexpr std::uint64_t most = largest_transferred_file;
// The bytes not given here are zero, as the id in `header` shows.
const Uuid id{{1, 2, 3}};

TEST(FileRecord, has_a_fixed_form) {
  const Bytes chunk = {7, 8};
  const Digest digest{9};
  // Four fixed bytes, the kind 02 and the 16 bytes of `id`. `substr(10)` drops the first five
  // bytes, ten hex digits, so that other kinds can reuse the id.
  const std::string header =
      "5a46423102"
      "01020300000000000000000000000000";
  // "refused" is no hex, so a failed encoding shows up as a mismatch.
  const auto encoded = [](const file::Message& message) {
    const auto record = encode_file_record({id, message});
    return record ? to_hex(*record) : "refused";
  };
  // Position 256 fills eight bytes, high byte first, and the chunk follows without a length.
  EXPECT_EQ(encoded(file::Data{256, chunk}), header + "00000000000001000708");
  EXPECT_EQ(encoded(file::Offer{5, "a.b"}), "5a46423100" + header.substr(10) + "00000000000000050003612e62");
  EXPECT_EQ(encoded(file::Decline{4}), "5a46423105" + header.substr(10) + "04");
  EXPECT_EQ(encoded(file::Confirm{digest}), "5a46423107" + header.substr(10) + to_hex(digest));
}

/// What one side refuses to send, the other refuses to read.
TEST(FileRecord, stays_within_its_limits) {
  // One byte over the limit, so `whole` is too long and `first(3000)` just fits.
  const Bytes chunk(3001, 1);
  const BytesView whole(chunk);
  const std::string name(240, 'x');
  // A chunk's end counts, not its start: most - 2999 + 3000 is one byte too far. UINT64_MAX + 1
  // would wrap to 0, so a plain sum could not catch that case.
  const struct {
    const char* description;
    file::Message message;
    bool is_valid;
  } cases[] = {
      {"empty file", file::Offer{0, "a"}, true},
      {"largest file", file::Offer{most, name}, true},
      {"too large a file", file::Offer{most + 1, "a"}, false},
      {"no name", file::Offer{1, ""}, false},
      {"a path", file::Offer{1, "../a"}, false},
      {"largest chunk", file::Data{most - 3000, whole.first(3000)}, true},
      {"chunk beyond the largest file", file::Data{most - 2999, whole.first(3000)}, false},
      {"chunk at the end of all numbers", file::Data{UINT64_MAX, whole.first(1)}, false},
      {"too long a chunk", file::Data{0, whole}, false},
      {"no chunk", file::Data{0, {}}, false},
      {"everything stored", file::Ack{most}, true},
      {"more than everything", file::Ack{most + 1}, false},
      {"resumed at the end", file::Accept{most, {}}, true},
      {"resumed behind it", file::Accept{most + 1, {}}, false},
      {"last reason", file::Decline{4}, true},
      {"cancel", file::Cancel{}, true},
  };
  for (const auto& [description, message, is_valid] : cases) {
    const auto record = encode_file_record({id, message});
    EXPECT_EQ(record.has_value(), is_valid) << description;
    if (!record) continue;
    const auto read = decode_file_record(*record);
    ASSERT_TRUE(read) << description;
    EXPECT_EQ(read->message.index(), message.index());
    SecretBytes longer = *record;
    longer.push_back(1);
    // Data is left out: without a length field, an added byte belongs to the chunk.
    if (message.index() != 2) EXPECT_FALSE(decode_file_record(longer)) << description;
    // The shortest Data record has 30 bytes: 21 of header, 8 of position and 1 of chunk. Cut to 30
    // or more, a longer one would still be valid.
    for (std::size_t size = 0; size < std::min<std::size_t>(record->size(), 30); ++size) {
      EXPECT_FALSE(decode_file_record(BytesView(*record).first(size))) << description << " cut to " << size;
    }
  }
  // A transfer id of zeros is refused, even for a message without fields.
  EXPECT_FALSE(encode_file_record({{}, file::Cancel{}}));
  SecretBytes record = encode_file_record({id, file::Decline{4}}).value();
  // The reason is the last byte of a Decline.
  record.back() = 5;
  EXPECT_FALSE(decode_file_record(record)) << "unknown reason";
  // Byte 4 is the kind. The alternatives of `Message` are numbered 0 to 7, so 8 is the first
  // unknown one.
  record[4] = 8;
  EXPECT_FALSE(decode_file_record(record)) << "unknown kind";
}

TEST(FileName, crosses_only_when_every_system_can_save_it) {
  // The limit of 240 counts bytes. Device names are matched in either case and up to the first
  // dot: "con.txt" fails, "a.con" passes. A superscript three counts as a digit after LPT. U+0085
  // is a control character, and U+202E reverses the text shown after it.
  const std::pair<std::string, bool> cases[] = {
      {"report.pdf", true},
      {"COM0", true},
      {"console", true},
      {"a.con", true},
      {".profile", true},
      {"a<b>?*|\"", true},
      {"\xc3\xa9t\xc3\xa9", true},
      {std::string(240, 'x'), true},
      {std::string(241, 'x'), false},
      {"", false},
      {".", false},
      {"..", false},
      {"a.", false},
      {"a ", false},
      {"a/b", false},
      {"a\\b", false},
      {"a:b", false},
      {"a\nb", false},
      {"a\xc2\x85", false},
      {"con.txt", false},
      {"Com1", false},
      {"aux.tar.gz", false},
      {"LPT\xc2\xb3.log", false},
      {"txt.\xe2\x80\xae"
       "exe",
       false},
  };
  for (const auto& [name, is_good] : cases) EXPECT_EQ(file_name_is_transferable(name), is_good) << name;
}

}  // namespace
}  // namespace zelto::wire
