/*
 * Tests how a computer's key is made, stored, refused and used for signing. The fixture works in a
 * test home and turns an error into its sentence, or success into an empty one, so that cases can
 * compare texts. They put a damaged blob or something that is no file in the key's place, or kill
 * the process that makes the key, and then check both the answer and what lies on the disk.
 */
#include "account/device_identity.hpp"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "account/identity_cell.hpp"
#include "account/protected_record.hpp"
#include "base/deployment.hpp"
#include "base/error.hpp"
#include "support/processes.hpp"
#include "support/test_home.hpp"

namespace zelto::account {
namespace {

namespace fs = std::filesystem;
using platform::ProtectionScope;

class Identity : public test::TestHome {
protected:
  static std::string failure(const IdentityKind& kind, bool create) {
    try {
      load_or_create_identity(kind, create);
      return "";
    } catch (const EngineError& error) {
      return error.what();
    }
  }

  void store(BytesView blob) const {
    fs::create_directories(folder_);
    std::ofstream(file_, std::ios::binary) << as_text(blob);
  }

  const IdentityKind device_ = IdentityKind::device();
  const fs::path folder_ = home_ / "Zelto-Remote-Vara-QA";
  const fs::path file_ = folder_ / "device-identity-v1.dpapi";
};

TEST_F(Identity, is_made_once_and_kept) {
  EXPECT_EQ(failure(device_, false),
            "No saved device identity. Choose Create device identity to generate one locally.");
  const PublicKey key = load_or_create_identity(device_, true).public_key();
  EXPECT_EQ(load_or_create_identity(device_, true).public_key(), key);
  EXPECT_EQ(load_or_create_identity(device_, false).public_key(), key);

  const auto id = *Uuid::parse("0123ABCD-0000-4000-8000-00000000000F");
  EXPECT_EQ(failure(IdentityKind::personal(id), false), "Register this computer in Device settings first");
  EXPECT_NE(load_enrolled_device_identity(id, true).public_key(), key);
  load_rapid_assist_identity();
  // The id is written in upper case above and in lower case in the name. The third name spells the
  // bytes of `rapid_assist_id` in hex: 'R', 'A', 'P', 'I' give 52415049, and the final 0, 0, 0, 1
  // give 00000001.
  EXPECT_EQ(names_in(folder_), (std::vector<std::string>{
                                   "device-identity-v1.dpapi",
                                   "personal-0123abcd-0000-4000-8000-00000000000f-v1.dpapi",
                                   "personal-52415049-442d-4153-5349-535400000001-v1.dpapi",
                               }));
}

TEST_F(Identity, a_killed_process_leaves_none_or_a_whole_one) {
  int whole = 0;
  const int deaths = test::kill_at_each_step([&] { load_or_create_identity(device_, true); },
                                             [&] {
                                               // A death may leave no file, but one that is there
                                               // must load without leave to make another.
                                               if (fs::exists(file_)) {
                                                 EXPECT_EQ(failure(device_, false), "");
                                                 ++whole;
                                               }
                                               fs::remove_all(folder_);
                                               fs::remove_all(home_ / "zelto-remote-keys");
                                             });
  // Deaths before the file was there and after it must both have occurred, or the check above
  // would have proved little.
  EXPECT_GT(whole, 0);
  EXPECT_LT(whole, deaths);
}

TEST_F(Identity, what_cannot_be_read_is_told_and_left_alone) {
  Bytes record = Bytes(47);
  std::ranges::copy(as_bytes("ZELTO-IDENTITY\x01"), record.begin());
  const auto protect = [](BytesView record) { return protect_record(record, ProtectionScope::user); };
  const Bytes sound = protect(record);
  const std::string invalid = "Stored device identity is invalid; it was not overwritten";
  Bytes next_version = record;
  // Index 14 is the last of the 15 magic bytes. The length stays right, so only the version is at
  // fault.
  next_version[14] = 2;
  Bytes damaged = sound;
  // One flipped bit is enough in either place, and the codes differ: 0x8007000D for the last byte,
  // 0x8009000B for the one at index 5.
  damaged.back() ^= 1;
  Bytes foreign = sound;
  foreign[5] ^= 1;
  const std::pair<Bytes, std::string> cases[] = {
      {{}, "Invalid encrypted identity size"},
      {Bytes(5000), "Invalid encrypted identity size"},
      {damaged, "Windows user DPAPI failed (HRESULT(0x8007000D)); identity was not replaced"},
      {foreign, "Windows user DPAPI failed (HRESULT(0x8009000B)); identity was not replaced"},
      {protect(next_version), invalid},
      {protect(BytesView(record).first(46)), invalid},
      {protect(Bytes(48)), invalid},
      {sound, ""},
  };
  for (const auto& [blob, sentence] : cases) {
    store(blob);
    // `create` is true to show that even leave to make a key doesn't replace what is there.
    EXPECT_EQ(failure(device_, true), sentence);
    EXPECT_EQ(content(file_), as_text(blob));
  }

  fs::remove(file_);
  // Opening a pipe for reading normally waits for a writer, so a call that treated it like a plain
  // file could hang here.
  ASSERT_EQ(::mkfifo(file_.c_str(), 0600), 0);
  EXPECT_EQ(failure(device_, true), "Identity record is not a file");
  fs::remove(file_);
  fs::create_directory(file_);
  EXPECT_EQ(failure(device_, true), "Cannot read stored device identity");
  EXPECT_EQ(names_in(folder_), std::vector<std::string>{"device-identity-v1.dpapi"});
}

TEST_F(Identity, a_cell_signs_only_with_what_it_holds) {
  IdentityCell cell;
  const std::string request = deployment().labels.self_removal + "\nrest";
  const auto sign = [&](std::string_view text) -> std::string {
    try {
      const Signature signature = sign_device_self_removal(cell, text);
      const PublicKey key = current_device_identity(cell).public_key();
      return verify_signature(key, as_bytes(text), signature) ? "signed" : "wrongly signed";
    } catch (const EngineError& error) {
      return error.what();
    }
  };
  // Text and cell are both wrong here, and the sentence is about the text: it is judged first.
  EXPECT_EQ(sign("other text"), "Only a self-removal request can be signed here");
  EXPECT_EQ(sign(request), "Load the saved device identity first");
  EXPECT_THROW(open_device_identity(cell, false), EngineError);
  const std::string key = open_device_identity(cell, true).public_key;
  fs::remove_all(folder_);
  EXPECT_EQ(open_device_identity(cell, false).public_key, key) << "the disk is read once";
  EXPECT_EQ(sign(request), "signed");
  // The label alone is not enough; the line break after it has to be there, too.
  EXPECT_EQ(sign(deployment().labels.self_removal), "Only a self-removal request can be signed here");
}

}  // namespace
}  // namespace zelto::account
