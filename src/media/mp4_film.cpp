/*
 * Builds the byte sequences of an MP4 file in memory; writing them to the file is left to the
 * caller. head() comes first, then fragment() gives the bytes to append and add_fragment() records
 * where they went. Those records feed show_last_until(), which overwrites a duration already
 * written, and index(), which lists all pictures by their place in the file. join_fragments() then
 * gives the header that hides the fragment structure. Positions are computed from fixed box sizes,
 * so a change to the layout of a box has to be matched in the constants.
 */
#include "media/mp4_film.hpp"

#include <limits>
#include <string_view>

#include "media/h264_sps.hpp"

namespace zelto::media {
namespace {

constexpr std::uint32_t ticks_per_second = 90'000, milliseconds_per_second = 1'000;
constexpr std::size_t file_type_size = 32, joining_header_size = 16;

/// What stands in a fragment before the data of its pictures, besides 12 bytes for each of them.
constexpr std::size_t fragment_head_size = 8 + 16 + 8 + 16 + 20 + 20;

/// Writes boxes into each other: each has its size and its kind in front.
template <class Buffer>
class BoxWriter : public ByteWriter<Buffer> {
public:
  explicit BoxWriter(Buffer& out) : ByteWriter<Buffer>(out), out_(out) {}

  template <class Content>
  BoxWriter& box(std::string_view kind, Content content) {
    // Kept as an index and not as a pointer, since the buffer may move while the content grows.
    // The size is known only afterwards, so zeros hold its place and are then overwritten, highest
    // byte first.
    const std::size_t begin = out_.size();
    this->u32(0).text(kind);
    content();
    const std::size_t size = out_.size() - begin;
    for (int i = 0; i < 4; ++i) out_[begin + i] = static_cast<std::uint8_t>(size >> (24 - 8 * i));
    return *this;
  }

  /// Most boxes begin with a version and flags.
  template <class Content>
  BoxWriter& full_box(std::string_view kind, std::uint32_t version_and_flags, Content content) {
    return box(kind, [&] {
      this->u32(version_and_flags);
      content();
    });
  }

  BoxWriter& zeros(std::size_t count) {
    out_.insert(out_.end(), count, 0);
    return *this;
  }

private:
  Buffer& out_;
};

std::uint32_t in_milliseconds(std::uint32_t ticks) {
  // The product needs 64 bits: in 32 it would overflow after about 47 seconds of film. 135,000
  // ticks give 1,500 milliseconds; fractions are dropped.
  return static_cast<std::uint32_t>(std::uint64_t{ticks} * milliseconds_per_second / ticks_per_second);
}

template <class Writer>
void write_unit_matrix(Writer& out) {
  // The identity matrix: the first two columns are fixed-point numbers with 16 bits of fraction,
  // the last has 30, hence the different 1 at the end.
  for (const std::uint32_t value : {0x10000u, 0u, 0u, 0u, 0x10000u, 0u, 0u, 0u, 0x40000000u}) out.u32(value);
}

template <class Writer>
void write_parameter_sets(Writer& out, const FilmTrack& track) {
  out.box("avcC", [&] {
    // Profile, constraint flags and level are copied from behind the NAL header. FilmTrack::of()
    // takes only a set that could be read, which is longer than these 4 bytes.
    out.u8(1).bytes(BytesView(track.sps).subspan(1, 3)).u8(0xff);  // each picture's units have lengths of 4 bytes
    out.u8(0xe1).u16(static_cast<std::uint16_t>(track.sps.size())).bytes(track.sps);
    out.u8(1).u16(static_cast<std::uint16_t>(track.pps.size())).bytes(track.pps);
    const auto sps = read_h264_sps(track.sps);
    // The High profile needs four more bytes. Both depths can be fixed at 8 bits because
    // read_h264_sps() refuses any other.
    if (sps && sps->profile == H264Sps::high) out.u8(0xfc | sps->chroma_format).u8(0xf8).u8(0xf8).u8(0);
  });
}

template <class Writer>
void write_description(Writer& out, const FilmTrack& track) {
  out.full_box("stsd", 0, [&] {
    out.u32(1);
    out.box("avc1", [&] {
      out.zeros(6).u16(1);
      out.zeros(16).u16(track.width).u16(track.height);
      out.u32(0x480000).u32(0x480000).u32(0).u16(1);  // 72 dots an inch, one picture in a sample
      out.zeros(32).u16(24).u16(0xffff);              // no name of an encoder, 24 bits of color
      write_parameter_sets(out, track);
    });
  });
}

}  // namespace

std::optional<FilmTrack> FilmTrack::of(BytesView sps_bytes, BytesView pps) {
  constexpr std::uint64_t longest_side = std::numeric_limits<std::uint16_t>::max();
  const auto sps = read_h264_sps(sps_bytes);
  const auto size = sps ? sps->picture_size() : std::nullopt;
  // The sides are stored as 16-bit numbers, so a larger picture is refused here and not cut short
  // by the casts below.
  if (!size || size->width > longest_side || size->height > longest_side || pps.empty()) return std::nullopt;
  return FilmTrack{static_cast<std::uint16_t>(size->width),
                   static_cast<std::uint16_t>(size->height),
                   {sps_bytes.begin(), sps_bytes.end()},
                   {pps.begin(), pps.end()}};
}

SecretBytes Mp4Film::head() const {
  // Meant for the time before the first add_fragment(): the movie then describes the track with
  // empty tables and a duration of 0.
  SecretBytes bytes;
  BoxWriter out(bytes);
  out.box("ftyp", [&] { out.text("isom").u32(512).text("isom").text("iso2").text("avc1").text("mp41"); });
  out.box("free", [&] { out.zeros(joining_header_size - 8); });
  // The box before this one is 16 bytes long and starts at byte 32, exactly the place that
  // join_fragments() overwrites later.
  write_movie(bytes, 0, true);
  return bytes;
}

SecretBytes Mp4Film::fragment(std::span<const FilmPicture> pictures, std::uint32_t end) const {
  // There must be at least one picture, and their starts must not decrease, as durations are
  // unsigned differences. The last 8 bytes are the header of mdat. With 2 pictures the data begins
  // at 88 + 24 + 8 = 120, counted from the start of moof.
  std::size_t size = fragment_head_size + 12 * pictures.size() + 8;
  const std::size_t data = size;
  for (const FilmPicture& picture : pictures) size += picture.avcc.size();
  SecretBytes bytes;
  bytes.reserve(size);
  BoxWriter out(bytes);
  out.box("moof", [&] {
    // The number grows only through add_fragment(), so a second fragment built before that call
    // would get the same one.
    out.full_box("mfhd", 0, [&] { out.u32(static_cast<std::uint32_t>(chunks_.size() + 1)); });
    out.box("traf", [&] {
      out.full_box("tfhd", 0x020000, [&] { out.u32(1); });  // positions count from the beginning of this fragment
      out.full_box("tfdt", 0x01000000, [&] { out.u64(pictures.front().start); });
      out.full_box("trun", 0x000701, [&] {  // each picture has a duration, a size and flags
        out.u32(static_cast<std::uint32_t>(pictures.size())).u32(static_cast<std::uint32_t>(data));
        for (std::size_t i = 0; i < pictures.size(); ++i) {
          const std::uint32_t next = i + 1 < pictures.size() ? pictures[i + 1].start : end;
          out.u32(next - pictures[i].start).u32(static_cast<std::uint32_t>(pictures[i].avcc.size()));
          // A keyframe is marked as depending on no other picture; the rest as depending on others
          // and unfit to start from.
          out.u32(pictures[i].is_keyframe ? 0x02000000 : 0x01010000);
        }
      });
    });
  });
  out.box("mdat", [&] {
    for (const FilmPicture& picture : pictures) out.bytes(picture.avcc);
  });
  return bytes;
}

void Mp4Film::add_fragment(std::uint64_t position, std::span<const FilmPicture> pictures) {
  const std::uint64_t durations = position + fragment_head_size;
  // The entry of a picture begins with its duration, so this is the start of the last entry. For 2
  // pictures at position 1000 it is 1100, and their data begins at 1120.
  last_duration_ = durations + 12 * (pictures.size() - 1);
  // Has to come before the loop: the count of pictures so far is the index of this fragment's
  // first one.
  chunks_.push_back(
      {static_cast<std::uint32_t>(durations + 12 * pictures.size() + 8), static_cast<std::uint32_t>(pictures_.size())});
  for (const FilmPicture& picture : pictures) {
    pictures_.push_back({picture.start, static_cast<std::uint32_t>(picture.avcc.size())});
    // Counted after the picture was added, which makes the number start from 1.
    if (picture.is_keyframe) keyframes_.push_back(static_cast<std::uint32_t>(pictures_.size()));
  }
}

Mp4Film::Correction Mp4Film::show_last_until(std::uint32_t end) const {
  Correction correction{last_duration_, {}};
  // Needs a recorded picture. Replaces just the 4 bytes of its duration, so nothing else in the
  // file moves.
  ByteWriter(correction.bytes).u32(end - pictures_.back().start);
  return correction;
}

SecretBytes Mp4Film::index(std::uint32_t end) const {
  SecretBytes bytes;
  write_movie(bytes, end, false);
  return bytes;
}

Mp4Film::Correction Mp4Film::join_fragments(std::uint64_t index_position) {
  Correction correction{file_type_size, {}};
  // A size of 1 says that the real one follows in 64 bits, which makes this header 16 bytes long.
  // The box reaches up to the index: with the index at 5000 its size is 4968. It swallows the
  // first moov and all fragments, so the index has to be in the file before this is written, or no
  // movie header would be left.
  ByteWriter(correction.bytes).u32(1).text("mdat").u64(index_position - file_type_size);
  return correction;
}

void Mp4Film::write_movie(SecretBytes& bytes, std::uint32_t end, bool has_fragments) const {
  BoxWriter out(bytes);
  out.box("moov", [&] {
    out.full_box("mvhd", 0, [&] {
      out.u32(0).u32(0).u32(milliseconds_per_second).u32(in_milliseconds(end));
      out.u32(0x10000).u16(0x100);  // usual speed and volume
      out.zeros(10);
      write_unit_matrix(out);
      out.zeros(24).u32(2);
    });
    write_track(out, end);
    if (!has_fragments) return;
    // Announces that fragments follow. The final index leaves it out, because its own tables list
    // each picture.
    out.box("mvex", [&] { out.full_box("trex", 0, [&] { out.u32(1).u32(1).u32(0).u32(0).u32(0); }); });
  });
}

template <class Writer>
void Mp4Film::write_track(Writer& out, std::uint32_t end) const {
  constexpr std::uint16_t undetermined_language = 0x55c4;
  out.box("trak", [&] {
    out.full_box("tkhd", 3, [&] {
      // This header counts in milliseconds like the movie's, while mdhd below counts in ticks.
      out.u32(0).u32(0).u32(1).u32(0).u32(in_milliseconds(end));
      out.zeros(16);
      write_unit_matrix(out);
      // Fixed-point numbers with 16 bits of fraction: a width of 1920 is stored as 0x07800000.
      out.u32(track_.width << 16).u32(track_.height << 16);
    });
    out.box("mdia", [&] {
      out.full_box("mdhd", 0,
                   [&] { out.u32(0).u32(0).u32(ticks_per_second).u32(end).u16(undetermined_language).u16(0); });
      out.full_box("hdlr", 0, [&] {
        out.u32(0).text("vide");
        out.zeros(12).text("Video").u8(0);
      });
      out.box("minf", [&] {
        out.full_box("vmhd", 1, [&] { out.zeros(8); });
        out.box("dinf", [&] {
          out.full_box("dref", 0, [&] {
            out.u32(1);
            out.full_box("url ", 1, [] {});  // the pictures are in this file
          });
        });
        out.box("stbl", [&] {
          write_description(out, track_);
          write_samples(out, end);
        });
      });
    });
  });
}

template <class Writer>
void Mp4Film::write_samples(Writer& out, std::uint32_t end) const {
  const auto count = static_cast<std::uint32_t>(pictures_.size());
  struct Run {
    std::uint32_t first;
    std::uint32_t value;
  };
  // Joins equal neighbors into one run. Starts 0, 3000, 6000 and 12000 with end 15000 give runs of
  // 3000 from picture 0, 6000 from 2 and 3000 from 3, written as 2, 1 and 1 pictures.
  const auto add = [](std::vector<Run>& runs, std::size_t at, std::uint32_t value) {
    if (runs.empty() || runs.back().value != value) runs.push_back({static_cast<std::uint32_t>(at), value});
  };
  std::vector<Run> durations, chunk_sizes;
  for (std::size_t i = 0; i < count; ++i) {
    add(durations, i, (i + 1 < count ? pictures_[i + 1].start : end) - pictures_[i].start);
  }
  for (std::size_t i = 0; i < chunks_.size(); ++i) {
    const std::uint32_t next = i + 1 < chunks_.size() ? chunks_[i + 1].first_picture : count;
    add(chunk_sizes, i, next - chunks_[i].first_picture);
  }

  out.full_box("stts", 0, [&] {
    out.u32(static_cast<std::uint32_t>(durations.size()));
    for (std::size_t i = 0; i < durations.size(); ++i) {
      const std::uint32_t next = i + 1 < durations.size() ? durations[i + 1].first : count;
      out.u32(next - durations[i].first).u32(durations[i].value);
    }
  });
  if (!keyframes_.empty()) {
    out.full_box("stss", 0, [&] {
      out.u32(static_cast<std::uint32_t>(keyframes_.size()));
      for (const std::uint32_t number : keyframes_) out.u32(number);
    });
  }
  out.full_box("stsc", 0, [&] {
    out.u32(static_cast<std::uint32_t>(chunk_sizes.size()));
    // A run holds until the next one begins, so no length is written. Chunks of 30, 30 and 12
    // pictures give entries for chunks 1 and 3.
    for (const Run& run : chunk_sizes) out.u32(run.first + 1).u32(run.value).u32(1);
  });
  out.full_box("stsz", 0, [&] {
    // The 0 says that sizes differ, so one for each picture follows.
    out.u32(0).u32(count);
    for (const Entry& picture : pictures_) out.u32(picture.size);
  });
  out.full_box("stco", 0, [&] {
    out.u32(static_cast<std::uint32_t>(chunks_.size()));
    // Positions count from the beginning of the file, so they stay right only because joining
    // overwrites bytes in place.
    for (const Chunk& chunk : chunks_) out.u32(chunk.position);
  });
}

}  // namespace zelto::media
