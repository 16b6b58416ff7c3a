#include <cstring>
#include <thread>

#include "engine/engine_test.hpp"

namespace zelto::engine {
namespace {

using namespace std::chrono_literals;
using session::build_h264_packet_record;
using session::build_raw_frame_record;
using session::VideoDeliveryState;
using session::VideoOutput;

media::BgraFrame picture_of(std::size_t width, std::size_t height, std::uint8_t gray) {
  return *media::new_bgra_frame(width, height, 4 * width, media::Pixels(4 * width * height, gray));
}

/// A session whose pictures the test makes, as the media connection does.
class Video : public TestEngine {
protected:
  Video() { open(); }

  void open() {
    id_ = open_active_session();
    change([&](EngineSharedState& shared) {
      session_ = *shared.sessions[0].session;
      delivery_ = shared.sessions[0].video;
    });
  }

  /// What the application gets, and the sentence when that fails.
  struct Received {
    std::string record;
    const std::uint8_t* memory = nullptr;
    std::string error;

    std::string magic() const { return record.substr(0, 4); }
    std::uint64_t sequence() const { return number<std::uint64_t>(16); }
    template <class T>
    T number(std::size_t offset) const {
      T value{};
      if (record.size() >= offset + sizeof(value)) std::memcpy(&value, record.data() + offset, sizeof(value));
      return value;
    }
  };
  Received next(bool compressed, const std::string& session) const {
    std::uint8_t* data = nullptr;
    std::size_t size = 0;
    char* error = nullptr;
    Received received;
    if (zelto_engine_next_video(engine_, session.c_str(), compressed, &data, &size, &error) != 0) {
      received.error = error;
      zelto_string_free(error);
    }
    received.record.assign(reinterpret_cast<const char*>(data), size);
    received.memory = data;
    zelto_bytes_free(data, size);
    return received;
  }
  Received next(bool compressed = false) const { return next(compressed, id_.text()); }

  VideoOutput picture(std::uint64_t sequence, const media::BgraFrame& frame = picture_of(2, 2, 9)) const {
    return build_raw_frame_record(session_, sequence, 1000 * sequence, frame);
  }
  VideoOutput packet(std::uint64_t sequence, std::size_t size = 5, bool keyframe = false) const {
    return build_h264_packet_record(session_, sequence, 1000 * sequence, Bytes(size, 7), keyframe);
  }

  Uuid id_;
  Uuid session_;
  std::shared_ptr<VideoDeliveryState> delivery_;
};

TEST_F(Video, a_picture_is_copied_once_on_its_way_to_the_application) {
  VideoOutput output = picture(1, picture_of(1920, 1080, 9));
  const std::uint8_t* memory = output.record.data();
  delivery_->store_latest_video_picture(std::move(output));
  const Received received = next();
  EXPECT_EQ(received.memory, memory);
  EXPECT_EQ(received.record.size(), 32u + 4 * 1920 * 1080);
  EXPECT_EQ(received.magic(), "ZRF2");
  EXPECT_EQ(received.number<std::uint32_t>(4), 1920u);
  EXPECT_EQ(received.number<std::uint32_t>(8), 1080u);
  EXPECT_EQ(received.number<std::uint32_t>(12), 7680u);
  EXPECT_EQ(received.sequence(), 1u);
  EXPECT_EQ(received.number<std::uint64_t>(24), 1000u);
}

TEST_F(Video, waits_a_twentieth_of_a_second_for_a_picture) {
  auto begin = SteadyClock::now();
  EXPECT_EQ(next().record, "");
  EXPECT_GE(SteadyClock::now() - begin, 50ms);

  begin = SteadyClock::now();
  constexpr std::uint64_t rounds = 20;
  for (std::uint64_t sequence = 1; sequence <= rounds; ++sequence) {
    std::thread connection([&, output = picture(sequence)]() mutable {
      std::this_thread::sleep_for(1ms);
      delivery_->store_latest_video_picture(std::move(output));
    });
    EXPECT_EQ(next().sequence(), sequence);
    connection.join();
  }
  EXPECT_LT(SteadyClock::now() - begin, rounds * 50ms) << "a new picture ends the wait";
}

TEST_F(Video, shows_the_newest_picture_but_every_packet) {
  for (std::uint64_t sequence : {1, 2, 3}) delivery_->store_latest_video_picture(picture(sequence));
  EXPECT_TRUE(delivery_->queue_compressed_video_packet(packet(4))) << "not wanted, so nothing is missing";
  EXPECT_EQ(next().sequence(), 3u);

  delivery_->store_latest_video_picture(picture(5));
  EXPECT_EQ(next(true).magic(), "ZRF2") << "it stays in view until the first packet";
  EXPECT_TRUE(delivery_->video_output_is_compressed());
  delivery_->store_latest_video_picture(picture(6));
  for (std::uint64_t sequence : {7, 8}) delivery_->queue_compressed_video_packet(packet(sequence, 3, sequence == 7));
  const Received keyframe = next(true);
  EXPECT_EQ(keyframe.magic(), "ZRH1");
  EXPECT_EQ(keyframe.number<std::uint64_t>(4), 1u);
  EXPECT_EQ(keyframe.record.substr(32), "\7\7\7");
  EXPECT_EQ(next(true).sequence(), 8u);

  delivery_->queue_compressed_video_packet(packet(9));
  EXPECT_EQ(next(false).record, "") << "an application that shows pictures cannot use it";
}

TEST_F(Video, gives_up_all_packets_when_the_application_falls_behind) {
  next(true);
  const auto fill = [&](std::size_t count, std::size_t size) {
    for (std::uint64_t sequence = 1; sequence <= count; ++sequence) {
      ASSERT_TRUE(delivery_->queue_compressed_video_packet(packet(sequence, size)));
    }
  };
  for (const auto& [count, size] : {std::pair(90, 100), std::pair(3, 4'194'304 - 32)}) {
    fill(static_cast<std::size_t>(count), static_cast<std::size_t>(size));
    EXPECT_FALSE(delivery_->queue_compressed_video_packet(packet(100)));
    EXPECT_EQ(next(true).record, "");
  }
}

TEST_F(Video, goes_on_when_the_media_connection_is_replaced) {
  const wire::LinkId next_stream = wire::LinkId::random();
  const auto from_next_stream = [&](std::uint64_t sequence) {
    VideoOutput output = picture(sequence);
    output.stream_id = next_stream;
    return output;
  };
  const auto refusal = [&](VideoOutput output) -> std::string {
    try {
      delivery_->store_latest_video_picture(std::move(output));
      return {};
    } catch (const EngineError& failure) {
      return failure.what();
    }
  };
  EXPECT_EQ(refusal(picture(7)), "");
  EXPECT_EQ(refusal(from_next_stream(1)), "") << "dropped before it is announced";
  delivery_->attach_video_session_alias(session_, next_stream);
  EXPECT_EQ(refusal(picture(8)), "") << "both deliver for a while";
  EXPECT_EQ(next().sequence(), 8u);
  EXPECT_EQ(refusal(from_next_stream(std::numeric_limits<std::uint64_t>::max())), "Video sequence exhausted");
  EXPECT_EQ(refusal(picture(9)), "") << "a refused record changes nothing";
  EXPECT_EQ(refusal(from_next_stream(1)), "");
  EXPECT_EQ(next().sequence(), 10u);
  EXPECT_TRUE(delivery_->is_replaced(wire::LinkId(session_)));
  EXPECT_EQ(refusal(picture(10)), "");
  EXPECT_EQ(next().record, "") << "dropped after it was replaced";
  EXPECT_EQ(refusal(from_next_stream(2)), "");
  EXPECT_EQ(next().sequence(), 11u);
}

TEST_F(Video, ends_with_its_session) {
  const std::pair<const char*, Change> ends[] = {
      {"registration stops", [](EngineSharedState& shared) { shared.stopping.raise(); }},
      {"connection lost", [](EngineSharedState& shared) { shared.sessions[0].link.stop->raise(); }},
      {"closed", [](EngineSharedState& shared) { close_session_entry(shared.sessions[0], "Bye"); }},
  };
  for (const auto& [what, end] : ends) {
    change([](EngineSharedState& shared) {
      shared.stopping = {};
      shared.sessions.clear();
    });
    open();
    delivery_->store_latest_video_picture(picture(1));
    change(end);
    EXPECT_EQ(next().record, "") << what;
  }
  EXPECT_THROW(delivery_->store_latest_video_picture(picture(2)), EngineError) << "when it is closed";
}

TEST_F(Video, can_be_closed_for_good) {
  delivery_->store_latest_video_picture(picture(1));
  delivery_->close_video_delivery();
  EXPECT_EQ(next().record, "");
  EXPECT_THROW(delivery_->begin_video_delivery(session_), EngineError);
}

TEST_F(Video, there_is_none_of_a_session_that_this_computer_hosts) {
  const Uuid hosted = Uuid::random();
  change([&](EngineSharedState& shared) {
    shared.status.session = hosted;
    shared.status.phase = Phase::active;
  });
  const Received none = next(false, hosted.text());
  EXPECT_EQ(none.error, "");
  EXPECT_EQ(none.record, "");
}

}  // namespace
}  // namespace zelto::engine
