/*
 * Answers questions about a codec from its text fields. Parameters are searched anew on each call,
 * and the view handed out points into `parameters`, so it holds only while that string is
 * unchanged.
 */
#include "rtc/rtp/codec.hpp"

#include <algorithm>
#include <charconv>

#include "base/text.hpp"

namespace zelto::rtc {

bool Codec::is_named(std::string_view other) const {
  return equal_ignoring_ascii_case(name, other);
}

std::optional<std::string_view> Codec::parameter(std::string_view key) const {
  std::string_view rest = parameters;
  while (!rest.empty()) {
    const std::string_view item = trim(rest.substr(0, rest.find(';')));
    rest.remove_prefix(std::min(rest.size(), rest.find(';') == rest.npos ? rest.size() : rest.find(';') + 1));
    const std::size_t equals = item.find('=');
    // An item without an equals sign is passed over; of several with the same key the first
    // counts.
    if (equals != item.npos && equal_ignoring_ascii_case(trim(item.substr(0, equals)), key)) {
      return trim(item.substr(equals + 1));
    }
  }
  return std::nullopt;
}

bool Codec::has_feedback(std::string_view wanted) const {
  return std::ranges::find(feedback, wanted) != feedback.end();
}

std::optional<std::uint8_t> Codec::repaired_payload_type() const {
  const auto text = parameter("apt");
  if (!is_named("rtx") || !text) return std::nullopt;
  std::uint8_t type = 0;
  const auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), type);
  // The whole text has to be a number of at most seven bits: "96x", "128" and "300" all give
  // nothing.
  if (error != std::errc() || end != text->data() + text->size() || type > 127) return std::nullopt;
  return type;
}

}  // namespace zelto::rtc
