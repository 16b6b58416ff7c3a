#include "upkeep/seen_agent_commands.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <limits>
#include <optional>
#include <string_view>

#include "base/text.hpp"
#include "platform/files.hpp"

namespace zelto::upkeep {
namespace {

constexpr std::uint64_t retention = 30 * 24 * 3600;

std::optional<std::uint64_t> parse_seconds(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  std::uint64_t seconds = 0;
  const auto [end, failure] = std::from_chars(text.begin(), text.end(), seconds);
  return failure == std::errc() && end == text.end() ? std::optional(seconds) : std::nullopt;
}

/// A line that isn't sound costs no other its effect.
void parse_line(SeenAgentCommands& seen, std::string_view line) {
  if (line.ends_with('\r')) line.remove_suffix(1);
  const std::size_t space = line.find(' ');
  if (space == line.npos || !is_valid_utf8(line)) return;
  if (const auto seconds = parse_seconds(line.substr(0, space))) {
    seen[std::string(line.substr(space + 1))] = *seconds;
  }
}

}  // namespace

SeenAgentCommands agent_seen_set_parse(const std::filesystem::path& file) {
  SeenAgentCommands seen;
  const auto content = platform::read_file(file, std::numeric_limits<std::size_t>::max());
  if (!content) return seen;
  std::string_view rest = as_text(*content);
  while (!rest.empty()) {
    const std::size_t end = std::min(rest.find('\n'), rest.size());
    parse_line(seen, rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return seen;
}

void agent_seen_set_insert(SeenAgentCommands& seen, const std::string& id, const std::string& nonce, std::uint64_t now,
                           std::uint64_t expires_at) {
  std::erase_if(seen, [&](const auto& entry) { return now > entry.second && now - entry.second >= retention; });
  seen[id] = seen[nonce] = std::max(now, expires_at);
}

std::string format_seen_agent_commands(const SeenAgentCommands& seen) {
  std::string text;
  for (const auto& [key, seconds] : seen) text += fmt::format("{} {}\n", seconds, key);
  return text;
}

void agent_seen_set_write(const SeenAgentCommands& seen, const std::filesystem::path& file) {
  platform::replace_file(file, as_bytes(format_seen_agent_commands(seen)));
}

}  // namespace zelto::upkeep
