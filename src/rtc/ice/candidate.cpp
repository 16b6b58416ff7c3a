/*
 * Turns candidates into the text lines that two sides exchange, and reads such lines back. Writing
 * goes through to_line, whose text to_record wraps with the fields that travel beside it. Reading
 * happens in parse_candidate, which cuts the line word by word and sorts the outcome: broken
 * syntax is malformed, a sound line that this side cannot use is ignored, and the rest come with a
 * filled Candidate. No state is kept between calls.
 */
#include "rtc/ice/candidate.hpp"

#include <fmt/format.h>

#include <charconv>

#include "base/text.hpp"

namespace zelto::rtc::ice {
namespace {

// This table and the next are indexed by the value of CandidateType, so their order must follow
// the enum.
constexpr std::string_view type_names[] = {"host", "srflx", "prflx", "relay"};
constexpr std::uint32_t type_preferences[] = {126, 100, 110, 0};

// Cuts the next word off the front of `text`. At the end of the line it returns an empty word, so
// a missing field needs no check here: parse_number and the tests for emptiness refuse it.
std::string_view next_word(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  const std::string_view word = text.substr(0, text.find(' '));
  text.remove_prefix(word.size());
  return word;
}

template <class T>
std::optional<T> parse_number(std::string_view text) {
  T value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // The whole word must be a number that fits T: "5000x" stops early, and "65536" overflows a
  // 16-bit port.
  if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
  return value;
}

std::optional<CandidateType> parse_type(std::string_view text) {
  for (std::size_t i = 0; i < std::size(type_names); ++i) {
    if (text == type_names[i]) return static_cast<CandidateType>(i);
  }
  return std::nullopt;
}

/// Browsers hide their own addresses behind names that end in ".local". The last label of a name holds a letter, which
/// tells a name from a broken address.
bool is_name(std::string_view text) {
  const auto is_letter = [](char c) { return to_ascii_lower(c) >= 'a' && to_ascii_lower(c) <= 'z'; };
  // Without a dot, rfind gives npos and adding 1 wraps to 0, so the whole text counts as the last
  // label.
  const std::string_view last = text.substr(text.rfind('.') + 1);
  return std::ranges::any_of(last, is_letter) &&
         std::ranges::all_of(text, [&](char c) { return is_letter(c) || is_ascii_digit(c) || c == '-' || c == '.'; });
}

bool is_reachable(const Endpoint& endpoint) {
  const auto& address = endpoint.address();
  return endpoint.port() != 0 && !address.is_unspecified() && !address.is_multicast() &&
         address != boost::asio::ip::address_v4::broadcast();
}

}  // namespace

std::uint32_t priority_of(CandidateType type, std::uint16_t preference) {
  constexpr std::uint32_t component = 1;
  // A host with preference 65535 gets 126 * 2^24 + 65535 * 256 + 255 = 2130706431. The type sits
  // in the top byte and so outweighs the preference.
  return type_preferences[static_cast<std::size_t>(type)] << 24 | std::uint32_t{preference} << 8 | (256 - component);
}

std::string to_line(const Candidate& candidate) {
  std::string line = fmt::format("candidate:{} 1 udp {} {} {} typ {}", candidate.foundation, candidate.priority,
                                 candidate.address.address().to_string(), candidate.address.port(),
                                 type_names[static_cast<std::size_t>(candidate.type)]);
  if (candidate.related) {
    line += fmt::format(" raddr {} rport {}", candidate.related->address().to_string(), candidate.related->port());
  }
  return line;
}

CandidateRecord to_record(const Candidate& candidate, std::string mid, std::uint16_t line,
                          std::string username_fragment) {
  return {.candidate = to_line(candidate),
          .sdp_mid = std::move(mid),
          .sdp_m_line_index = line,
          .username_fragment = std::move(username_fragment),
          .url = candidate.url.empty() ? std::nullopt : std::optional(candidate.url)};
}

RemoteCandidate parse_candidate(std::string_view line) {
  const RemoteCandidate malformed{Usability::malformed, {}};
  const RemoteCandidate ignored{Usability::ignored, {}};
  // For a line of blanks alone npos + 1 is 0, which leaves an empty line, and that is ignored.
  line = line.substr(0, line.find_last_not_of(" \r\n") + 1);
  if (line.starts_with("a=")) line.remove_prefix(2);
  if (line.empty() || line == "end-of-candidates") return ignored;
  constexpr std::string_view prefix = "candidate:";
  if (!line.starts_with(prefix)) return malformed;
  line.remove_prefix(prefix.size());

  const std::string_view foundation = next_word(line);
  const auto component = parse_number<std::uint16_t>(next_word(line));
  const std::string_view transport = next_word(line);
  const auto priority = parse_number<std::uint32_t>(next_word(line));
  const std::string_view host = next_word(line);
  const auto port = parse_number<std::uint16_t>(next_word(line));
  const bool has_type = next_word(line) == "typ";
  const std::string_view type_name = next_word(line);
  constexpr std::size_t longest_foundation = 32;
  // Numbers and structure are judged before the address, so a line with a name and a bad port is
  // malformed, not ignored.
  if (foundation.empty() || foundation.size() > longest_foundation || !component || !priority || !port || !has_type ||
      type_name.empty()) {
    return malformed;
  }

  boost::system::error_code no_address;
  const auto address = boost::asio::ip::make_address(std::string(host), no_address);
  if (no_address) return is_name(host) ? ignored : malformed;
  const Endpoint endpoint(address, *port);
  const auto type = parse_type(type_name);
  if (*component != 1 || !equal_ignoring_ascii_case(transport, "udp") || !type || !is_reachable(endpoint)) {
    return ignored;
  }
  // Words after the type, such as raddr, are not read, so `related` stays empty.
  return {Usability::usable,
          {.type = *type, .address = endpoint, .priority = *priority, .foundation = std::string(foundation)}};
}

}  // namespace zelto::rtc::ice
