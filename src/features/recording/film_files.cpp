/*
 * Brings the portions of a film to the disk as MP4 files. A portion with a track opens a file
 * under a temporary name, its pictures go behind what is there as a fragment, and the end of a
 * part adds an index and gives the file its name. The part's `size` moves on after a write has
 * succeeded, so a broken one can be cut off there. The first portion must bring a track, since the
 * other steps work on `part_`.
 */
#include "features/recording/film_files.hpp"

#include <fmt/format.h>

#include <array>

#include "base/crypto.hpp"
#include "base/error.hpp"
#include "base/text.hpp"

namespace zelto::features {
namespace {

using platform::FileError;

constexpr const char* cannot_write = "Could not write the recording video";
constexpr const char* cannot_save = "Could not save the recording. Choose a new filename in a writable folder.";

// Each byte picks one of 36 characters by its remainder: 40 % 36 = 4 gives `e`.
std::string random_letters() {
  constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyz0123456789";
  std::array<std::uint8_t, 6> bytes;
  fill_random(bytes);
  std::string text;
  for (const std::uint8_t byte : bytes) text += letters[byte % letters.size()];
  return text;
}

void correct(platform::UnpublishedFile& file, const media::Mp4Film::Correction& correction) {
  file.write(correction.position, correction.bytes);
}

}  // namespace

FilmFiles::FilmFiles(const std::filesystem::path& target, std::shared_ptr<session::RecordingProgress> progress)
    : target_(target), progress_(std::move(progress)) {
  // A bare `a.mp4` has no parent path and is refused, since the parts are created in that folder.
  require(target.has_parent_path(), "Choose a recording filename");
  require(equal_ignoring_ascii_case(target.extension().native(), ".mp4"), "Choose a filename ending in .mp4");
}

void FilmFiles::store(const FilmPortion& portion) {
  if (portion.track) begin(*portion.track);
  try {
    append(portion);
  } catch (const FileError&) {
    // The last picture that was stored stays until the first lost one would have come.
    save_what_is_whole(portion.pictures.empty() ? portion.end : portion.pictures.front().start);
    throw EngineError(cannot_write);
  }
  if (!portion.ends_part) return;
  // The failure is held back until the file has its name, so that a film without an index is
  // published too.
  const std::string_view failure = finish(portion.end);
  publish();
  require(failure.empty(), failure);
}

/// Mostly the disk is full.
void FilmFiles::save_what_is_whole(std::uint32_t end) {
  part_->file.cut(part_->size);
  if (part_->film.is_empty()) return part_->file.discard();
  finish(end);
  publish();
}

void FilmFiles::check_names() const {
  require(!was_name_taken_, cannot_save);
}

void FilmFiles::begin(const media::FilmTrack& track) {
  // Must be read before `has_begun_` is set: the first part gets the chosen name, later ones a
  // number.
  std::string name = has_begun_ ? next_free_name() : target_.filename().string();
  has_begun_ = true;
  try {
    // What a program that was killed left there is a film, too.
    platform::UnpublishedFile file(std::filesystem::canonical(target_.parent_path()),
                                   {.prefix = "zelto-recording-in-progress-",
                                    .random = random_letters(),
                                    .suffix = ".mp4.part",
                                    .keeps_abandoned = true});
    part_.emplace(std::move(file), media::Mp4Film(track), 0, std::move(name));
  } catch (const std::system_error&) {
    throw EngineError("Could not create a private recording in that folder");
  }
  try {
    const SecretBytes head = part_->film.head();
    part_->file.write(0, head);
    part_->size = head.size();
  } catch (const FileError&) {
    part_->file.discard();
    throw EngineError("Could not initialize the MP4 recording");
  }
}

void FilmFiles::append(const FilmPortion& portion) {
  auto& [file, film, size, name] = *part_;
  const auto& pictures = portion.pictures;
  // The last picture on the disk had a provisional end. Now it lasts until the first new one
  // comes.
  if (!film.is_empty()) correct(file, film.show_last_until(pictures.empty() ? portion.end : pictures.front().start));
  if (pictures.empty()) return;
  const SecretBytes fragment = film.fragment(pictures, portion.end);
  file.write(size, fragment);
  // Comes after the write, so that a failure leaves film and size at the last whole fragment.
  film.add_fragment(size, pictures);
  size += fragment.size();
}

/// Gives the sentence of a failure. The film can be played all the same.
std::string_view FilmFiles::finish(std::uint32_t end) {
  auto& [file, film, size, name] = *part_;
  try {
    const SecretBytes index = film.index(end);
    file.write(size, index);
    file.flush();
    // The fragments can do without indexes of their own only now.
    const auto joint = media::Mp4Film::join_fragments(size);
    // Counted before the correction: should that fail, the cut below keeps the flushed index.
    size += index.size();
    correct(file, joint);
    file.flush();
    return {};
  } catch (const FileError& error) {
    file.cut(size);
    return error.step == FileError::Step::flush ? "Could not flush the recording to disk"
                                                : "Could not finish the MP4 recording";
  }
}

void FilmFiles::publish() {
  auto& [file, film, size, name] = *part_;
  try {
    while (!file.publish(name)) {
      was_name_taken_ |= name == target_.filename();
      name = next_free_name();
    }
    progress_->parts.update([&](auto& parts) { parts.push_back(target_.parent_path() / name); });
    file.discard();
  } catch (const FileError&) {
    throw EngineError(cannot_save);
  }
}

std::string FilmFiles::next_free_name() {
  std::string stem, name;
  append_repaired(stem, target_.stem().native());
  std::error_code failure;
  do {
    // The number starts at 1, so the first name is like `a-part2.mp4`. A dangling link counts as
    // taken, and a lookup that fails ends the search.
    name = fmt::format("{}-part{}.mp4", stem, ++last_number_);
  } while (std::filesystem::exists(std::filesystem::symlink_status(target_.parent_path() / name, failure)));
  return name;
}

}  // namespace zelto::features
