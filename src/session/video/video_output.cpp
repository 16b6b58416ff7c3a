#include "session/video/video_output.hpp"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/error.hpp"

namespace zelto::session {
namespace {

constexpr std::size_t header_size = 32;
constexpr std::size_t sequence_offset = 16;
constexpr std::size_t timestamp_offset = 24;

constexpr std::uint64_t max_short_side = 4320;
constexpr std::uint64_t max_long_side = 8192;
constexpr std::uint64_t max_pixels = 33'177'600;
constexpr std::uint64_t max_picture_bytes = 134'217'728;
constexpr std::size_t max_access_unit = 4'194'304;

template <class T>
void put(ByteBlock& record, std::size_t offset, T value) {
  static_assert(std::endian::native == std::endian::little);
  std::memcpy(record.data() + offset, &value, sizeof(value));
}

VideoOutput new_record(const char* magic, std::size_t content_size, const Uuid& session, std::uint64_t sequence,
                       std::uint64_t timestamp_us) {
  ByteBlock record(header_size + content_size);
  std::memset(record.data(), 0, header_size);
  std::memcpy(record.data(), magic, 4);
  put(record, sequence_offset, sequence);
  put(record, timestamp_offset, timestamp_us);
  return {std::move(record), session, wire::LinkId(session)};
}

bool may_be_shown(const media::BgraFrame& picture) {
  const auto [shorter, longer] = std::minmax(picture.width, picture.height);
  return shorter >= 2 && shorter <= max_short_side && longer <= max_long_side && shorter * longer <= max_pixels &&
         picture.pixels.size() <= max_picture_bytes;
}

bool has_all_rows(const media::BgraFrame& picture) {
  const std::uint64_t row = 4 * picture.width;
  return picture.stride >= row && picture.pixels.size() >= row &&
         (picture.pixels.size() - row) / picture.stride >= picture.height - 1;
}

/// Blue and red change places.
void copy_row(const std::uint8_t* from, std::uint64_t width, std::uint8_t* to) {
  for (std::uint64_t i = 0; i < width; ++i) {
    std::uint32_t pixel;
    std::memcpy(&pixel, from + 4 * i, 4);
    pixel = 0xff000000 | (pixel & 0xff00) | ((pixel >> 16) & 0xff) | ((pixel & 0xff) << 16);
    std::memcpy(to + 4 * i, &pixel, 4);
  }
}

}  // namespace

VideoOutput build_raw_frame_record(const Uuid& session, std::uint64_t sequence, std::uint64_t timestamp_us,
                                   const media::BgraFrame& picture) {
  require(may_be_shown(picture) && sequence != 0, "Decoded video exceeds its negotiated bounds");
  require(has_all_rows(picture), "Decoded video row is incomplete");
  const std::uint64_t row_size = 4 * picture.width;
  VideoOutput output = new_record("ZRF2", picture.height * row_size, session, sequence, timestamp_us);
  put(output.record, 4, static_cast<std::uint32_t>(picture.width));
  put(output.record, 8, static_cast<std::uint32_t>(picture.height));
  put(output.record, 12, static_cast<std::uint32_t>(row_size));
  for (std::uint64_t row = 0; row < picture.height; ++row) {
    copy_row(picture.pixels.data() + row * picture.stride, picture.width,
             output.record.data() + header_size + row * row_size);
  }
  return output;
}

VideoOutput build_h264_packet_record(const Uuid& session, std::uint64_t sequence, std::uint64_t timestamp_us,
                                     BytesView access_unit, bool keyframe) {
  require(!access_unit.empty() && access_unit.size() <= max_access_unit && sequence != 0,
          "Compressed video exceeds its bounds");
  VideoOutput output = new_record("ZRH1", access_unit.size(), session, sequence, timestamp_us);
  put(output.record, 4, static_cast<std::uint8_t>(keyframe));
  std::memcpy(output.record.data() + header_size, access_unit.data(), access_unit.size());
  return output;
}

std::optional<std::uint64_t> record_sequence(const ByteBlock& record) {
  if (record.size() < timestamp_offset) return std::nullopt;
  std::uint64_t sequence;
  std::memcpy(&sequence, record.data() + sequence_offset, sizeof(sequence));
  return sequence;
}

void set_record_sequence(ByteBlock& record, std::uint64_t sequence) {
  put(record, sequence_offset, sequence);
}

}  // namespace zelto::session
