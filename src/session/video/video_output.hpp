#pragma once

#include <cstdint>
#include <optional>

#include "base/byte_block.hpp"
#include "base/bytes.hpp"
#include "base/uuid.hpp"
#include "media/bgra_frame.hpp"
#include "wire/link_id.hpp"

namespace zelto::session {

/// One finished record for the application. Its memory is the very one that the application gets.
struct VideoOutput {
  ByteBlock record;
  Uuid session_id;
  wire::LinkId stream_id;  // the media connection that it came by
};

/// The picture as it is to be shown: "ZRF2", its measures, and rows of red, green, blue and 255. This is the only time
/// that a decoded picture is copied.
VideoOutput build_raw_frame_record(const Uuid& session, std::uint64_t sequence, std::uint64_t timestamp_us,
                                   const media::BgraFrame& picture);

/// The access unit as it came: "ZRH1", and whether decoding can begin with it.
VideoOutput build_h264_packet_record(const Uuid& session, std::uint64_t sequence, std::uint64_t timestamp_us,
                                     BytesView access_unit, bool keyframe);

/// The number by which the application orders the records. Nothing when the record is too short to hold one.
std::optional<std::uint64_t> record_sequence(const ByteBlock& record);
void set_record_sequence(ByteBlock& record, std::uint64_t sequence);

}  // namespace zelto::session
