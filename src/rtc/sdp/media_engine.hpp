#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "rtc/rtp/codec.hpp"
#include "rtc/sdp/description.hpp"

namespace zelto::rtc {

/// What a connection can do with video and sound. It starts empty.
class MediaEngine {
public:
  void register_default_codecs();
  void register_codec(Codec codec);

  /// Adds a kind of feedback to every codec of the kind that is registered by now.
  void register_feedback(MediaKind kind, std::string_view feedback);
  void register_header_extension(MediaKind kind, std::string_view uri);

  /// What an offer states.
  std::vector<Codec> codecs(MediaKind kind) const;
  std::vector<HeaderExtension> header_extensions(MediaKind kind) const;

  /// What the answer to an offer states: the part that this side knows too, under the offer's numbers and in its order.
  std::vector<Codec> matching_codecs(MediaKind kind, std::span<const Codec> offered) const;
  std::vector<HeaderExtension> matching_extensions(MediaKind kind, std::span<const HeaderExtension> offered) const;

private:
  struct Extension {
    HeaderExtension extension;
    bool for_audio = false;
    bool for_video = false;

    bool is_for(MediaKind kind) const { return kind == MediaKind::audio ? for_audio : for_video; }
  };

  const Codec* find_match(const Codec& offered) const;
  const Codec* find_substitute(const Codec& offered) const;

  std::vector<Codec> codecs_;
  std::vector<Extension> extensions_;
};

}  // namespace zelto::rtc
