/*
 * Writes what a viewer sees as lines of text on standard output, flushed one by one so that a
 * reading program gets them at once. Times are microseconds of the steady clock, which the ages of
 * the marks are reckoned with too. Chosen pictures also go to files as raw pixels.
 */
#include "screen_link/witness.hpp"

#include <fmt/format.h>

#include <chrono>
#include <cstdio>
#include <fstream>

#include "base/error.hpp"
#include "screen_link/time_mark.hpp"

namespace zelto::screen_link {
namespace {

std::int64_t in_microseconds(Duration time) {
  return std::chrono::duration_cast<std::chrono::microseconds>(time).count();
}

std::int64_t in_microseconds(Instant time) {
  return in_microseconds(time.time_since_epoch());
}

void tell(const std::string& news) {
  fmt::print("{}\n", news);
  std::fflush(stdout);
}

}  // namespace

void Witness::begins() {
  tell(fmt::format("start {}", in_microseconds(SteadyClock::now())));
}

void Witness::finds_path(bool is_relayed) {
  tell(is_relayed ? "path relay" : "path direct");
}

void Witness::sees(const media::BgraFrame& picture) {
  const Instant now = SteadyClock::now();
  const auto age = age_of_time_mark(picture, now);
  // An age of -1 stands for a mark that can't be read.
  tell(fmt::format("picture {} {}", in_microseconds(now), age ? in_microseconds(*age) : -1));
}

bool Witness::wants_sample(bool is_pause) const {
  return !samples_.empty() && (is_pause || SteadyClock::now() - last_sample_ >= std::chrono::seconds(1));
}

void Witness::keeps(const media::BgraFrame& picture) {
  // Set before the mark is looked at, so an unreadable picture also uses up its second.
  const Instant now = last_sample_ = SteadyClock::now();
  const auto age = age_of_time_mark(picture, now);
  if (!age) return;
  const std::string file = fmt::format("{}/{}.bgra", samples_, ++count_);
  std::ofstream out(file, std::ios::binary);
  for (std::size_t y = 0; y < picture.height; ++y) {
    // Leaves out the padding after each row, so the file holds 4 * width * height bytes.
    const BytesView row = BytesView(picture.pixels).subspan(y * picture.stride, 4 * picture.width);
    out.write(as_text(row).data(), static_cast<std::streamsize>(row.size()));
  }
  require(out.good(), "The received pictures cannot be written");
  // The second number is when the mark was drawn: seen at 5000000 with an age of 30000 gives
  // 4970000.
  tell(fmt::format("sample {} {} {} {} {}", in_microseconds(now), in_microseconds(now - *age), picture.width,
                   picture.height, file));
}

}  // namespace zelto::screen_link
