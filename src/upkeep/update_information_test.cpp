/*
 * Tests the manifest in two stages. `Verification` hands documents signed with a fresh key
 * directly to `verify_update_information`, without a network. `UpdateStore` sends real requests to
 * local services and so covers the channel, the address and faults in transit. Both turn the
 * result or the error into one string, which the tables compare.
 */
#include "upkeep/update_information.hpp"

#include <gtest/gtest.h>

#include <cstdlib>

#include "async/runtime.hpp"
#include "base/encoding.hpp"
#include "base/error.hpp"
#include "support/local_services.hpp"

namespace zelto::upkeep {
namespace {

// The three messages tell the stages of the check apart: a malformed document, a signature that
// does not fit, and signed contents meant for something else.
const std::string invalid = "The update information is invalid";
const std::string unsigned_one = "The update is not signed by Zelto";
const std::string foreign = "The update does not belong to this app";

std::string base64(BytesView bytes) {
  return to_base64(bytes, Base64::standard);
}

// Encodes the manifest text as it stands, so the signature is checked against exactly these bytes.
std::string document_of(std::string_view manifest, BytesView signature) {
  return std::string(
      json::write(json::object({{"manifest", base64(as_bytes(manifest))}, {"signature", base64(signature)}})).view());
}

class Verification : public testing::Test {
protected:
  // Returns a good manifest with one member changed. The good values sit on the limits where they
  // can: the largest size, the shortest path, capital digits in the hash and a zero date.
  static std::string manifest_with(std::string_view key, const json::Value& value) {
    auto manifest = json::object({{"product", "zelto-remote"},
                                  {"channel", "beta"},
                                  {"platform", "windows"},
                                  {"arch", "x64"},
                                  {"version", "2.3.0-beta.1+7"},
                                  {"file", "files/"},
                                  {"size", 314'572'800},
                                  {"sha256", std::string(64, 'F')},
                                  {"published", 0}});
    // Null stands for a missing member, so the key must then be one of those above. Other keys are
    // replaced or, like `more`, added.
    if (value.is_null()) {
      manifest.object()->erase(manifest.object()->find(key));
    } else {
      manifest.object()->insert_or_assign(SecretText(key), value);
    }
    return std::string(json::write(manifest).view());
  }

  std::string judge(std::string_view document) const {
    try {
      return verify_update_information(as_bytes(document), "beta", key_.public_key(), this_target).version;
    } catch (const EngineError& failure) {
      return failure.what();
    }
  }

  // Signs whatever it is given, so a refusal can only come from the form or the contents.
  std::string judge_signed(std::string_view manifest) const {
    return judge(document_of(manifest, key_.sign(as_bytes(manifest))));
  }

  const SigningKey key_ = SigningKey::generate();
};

TEST_F(Verification, accepts_only_what_was_signed_for_this_application) {
  // A missing member or a wrong type is `invalid`, a readable but unsuitable value `foreign`. The
  // long texts exceed their limits by one: 6 + 95 = 101 characters for a version, 6 + 195 = 201
  // for a file.
  const std::tuple<std::string_view, json::Value, std::string> cases[] = {
      {"more", 1, "2.3.0-beta.1+7"},
      {"version", "2", "2"},
      {"file", "files/setup.exe", "2.3.0-beta.1+7"},
      {"published", nullptr, invalid},
      {"size", "1", invalid},
      {"size", -1, invalid},
      {"size", 1.5, invalid},
      {"product", "zelto", foreign},
      {"channel", "stable", foreign},
      {"platform", "linux", foreign},
      {"arch", "arm64", foreign},
      {"version", "v2.3.0", foreign},
      {"version", "2.3.0-/../..", foreign},
      {"version", "2.3.0-" + std::string(95, 'a'), foreign},
      {"file", "downloads/setup.exe", foreign},
      {"file", "files/../setup.exe", foreign},
      {"file", "files/setup file.exe", foreign},
      {"file", "files/" + std::string(195, 'a'), foreign},
      {"size", 0, foreign},
      {"size", 314'572'801, foreign},
      {"sha256", std::string(63, 'a'), foreign},
      {"sha256", std::string(64, 'g'), foreign},
  };
  for (const auto& [key, value, expected] : cases) {
    EXPECT_EQ(judge_signed(manifest_with(key, value)), expected) << key << json::write(value).view();
  }
  // The members in order as an array, properly signed, are refused because a manifest must be an
  // object.
  EXPECT_EQ(judge_signed(R"(["zelto-remote","beta","windows","x64","2.3.0","files/",1,"",1])"), invalid);
}

TEST_F(Verification, believes_no_other_signature) {
  const std::string manifest = manifest_with("size", 1);
  const Signature signature = key_.sign(as_bytes(manifest));
  const std::string good = document_of(manifest, signature);
  EXPECT_EQ(judge(good), "2.3.0-beta.1+7");
  // With a space behind it the manifest still means the same, but the signature covers bytes and
  // not meaning.
  EXPECT_EQ(judge(document_of(manifest + " ", signature)), unsigned_one);
  EXPECT_EQ(judge(document_of(manifest, SigningKey::generate().sign(as_bytes(manifest)))), unsigned_one);
  // A signature of 63 bytes is refused for its length, before anything is verified.
  EXPECT_EQ(judge(document_of(manifest, BytesView(signature).first(63))), invalid);
  EXPECT_EQ(judge(R"({"manifest":"e30","signature":""})"), invalid) << "no padding";
  // `substr(1)` drops the opening brace, so the good document continues the object and brings a
  // second `manifest`.
  EXPECT_EQ(judge(R"({"manifest":"",)" + good.substr(1)), invalid) << "a member twice";
  for (const char* text : {"", "null", "[\"\",\"\"]", "{}", "<html>"}) EXPECT_EQ(judge(text), invalid) << text;
}

class UpdateStore : public testing::Test {
protected:
  // A channel set in the environment of whoever runs the tests would otherwise change the first
  // answer.
  UpdateStore() { ::unsetenv("ZELTO_UPDATE_CHANNEL"); }

  std::string ask() try {
    const UpdateManifest manifest = runtime_.spawn(fetch_update_information(this_target)).wait().value();
    return manifest.channel + " " + manifest.version;
  } catch (const EngineError& failure) {
    return failure.what();
  }

  test::LocalServices services_;
  async::Runtime runtime_{{"test"}};
};

TEST_F(UpdateStore, is_asked_for_the_chosen_channel) {
  // One character more than a channel may have.
  const std::string too_long(21, 'a');
  const std::pair<const char*, std::string> cases[] = {
      {"beta-2", "beta-2"}, {"", "stable"}, {"Beta", "stable"}, {"a/b", "stable"}, {too_long.c_str(), "stable"}};
  // Asked while the variable is unset, which differs from the empty value in the table.
  EXPECT_EQ(ask(), "stable 2.3.0");
  for (const auto& [chosen, channel] : cases) {
    ::setenv("ZELTO_UPDATE_CHANNEL", chosen, 1);
    EXPECT_EQ(ask(), channel + " 2.3.0");
  }
  ::unsetenv("ZELTO_UPDATE_CHANNEL");
  EXPECT_EQ(update_download_url(runtime_.spawn(fetch_update_information(this_target)).wait().value()),
            "https://localhost:9443/storage/v1/object/public/remote-updates/files/zelto-remote-2.3.0-setup.exe");
}

TEST_F(UpdateStore, may_say_nothing_useful) {
  constexpr const char* path = "/storage/v1/object/public/remote-updates/stable/windows-x64/latest.json";
  const std::string unavailable = "Update check unavailable";
  // An answer cut off after 100 bytes is `unavailable`, while a complete one that is no manifest
  // is `invalid`. The limit lies between 8,192 bytes, which pass, and 8,193.
  const std::pair<const char*, std::string> cases[] = {
      {R"({"status":404})", unavailable},
      {R"({"status":503})", unavailable},
      {R"({"silent":true,"cut":true})", unavailable},
      {R"({"deliver":100,"cut":true})", unavailable},
      {R"({"status":302})", "stable 2.3.0"},
      {R"({"body":"<html>"})", invalid},
      {R"({"size":8192})", "stable 2.3.0"},
      {R"({"size":8193})", invalid},
      {R"({"size":8193,"unannounced":true})", invalid},
  };
  for (const auto& [fault, expected] : cases) {
    // Spoils the next answer from this path, so it has to be set again before each question.
    services_.spoil(path, fault);
    EXPECT_EQ(ask(), expected) << fault;
  }
}

}  // namespace
}  // namespace zelto::upkeep
