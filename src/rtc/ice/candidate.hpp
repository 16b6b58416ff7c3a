#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "rtc/endpoint.hpp"

namespace zelto::rtc::ice {

enum class CandidateType { host, server_reflexive, peer_reflexive, relayed };

/// An address under which one side may be reached.
struct Candidate {
  CandidateType type = CandidateType::host;
  Endpoint address;
  std::uint32_t priority = 0;
  std::string foundation;
  std::optional<Endpoint> related;  // for addresses that a server gave: the one behind it
  std::string url;                  // of that server
};

/// `preference` orders the candidates of one type.
std::uint32_t priority_of(CandidateType type, std::uint16_t preference);

/// "candidate:..."; in a description it stands behind "a=".
std::string to_line(const Candidate& candidate);

/// A candidate as it travels on its own, beside the description.
struct CandidateRecord {
  std::string candidate;
  std::optional<std::string> sdp_mid;
  std::optional<std::uint16_t> sdp_m_line_index;
  std::optional<std::string> username_fragment;
  std::optional<std::string> url;
};
/// `mid` and `line` name the first section of the description; the others share its transport.
CandidateRecord to_record(const Candidate& candidate, std::string mid, std::uint16_t line,
                          std::string username_fragment);

enum class Usability {
  usable,
  ignored,  // well-formed, but nothing for us: a name, another transport or component, the end marker
  malformed,
};

struct RemoteCandidate {
  Usability usability;
  Candidate candidate;  // set when usable
};

/// Reads the other side's candidate line, with or without "a=".
RemoteCandidate parse_candidate(std::string_view line);

}  // namespace zelto::rtc::ice
