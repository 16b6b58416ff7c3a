#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelto::peer {

/// What a viewer adds to its offer.
struct OfferLines {
  bool knows_recording = true;
  bool knows_input_results = true;
  bool wants_displays = true;
  bool wants_actions = true;
  std::vector<std::string> capabilities;
  bool early_picture = false;
};

/// What a host adds to its answer.
struct AnswerLines {
  std::uint16_t displays = 0;  // none when there is no choice
  std::uint16_t display = 0;   // the one that is shared, by its place
  bool has_all_displays = false;
  std::vector<std::string> host_actions;
  std::vector<std::string> macs;
  std::optional<std::uint32_t> signin_id;
  std::vector<std::string> capabilities;
  bool early_picture = false;
};

// These lines go with the text for the peer, not into the description that the connection itself takes.

std::string with_lines(std::string_view description, const OfferLines& lines);
std::string with_lines(std::string_view description, const AnswerLines& lines);

// What is missing or malformed counts as not said.

OfferLines read_offer_lines(std::string_view description);
AnswerLines read_answer_lines(std::string_view description);

}  // namespace zelto::peer
