/*
 * Turns a document from the store into a manifest that may be acted upon. The envelope is parsed
 * and decoded first, then the signature is verified over the decoded bytes, and only then is the
 * manifest parsed and compared with channel and target. This order keeps unsigned contents from
 * being interpreted. Trouble with the form, the signature and the contents gives three different
 * messages.
 */
#include "upkeep/update_manifest.hpp"

#include <algorithm>

#include "base/encoding.hpp"
#include "base/error.hpp"
#include "base/release_version.hpp"
#include "base/text.hpp"

namespace zelto::upkeep {
namespace {

constexpr const char* invalid = "The update information is invalid";

/// Carries the signed bytes as they are, since another writer would order them in another way.
struct UpdateEnvelope {
  // Base64, like the signature; the decoded bytes are what was signed.
  std::string manifest;
  std::string signature;
};
constexpr auto json_record(json::Tag<UpdateEnvelope>) {
  return json::record(json::field("manifest", &UpdateEnvelope::manifest),
                      json::field("signature", &UpdateEnvelope::signature));
}

/// An object, since these records have no array form.
template <class T>
T read_document(BytesView text) try {
  // Looks at the kind first, because `json::read` would also take the members as an array. Both
  // calls can throw `json::Error`, which becomes the same message.
  require(json::Reader(text).kind() == json::Kind::object, invalid);
  return json::read<T>(text);
} catch (const json::Error&) {
  throw EngineError(invalid);
}

SecretBytes decode(std::string_view base64) {
  return require(from_base64(base64, Base64::standard), invalid);
}

// Letters of either case and digits always pass; `marks` adds to them.
bool holds_only(std::string_view text, std::string_view marks) {
  return std::ranges::all_of(text, [&](char c) {
    const char lower = to_ascii_lower(c);
    return (lower >= 'a' && lower <= 'z') || is_ascii_digit(c) || marks.find(c) != std::string_view::npos;
  });
}

/// It also names a folder on this computer.
bool is_plain_version(std::string_view version) {
  // The marks leave out slashes, and the parser refuses texts such as `..` or `v2.3.0`.
  return version.size() <= 100 && holds_only(version, ".-+") && parse_release_version(version);
}

// Two dots in a row are refused wherever they stand, so the path cannot climb out of `files/`. The
// bare `files/` passes.
bool is_store_file(std::string_view file) {
  return file.size() <= 200 && file.starts_with("files/") && file.find("..") == std::string_view::npos &&
         holds_only(file, "-./_");
}

}  // namespace

UpdateManifest verify_update_information(BytesView document, std::string_view channel, const PublicKey& key,
                                         const UpdateTarget& target) {
  // 300 MiB, as 300 × 1,048,576 bytes; exactly this size is still allowed.
  constexpr std::uint64_t largest_installer = 314'572'800;
  const auto envelope = read_document<UpdateEnvelope>(document);
  const SecretBytes manifest_text = decode(envelope.manifest);
  const SecretBytes signature_bytes = decode(envelope.signature);
  Signature signature;
  // Must come before the copy, which writes as many bytes as it is given into an array of fixed
  // size.
  require(signature_bytes.size() == signature.size(), invalid);
  std::ranges::copy(signature_bytes, signature.begin());
  require(verify_signature(key, manifest_text, signature), "The update is not signed by Zelto");

  auto manifest = read_document<UpdateManifest>(manifest_text);
  // Channel and target are compared although the address already named them, since a properly
  // signed manifest of another channel could lie there. The hash has to be 32 pairs of hexadecimal
  // digits; its value is not used here.
  require(manifest.product == "zelto-remote" && manifest.channel == channel && manifest.platform == target.platform &&
              manifest.arch == target.architecture && is_plain_version(manifest.version) &&
              is_store_file(manifest.file) && manifest.size >= 1 && manifest.size <= largest_installer &&
              decode_hex_pairs<32>(manifest.sha256),
          "The update does not belong to this app");
  return manifest;
}

}  // namespace zelto::upkeep
