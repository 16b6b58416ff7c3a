/*
 * Decides whether a name that came from a peer may become a file name, by refusing what would be
 * special on some system: reserved characters, control characters, device names and misleading
 * ends.
 */
#include "wire/received_file_name.hpp"

#include <algorithm>
#include <string>

#include "base/text.hpp"

namespace zelto::wire {
namespace {

constexpr std::size_t max_name_size = 200;

/// Names that one of the peers' systems keeps for devices, with any ending.
bool names_a_device(std::string_view stem) {
  constexpr std::string_view devices[] = {"con", "prn", "aux", "nul"};
  const std::string lower = to_ascii_lower(stem);
  if (std::ranges::find(devices, lower) != std::end(devices)) return true;
  // Takes "com1" to "com9" and "lpt1" to "lpt9", while "com0" and "com10" pass.
  return lower.size() == 4 && (lower.starts_with("com") || lower.starts_with("lpt")) && lower[3] >= '1' &&
         lower[3] <= '9';
}

}  // namespace

bool is_safe_received_file_name(std::string_view name) {
  if (name.empty() || name.size() > max_name_size) return false;
  // The check for a final dot also refuses "." and "..".
  if (name.front() == ' ' || name.back() == ' ' || name.back() == '.') return false;
  if (name.find_first_of("\"*/:<>?\\|") != std::string_view::npos) return false;
  for (std::string_view rest = name; !rest.empty();) {
    if (is_control(take_character(rest))) return false;
  }
  // Only the part before the first dot counts, so "nul.tar.gz" is refused as "nul". Without a dot
  // the whole name is compared.
  return !names_a_device(name.substr(0, name.find('.')));
}

}  // namespace zelto::wire
