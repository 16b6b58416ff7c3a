#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/bytes.hpp"
#include "base/secret.hpp"

namespace zelto::media {

/// How the pictures of an H.264 film are to be decoded and shown. Nothing when its parameter sets make no sense.
struct FilmTrack {
  std::uint16_t width = 0;
  std::uint16_t height = 0;
  SecretBytes sps;
  SecretBytes pps;

  static std::optional<FilmTrack> of(BytesView sps, BytesView pps);
};

/// One picture of a film. Times count 90,000 in a second.
struct FilmPicture {
  std::uint32_t start = 0;  // it is shown until the next one
  bool is_keyframe = false;
  SecretBytes avcc;
};

/// The layout of an MP4 file that can be played, and searched, however early its writing ends.
///
/// While it grows it consists of fragments, each with some pictures and their index. In the end an index of all
/// follows, and an empty box near the beginning becomes the header of one box over all fragments: from then on it is a
/// plain film.
class Mp4Film {
public:
  explicit Mp4Film(FilmTrack track) : track_(std::move(track)) {}

  /// Bytes that take the place of others.
  struct Correction {
    std::uint64_t position = 0;
    Bytes bytes;
  };

  /// What the file begins with.
  SecretBytes head() const;

  /// Pictures to append at `position`. The last one is shown until `end`, as far as is known.
  SecretBytes fragment(std::span<const FilmPicture> pictures, std::uint32_t end) const;
  /// To be called once the file has that fragment.
  void add_fragment(std::uint64_t position, std::span<const FilmPicture> pictures);

  /// Lets the last picture in the file be shown until `end`.
  Correction show_last_until(std::uint32_t end) const;

  // What makes the file a plain film, to be done in this order:
  /// To append.
  SecretBytes index(std::uint32_t end) const;
  static Correction join_fragments(std::uint64_t index_position);

  bool is_empty() const { return pictures_.empty(); }

private:
  struct Entry {
    std::uint32_t start;
    std::uint32_t size;
  };
  struct Chunk {
    std::uint32_t position;
    std::uint32_t first_picture;
  };

  void write_movie(SecretBytes& bytes, std::uint32_t end, bool has_fragments) const;
  template <class Write>
  void write_track(Write& out, std::uint32_t end) const;
  template <class Write>
  void write_samples(Write& out, std::uint32_t end) const;

  const FilmTrack track_;
  std::vector<Entry> pictures_;
  std::vector<std::uint32_t> keyframes_;  // numbers of pictures, from 1 on
  std::vector<Chunk> chunks_;             // each the pictures of one fragment
  std::uint64_t last_duration_ = 0;       // where the file says how long its last picture is shown
};

}  // namespace zelto::media
