/*
 * Plays an update through against local services. `publish` sets up a release, and `fetch` asks
 * for its manifest, downloads the file, checks its signer and runs it. The outcome is one string,
 * either file name and exit code or the text of the error, so a table can hold good and bad cases
 * alike. The fetches of a test share one folder, so a case also meets what the one before it left
 * there.
 */
#include "upkeep/update_download.hpp"

#include <gtest/gtest.h>

#include "async/runtime.hpp"
#include "base/deployment.hpp"
#include "base/error.hpp"
#include "support/full_disk.hpp"
#include "support/local_services.hpp"
#include "support/test_home.hpp"
#include "upkeep/code_signature.hpp"
#include "upkeep/update_information.hpp"

namespace zelto::upkeep {
namespace {

const std::string fine = "zelto-remote-2.3.0-setup.exe 7";
const std::string wrong = "The downloaded update does not match its signature";

class UpdateDownload : public test::TestHome {
protected:
  // `more` is put straight behind the first member, so it must be empty or begin with a comma. The
  // program exits with 7, which is the number at the end of `fine`.
  void publish(std::string_view more = "") {
    services_.control("release",
                      json::read<json::Value>(fmt::format(R"({{"program":"#!/bin/sh\nexit 7\n"{}}})", more)));
  }

  /// What the program does that was fetched and found good, or why there is none.
  std::string fetch() {
    const auto steps = [](std::filesystem::path folder) -> async::Awaitable<std::filesystem::path> {
      co_return co_await download_update(co_await fetch_update_information(this_target), folder);
    };
    try {
      const std::filesystem::path file = runtime_.spawn(steps(folder_)).wait().value();
      check_update_signer(file);
      // Nothing else may lie in the folder, such as a partial file from an earlier attempt.
      EXPECT_EQ(names_in(folder_), std::vector<std::string>{file.filename()});
      // `std::system` returns a wait status, from which `WEXITSTATUS` takes the 7. Running the
      // file also shows that it was made executable.
      return fmt::format("{} {}", file.filename().string(), WEXITSTATUS(std::system(file.c_str())));
    } catch (const EngineError& failure) {
      return failure.what();
    }
  }

  test::LocalServices services_;
  async::Runtime runtime_{{"test"}};
  const std::filesystem::path folder_ = home_ / "updates" / "2.3.0";
};

TEST_F(UpdateDownload, accepts_only_what_was_announced_and_signed) {
  const std::string unsigned_one = "The update is not signed by Zelto";
  // A path that ends in a slash has no file name, and the program is then saved as `update`. An
  // announced size above the real one ends as a mismatch, one below it as a download that is too
  // large.
  const std::pair<std::string, std::string> cases[] = {
      {"", fine},
      {R"(,"file":"files/","platform":"windows")", "update 7"},
      {R"(,"signer":null)", unsigned_one},
      {R"(,"signer":"localhost")", unsigned_one},
      {R"(,"key":"somebody else")", unsigned_one},
      {R"(,"channel":"beta")", "The update does not belong to this app"},
      {R"(,"sha256":")" + std::string(64, 'a') + '"', wrong},
      {R"(,"size":100000)", wrong},
      {R"(,"size":100)", "The update download is larger than announced"},
      {"", fine},
  };
  for (const auto& [more, expected] : cases) {
    publish(more);
    EXPECT_EQ(fetch(), expected) << more;
    // A mismatch takes the folder away too. The case with size 100 follows two of these, so the
    // folder must have been made anew before that download failed.
    EXPECT_EQ(std::filesystem::exists(folder_), expected != wrong);
  }
}

TEST_F(UpdateDownload, begins_anew_after_trouble_on_the_way) {
  publish();
  const std::string missing = "The update could not be downloaded";
  // An answer cut off before it begins counts as missing, one cut off after ten bytes as
  // interrupted. The body of a 302 is taken for the file and fails as a mismatch.
  const std::pair<const char*, std::string> cases[] = {
      {R"({"status":404})", missing},
      {R"({"status":503})", missing},
      {R"({"silent":true,"cut":true})", missing},
      {R"({"status":302,"body":"<html>"})", wrong},
      {R"({"deliver":10,"cut":true})", "The update download was interrupted"},
      {R"({"alter":0})", wrong},
      {R"({"size":10000})", "The update download is larger than announced"},
      {R"({"size":10000,"unannounced":true})", "The update download is larger than announced"},
  };
  for (const auto& [fault, expected] : cases) {
    services_.spoil("/storage/v1/object/public/remote-updates/files/zelto-remote-2.3.0-setup.exe", fault);
    EXPECT_EQ(fetch(), expected) << fault;
    // The fault is used up by the first fetch, and nothing that it left may hinder the second.
    EXPECT_EQ(fetch(), fine);
  }
}

TEST_F(UpdateDownload, has_a_signature_over_every_byte) {
  publish();
  ASSERT_EQ(fetch(), fine);
  const std::filesystem::path file = folder_ / "zelto-remote-2.3.0-setup.exe";
  const std::string program = content(file);
  const auto is_signed = [&](const std::string& changed) {
    // The stream is a temporary that closes at the end of this statement, so the bytes are written
    // before the signature is read.
    std::ofstream(file, std::ios::binary) << changed;
    return is_signed_with(file, deployment().maker_certificate);
  };
  // Works on a copy, so each case differs from the good file in one byte.
  const auto with = [&](std::size_t place, char mark) { return std::string(program).replace(place, 1, 1, mark); };
  EXPECT_TRUE(is_signed(program));
  EXPECT_FALSE(is_signed(with(0, ' ')));
  // The script is 17 bytes long, so place 20 lies behind it.
  EXPECT_FALSE(is_signed(with(20, 'x'))) << "in the signature";
  // The file ends in four bytes of length and the mark `ZSIG`, so the length reaches from size - 8
  // to size - 5.
  EXPECT_FALSE(is_signed(with(program.size() - 8, '\0'))) << "in its length";
  EXPECT_FALSE(is_signed(with(program.size() - 5, '\x7f'))) << "longer than the program";
  EXPECT_FALSE(is_signed(" " + program));
  EXPECT_FALSE(is_signed(program + " "));
  EXPECT_FALSE(is_signed(""));
  EXPECT_FALSE(is_signed(std::string(4, '\0') + "ZSIG"));
}

TEST_F(UpdateDownload, needs_room_on_the_disk) {
  publish();
  {
    // Lasts until the end of this block, so the last line of the test's first half has room again.
    const test::FullDisk full(100);
    EXPECT_EQ(fetch(), "Cannot save the update");
  }
  EXPECT_TRUE(std::filesystem::is_empty(folder_)) << "and takes none away";
  EXPECT_EQ(fetch(), fine);

  // A file in place of the parent folder makes it impossible to create the version's folder in it.
  std::filesystem::remove_all(home_ / "updates");
  std::ofstream(home_ / "updates") << "a file";
  EXPECT_EQ(fetch(), "Cannot prepare the update download");
}

}  // namespace
}  // namespace zelto::upkeep
