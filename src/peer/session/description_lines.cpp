#include "peer/session/description_lines.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/number_text.hpp"
#include "base/text.hpp"
#include "host/host_actions.hpp"

namespace zelto::peer {
namespace {

constexpr std::string_view recording = "a=x-zelto-recording:1";
constexpr std::string_view input_result = "a=x-zelto-input-result:1";
constexpr std::string_view displays = "a=x-zelto-displays:1";
constexpr std::string_view actions = "a=x-zelto-actions:1";
constexpr std::string_view features = "a=x-zelto-features:";
constexpr std::string_view fastpic = "a=x-zelto-fastpic:1";
constexpr std::string_view display_count = "a=x-zelto-display-count:";
constexpr std::string_view display_all = "a=x-zelto-display-all:1";
constexpr std::string_view host_actions = "a=x-zelto-host-actions:";
constexpr std::string_view macs = "a=x-zelto-macs:";
constexpr std::string_view signin_id = "a=x-zelto-signin-id:";

constexpr std::size_t most_capabilities = 64;
constexpr std::size_t most_macs = 4;
constexpr std::uint16_t most_displays = 16;

class LineWriter {
public:
  explicit LineWriter(std::string_view description)
      : text_(description.substr(0, description.find_last_not_of(" \t\r\n\v\f") + 1)) {
    text_ += "\r\n";
  }

  LineWriter& add(bool is_wanted, std::string_view line) {
    if (is_wanted) fmt::format_to(std::back_inserter(text_), "{}\r\n", line);
    return *this;
  }
  LineWriter& add(bool is_wanted, std::string_view beginning, const std::vector<std::string>& words) {
    return add(is_wanted, fmt::format("{}{}", beginning, fmt::join(words, ",")));
  }
  std::string take() { return std::move(text_); }

private:
  std::string text_;
};

/// The rest of the first line that begins so.
std::optional<std::string_view> find_line(std::string_view text, std::string_view beginning) {
  while (!text.empty()) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.starts_with(beginning)) return line.substr(beginning.size());
  }
  return std::nullopt;
}

bool has_line(std::string_view text, std::string_view line) {
  for (std::size_t from = text.find(line); from != text.npos; from = text.find(line, from + 1)) {
    const std::string_view rest = text.substr(from + line.size());
    const bool begins = from == 0 || text[from - 1] == '\n';
    if (begins && (rest.empty() || rest.starts_with('\n') || rest == "\r" || rest.starts_with("\r\n"))) return true;
  }
  return false;
}

/// The parts between the commas that are good, up to the given number.
template <class Test>
std::vector<std::string> good_parts(std::optional<std::string_view> text, std::size_t most, Test is_good) {
  std::vector<std::string> parts;
  while (text && parts.size() < most) {
    const std::size_t comma = text->find(',');
    if (const std::string_view part = text->substr(0, comma); is_good(part)) parts.emplace_back(part);
    if (comma == text->npos) break;
    text->remove_prefix(comma + 1);
  }
  return parts;
}

bool is_capability(std::string_view word) {
  return !word.empty() && word.size() <= 16 && std::ranges::all_of(word, [](char c) {
    return is_ascii_digit(c) || (to_ascii_lower(c) >= 'a' && to_ascii_lower(c) <= 'z') || c == '-';
  });
}

bool is_mac(std::string_view word) {
  return word.size() == 12 && std::ranges::all_of(word, is_hex_digit);
}

void read_displays(std::string_view description, AnswerLines& lines) {
  const std::string_view text = find_line(description, display_count).value_or("");
  const std::size_t colon = text.find(':');
  if (colon == text.npos) return;
  const auto count = read_number<std::uint16_t>(text.substr(0, colon));
  const auto index = read_number<std::uint16_t>(text.substr(colon + 1));
  if (!count || !index || *count < 2 || *count > most_displays || *index >= *count) return;
  lines.displays = *count;
  lines.display = *index;
  lines.has_all_displays = *count >= 3 && has_line(description, display_all);
}

std::vector<std::string> read_capabilities(std::string_view description) {
  return good_parts(find_line(description, features), most_capabilities, is_capability);
}

/// Those that this program knows how to ask for.
std::vector<std::string> read_host_actions(std::string_view description) {
  const std::vector<std::string> known = host::known_host_actions();
  std::vector<std::string> offered;
  for (const std::string& word : split_comma_tokens(find_line(description, host_actions).value_or(""))) {
    if (std::ranges::find(known, trim(word)) != known.end()) offered.emplace_back(trim(word));
  }
  return offered;
}

}  // namespace

std::string with_lines(std::string_view description, const OfferLines& lines) {
  return LineWriter(description)
      .add(lines.knows_recording, recording)
      .add(lines.knows_input_results, input_result)
      .add(lines.wants_displays, displays)
      .add(lines.wants_actions, actions)
      .add(true, features, lines.capabilities)
      .add(lines.early_picture, fastpic)
      .take();
}

std::string with_lines(std::string_view description, const AnswerLines& lines) {
  return LineWriter(description)
      .add(lines.displays >= 2, fmt::format("{}{}:{}", display_count, lines.displays, lines.display))
      .add(lines.has_all_displays, display_all)
      .add(!lines.host_actions.empty(), host_actions, lines.host_actions)
      .add(!lines.macs.empty(), macs, lines.macs)
      .add(lines.signin_id.has_value(), fmt::format("{}{}", signin_id, lines.signin_id.value_or(0)))
      .add(!lines.capabilities.empty(), features, lines.capabilities)
      .add(lines.early_picture, fastpic)
      .take();
}

OfferLines read_offer_lines(std::string_view description) {
  return {.knows_recording = has_line(description, recording),
          .knows_input_results = has_line(description, input_result),
          .wants_displays = has_line(description, displays),
          .wants_actions = has_line(description, actions),
          .capabilities = read_capabilities(description),
          .early_picture = has_line(description, fastpic)};
}

AnswerLines read_answer_lines(std::string_view description) {
  AnswerLines lines;
  read_displays(description, lines);
  lines.host_actions = read_host_actions(description);
  lines.macs = good_parts(find_line(description, macs), most_macs, is_mac);
  lines.signin_id = read_number<std::uint32_t>(trim(find_line(description, signin_id).value_or("")));
  if (lines.signin_id && (*lines.signin_id < 100'000'000 || *lines.signin_id > 999'999'999)) lines.signin_id.reset();
  lines.capabilities = read_capabilities(description);
  lines.early_picture = has_line(description, fastpic);
  return lines;
}

}  // namespace zelto::peer
