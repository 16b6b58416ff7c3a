/*
 * Moves content between the local clipboard and the form in which it crosses to the other
 * computer. Reading takes the first kind that is there and checks sizes and names before anything
 * is sent; placing checks again what arrived, as it comes from another computer. Received files
 * are first written to a new private folder, and the clipboard is then given their paths. Both
 * ways begin by following the input desktop, before the clipboard is touched. Failures of the file
 * functions are turned into `EngineError`, the type that callers handle.
 */
#include "features/clipboard/clipboard_content.hpp"

#include <fmt/format.h>
#include <png.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <string>

#include "base/clock.hpp"
#include "base/error.hpp"
#include "base/overloaded.hpp"
#include "base/text.hpp"
#include "media/input_desktop.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"
#include "platform/persons_files.hpp"
#include "wire/clipboard_record.hpp"
#include "wire/received_file_name.hpp"

namespace zelto::features {
namespace {

namespace fs = std::filesystem;
namespace clipboard = wire::clipboard;

constexpr std::size_t most_files = 64;
// Counted on top of the contents, so that many tiny files are not free: 64 empty ones count as
// 19,200 bytes.
constexpr std::uint64_t size_beside_content = 300;  // of each file
constexpr std::uint64_t largest_files = wire::max_clipboard_size - 16;
constexpr std::size_t largest_picture = wire::max_clipboard_size - 2;
constexpr std::uint64_t most_pixels = 100'000'000;

[[noreturn]] void refuse_files(std::string_view reason) {
  throw EngineError(fmt::format("{}; use the Files tab for folders, many files or more than 32 MB", reason));
}

/// The host on the sign-in screen may open everything. Any program there can put any name on the clipboard, and only
/// the person's own can read what is stored for them.
std::unique_ptr<platform::PersonsFiles> rights_of_person() {
  // The callers keep the result in a local variable until they return, so it covers each file they
  // touch. Null means that the rights of the process itself are used.
  return media::sign_in_host_mode() ? std::make_unique<platform::PersonsFiles>() : nullptr;
}

// Adds the file to `total`, which the caller shares among all files of one copy, so the limit
// holds for their sum.
clipboard::File read_copied_file(const fs::path& path, std::uint64_t& total) {
  constexpr std::string_view unreadable = "A copied file can no longer be read";
  std::error_code error;
  // Does not follow links, so a link is seen as one and refused below instead of being read as its
  // target.
  const fs::file_status status = fs::symlink_status(path, error);
  require(!error && fs::exists(status), unreadable);
  if (fs::is_directory(status) || fs::is_symlink(status)) refuse_files("The clipboard holds a folder");
  const std::uintmax_t size = fs::file_size(path, error);
  require(!error, unreadable);
  // The file alone is compared first: a huge size is refused before it is added, so the sum cannot
  // overflow.
  if (size > largest_files || (total += size + size_beside_content) > largest_files) {
    refuse_files("The copied files are too large");
  }
  std::string name = path.filename().string();
  // The same rule that `store` applies on arrival, checked here so that the copy fails before it
  // is sent.
  require(!name.empty() && is_valid_utf8(name) && wire::is_safe_received_file_name(name),
          "A copied file has a name that cannot be transferred");
  std::optional<SecretBytes> contents;
  try {
    // One byte more than was measured leaves room to notice growth: if 10 bytes were measured and
    // 11 are read, the comparison below fails.
    contents = platform::read_file(path, size + 1);
  } catch (const platform::FileError&) {
  }
  require(contents.has_value(), unreadable);
  require(contents->size() == size, "A copied file changed while it was read");
  return {std::move(name), std::move(*contents)};
}

clipboard::Files read_copied_files(const std::vector<fs::path>& paths) {
  const auto rights = rights_of_person();
  if (paths.size() > most_files) refuse_files("The clipboard holds too many files");
  clipboard::Files files;
  std::uint64_t total = 0;
  std::vector<std::string> names;
  for (const fs::path& path : paths) {
    const std::string name = to_ascii_lower(path.filename().string());
    // Names are compared without regard to ASCII case, since all files end up in one folder.
    // "A.txt" and "a.TXT" would be the same file there on a system that ignores case.
    require(std::ranges::find(names, name) == names.end(), "Two copied files have the same name");
    names.push_back(name);
    files.files.push_back(read_copied_file(path, total));
  }
  return files;
}

SecretText read_local_clipboard_text(platform::Clipboard& clipboard) {
  auto text = clipboard.text();
  require(text.has_value(), "The local clipboard could not complete this operation");
  require(!wire::text_is_unsafe_for_clipboard(*text), "The clipboard does not contain supported plain text");
  return std::move(*text);
}

/// A new folder, named by the time. What came before is deleted.
fs::path new_batch_folder() {
  constexpr std::string_view failed = "Cannot store the received files";
  const auto cache = platform::cache_folder();
  require(cache.has_value(), failed);
  const fs::path all = *cache / "Clipboard";
  std::error_code error;
  // A failure is ignored: a file still in use may stay behind, and the loop below finds a free
  // name beside it.
  fs::remove_all(all, error);
  try {
    platform::create_private_folder(all);
  } catch (const platform::FileError&) {
    throw EngineError(std::string(failed));
  }
  // `create_directory` gives false without an error when the folder exists, and then the next
  // number is tried. In second 5 that is 5000, then 5001. A real error ends the loop.
  for (std::uint64_t name = unix_seconds() * 1000;; ++name) {
    const fs::path batch = all / std::to_string(name);
    if (fs::create_directory(batch, error)) return batch;
    require(!error, failed);
  }
}

// Gives the paths in the order received. When one file fails, those already written stay until the
// next batch clears the folder.
std::vector<fs::path> store(const clipboard::Files& received) {
  const auto rights = rights_of_person();
  const fs::path folder = new_batch_folder();
  std::vector<fs::path> files;
  for (const clipboard::File& file : received.files) {
    require(wire::is_safe_received_file_name(file.name), "A received file has an unsafe name");
    bool is_new = false;
    try {
      // Never overwrites. A name that is already there and a failed write both leave `is_new`
      // false, so a batch with the same name twice is refused.
      is_new = platform::create_file_once(folder / file.name, file.contents);
    } catch (const platform::FileError&) {
    }
    require(is_new, "Cannot store the received files");
    files.push_back(folder / file.name);
  }
  return files;
}

}  // namespace

void check_picture(const SecretBytes& file, std::string_view damaged, std::string_view too_large) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  // Frees what libpng holds on each way out, also when a check below throws.
  const std::unique_ptr<png_image, void (*)(png_image*)> freed(&image, png_image_free);
  require(png_image_begin_read_from_memory(&image, file.data(), file.size()) != 0, damaged);
  // Only the header has been read by now, so a huge picture is refused before memory is taken for
  // it. The product needs 64 bits: 65,536 * 65,536 would be 0 in 32.
  require(std::uint64_t{image.width} * image.height <= most_pixels, too_large);
  // Gray takes one byte for each pixel, thus at most 100 MB here, where RGBA would take 400.
  image.format = PNG_FORMAT_GRAY;  // nobody sees it, and a small file can hold a huge picture
  SecretBytes pixels(PNG_IMAGE_SIZE(image));
  require(png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr) != 0, damaged);
}

wire::ClipboardPayload read_clipboard_for_transfer(platform::Seat& seat, bool rich) {
  media::follow_input_desktop(seat.desktops());
  platform::Clipboard& clipboard = seat.clipboard();
  if (!rich) return clipboard::Text{read_local_clipboard_text(clipboard)};
  // Files that cannot cross make the whole read fail; text or a picture beside them is not tried.
  // Unusable text, by contrast, is passed over in favour of a picture.
  if (const auto files = clipboard.files(); files && !files->empty()) return read_copied_files(*files);
  if (auto text = clipboard.text(); text && !text->empty() && !wire::text_is_unsafe_for_clipboard(*text)) {
    return clipboard::Text{std::move(*text)};
  }
  auto picture = clipboard.picture();
  require(picture && !picture->empty(), "The clipboard holds no text, picture or files");
  require(picture->size() <= largest_picture, "The clipboard picture is larger than 32 MB");
  return clipboard::Picture{std::move(*picture)};
}

void place_received_clipboard(platform::Seat& seat, wire::ClipboardPayload payload) {
  media::follow_input_desktop(seat.desktops());
  platform::Clipboard& clipboard = seat.clipboard();
  std::visit(Overloaded{
                 [&](clipboard::Text& text) { set_local_clipboard_text(clipboard, std::move(text.text)); },
                 [&](clipboard::Picture& picture) {
                   // Checked before the clipboard is changed, so a damaged picture leaves the old
                   // content in place.
                   check_picture(picture.image, "The received picture is damaged", "The received picture is too large");
                   require(clipboard.set_picture(std::move(picture.image)).has_value(),
                           "The local clipboard did not accept the picture");
                 },
                 [&](const clipboard::Files& files) {
                   require(clipboard.set_files(store(files)).has_value(),
                           "The local clipboard did not accept the files");
                 },
             },
             payload);
}

}  // namespace zelto::features
