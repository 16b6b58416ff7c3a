#include "media/screen_encoder.hpp"

#include <memory>
#include <semaphore>
#include <system_error>
#include <utility>

#include "async/runtime.hpp"
#include "base/error.hpp"
#include "platform/memory.hpp"

namespace zelto::media {
namespace {

using Orders = async::QueueReceiver<ScreenEncoderJob::Order>;

/// More screens at once would leave none of them fluent. A session needs two for a moment when it changes the size of
/// its pictures.
constexpr std::ptrdiff_t most_encoders = 8;
std::counting_semaphore<most_encoders> free_slots(most_encoders);

struct GiveBack {
  void operator()(std::counting_semaphore<most_encoders>* slots) const { slots->release(); }
};
using EncoderSlot = std::unique_ptr<std::counting_semaphore<most_encoders>, GiveBack>;

EncodedPictureResult encode(H264Encoder& encoder, const EncodeRequest& request) {
  if (request.settings) encoder.adapt(*request.settings);
  auto unit = encoder.encode_bgra_frame(request.frame, request.timestamp_us, request.kind);
  if (!unit) return tl::unexpected(unit.error());
  return EncodedPicture{std::move(*unit), encoder.label(), encoder.keyframe_pending(), encoder.awaiting_output()};
}

/// Holds its own thread, so that the two end together and without anybody who waits.
async::Awaitable<> run_screen_encoder_thread(std::shared_ptr<async::Runtime> thread, EncoderSlot slot, Orders orders,
                                             EncoderSettings settings, platform::HardwareCodecs& codecs) {
  const platform::ReturnMemoryAtEnd memory;
  auto encoder = open_h264_encoder(settings, codecs);
  while (auto order = co_await orders.receive()) {
    if (!encoder) {
      order->reply.send(tl::unexpected(encoder.error()));
      co_return;
    }
    if (order->reply.is_wanted()) order->reply.send(encode(*encoder, order->request));
  }
}

}  // namespace

EncodeAnswer ScreenEncoderJob::encode(EncodeRequest request) const {
  auto [reply, answer] = async::make_one_shot<EncodedPictureResult>();
  orders_.try_send({std::move(request), std::move(reply)});
  return std::move(answer);
}

ScreenEncoderJob start_screen_encoder(std::uint64_t width, std::uint64_t height, std::uint32_t bit_rate,
                                      bool high_profile, platform::HardwareCodecs& codecs) {
  if (!free_slots.try_acquire()) throw EngineError("Screen video encoder is busy");
  EncoderSlot slot(&free_slots);
  constexpr std::uint32_t most_pictures_per_second = 60;
  const EncoderSettings settings{width, height, most_pictures_per_second, bit_rate, high_profile};
  auto [sender, receiver] = async::make_queue<ScreenEncoderJob::Order>(1);
  try {
    const auto thread = std::make_shared<async::Runtime>(async::RuntimeOptions{"zelto-screen-encoder"});
    thread->spawn(run_screen_encoder_thread(thread, std::move(slot), std::move(receiver), settings, codecs))
        .detach("screen encoder");
  } catch (const std::system_error&) {
    throw EngineError("Cannot start the Screen video encoder");
  }
  return ScreenEncoderJob(std::move(sender));
}

}  // namespace zelto::media
