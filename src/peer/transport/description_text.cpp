#include "peer/transport/description_text.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "base/encoding.hpp"
#include "base/text.hpp"
#include "peer/transport/transport_error.hpp"

namespace zelto::peer {
namespace {

std::vector<std::string_view> lines_with(std::string_view prefix, std::string_view text) {
  std::vector<std::string_view> found;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.starts_with(prefix)) found.push_back(line);
  }
  return found;
}

std::vector<std::string_view> words(std::string_view line) {
  constexpr std::string_view blanks = " \t\r\v\f";
  std::vector<std::string_view> found;
  while (true) {
    line.remove_prefix(std::min(line.find_first_not_of(blanks), line.size()));
    if (line.empty()) return found;
    found.push_back(line.substr(0, line.find_first_of(blanks)));
    line.remove_prefix(found.back().size());
  }
}

constexpr std::string_view fingerprint_line = "a=fingerprint:";

std::optional<Digest> parse_fingerprint(std::string_view text) {
  text.remove_prefix(fingerprint_line.size());
  constexpr std::string_view function = "sha-256 ";
  if (!text.starts_with(function)) return std::nullopt;
  text.remove_prefix(function.size());
  Digest digest;
  if (text.size() != digest.size() * 3 - 1) return std::nullopt;
  for (std::size_t i = 0; i < digest.size(); ++i) {
    const auto byte = from_hex(text.substr(i * 3, 2));
    if (!byte || (i > 0 && text[i * 3 - 1] != ':')) return std::nullopt;
    digest[i] = byte->front();
  }
  return digest;
}

}  // namespace

CandidateCounts count_ice_candidates(std::string_view description) {
  CandidateCounts counts;
  for (const std::string_view line : lines_with("a=candidate:", description)) {
    ++counts.total;
    const auto parts = words(line);
    const auto typ = std::ranges::find(parts, "typ");
    const std::string_view type = parts.end() - typ > 1 ? typ[1] : "";
    counts.host += type == "host";
    counts.srflx += type == "srflx";
    counts.relay += type == "relay";
    counts.prflx += type == "prflx";
    if (parts.size() < 3) continue;
    counts.udp += equal_ignoring_ascii_case(parts[2], "udp");
    counts.tcp += equal_ignoring_ascii_case(parts[2], "tcp");
  }
  return counts;
}

std::string summarize_ice_candidates(std::string_view description) {
  const CandidateCounts counts = count_ice_candidates(description);
  return fmt::format("host {}, srflx {}, relay {}, prflx {} (udp {}, tcp {})", counts.host, counts.srflx, counts.relay,
                     counts.prflx, counts.udp, counts.tcp);
}

Digest sdp_dtls_fingerprint_sha256(std::string_view description) {
  std::optional<Digest> found;
  for (const std::string_view line : lines_with(fingerprint_line, description)) {
    const auto digest = parse_fingerprint(line);
    if (!digest || *digest == Digest{} || (found && found != digest)) {
      throw TransportError(TransportError::Kind::missing_dtls_fingerprint);
    }
    found = digest;
  }
  if (!found) throw TransportError(TransportError::Kind::missing_dtls_fingerprint);
  return *found;
}

}  // namespace zelto::peer
