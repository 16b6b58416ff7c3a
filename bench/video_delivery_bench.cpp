// What a decoded picture of 1920 by 1080 costs on its way to the application, beside the cheapest possible copy.
#include <benchmark/benchmark.h>

#include <cstring>

#include "session/video/video_delivery.hpp"

using namespace zelto;
using namespace zelto::session;

namespace {

constexpr std::size_t width = 1920, height = 1080, picture_size = 4 * width * height;

media::BgraFrame decoded_picture() {
  media::Pixels pixels(picture_size);
  std::memset(pixels.data(), 100, pixels.size());
  return *media::new_bgra_frame(width, height, 4 * width, std::move(pixels));
}

/// Into new memory, as every picture needs it.
void plain_copy(benchmark::State& state) {
  const media::BgraFrame picture = decoded_picture();
  for (auto _ : state) {
    auto* copy = new std::uint8_t[picture_size];
    std::memcpy(copy, picture.pixels.data(), picture_size);
    benchmark::DoNotOptimize(copy);
    delete[] copy;
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * picture_size));
}

/// From the decoder's picture to the memory that the application frees.
void deliver_picture(benchmark::State& state) {
  const media::BgraFrame picture = decoded_picture();
  const Uuid session = Uuid::random();
  VideoDeliveryState delivery;
  delivery.begin_video_delivery(session);
  std::uint64_t sequence = 0;
  for (auto _ : state) {
    ++sequence;
    delivery.store_latest_video_picture(build_raw_frame_record(session, sequence, 16'667 * sequence, picture));
    const std::uint8_t* shown = delivery.take_next_video_output(session).release();
    benchmark::DoNotOptimize(shown);
    delete[] shown;
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * picture_size));
}

/// The same for a picture that the next one replaces before anybody has seen it.
void replace_picture(benchmark::State& state) {
  const media::BgraFrame picture = decoded_picture();
  const Uuid session = Uuid::random();
  VideoDeliveryState delivery;
  delivery.begin_video_delivery(session);
  std::uint64_t sequence = 0;
  for (auto _ : state) {
    ++sequence;
    delivery.store_latest_video_picture(build_raw_frame_record(session, sequence, 16'667 * sequence, picture));
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * picture_size));
}

BENCHMARK(plain_copy)->Unit(benchmark::kMillisecond);
BENCHMARK(deliver_picture)->Unit(benchmark::kMillisecond);
BENCHMARK(replace_picture)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
