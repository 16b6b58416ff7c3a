#include "session/view/picture_flow.hpp"

namespace zelto::session {

void PictureFlow::update(std::uint64_t pictures, BootInstant now) {
  if (pictures != pictures_) last_picture_at_ = now;
  pictures_ = pictures;
  const std::chrono::duration<float> measured_for = now - measured_at_;
  if (measured_for < std::chrono::seconds(1)) return;
  per_second_ = static_cast<float>(pictures - std::min(pictures, measured_pictures_)) / measured_for.count();
  measured_pictures_ = pictures;
  measured_at_ = now;
}

VideoQuality PictureFlow::quality(BootInstant now) const {
  VideoQuality quality{.pictures = pictures_};
  if (!last_picture_at_) return quality;
  const auto age = std::chrono::duration_cast<std::chrono::milliseconds>(now - *last_picture_at_);
  quality.picture_age_ms = static_cast<std::uint64_t>(age.count());
  if (age < std::chrono::seconds(3)) quality.pictures_per_second = per_second_;
  return quality;
}

}  // namespace zelto::session
