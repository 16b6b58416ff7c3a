/*
 * Feeds arbitrary bytes to parse_candidate and aborts when a usable candidate, written by to_line
 * and read again, is no longer usable or has another address.
 */
#include "rtc/ice/candidate.hpp"

#include <cstdlib>

#include "base/bytes.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto::rtc::ice;
  const auto parsed = parse_candidate(zelto::as_text({data, size}));
  if (parsed.usability != Usability::usable) return 0;
  const auto again = parse_candidate(to_line(parsed.candidate));
  if (again.usability != Usability::usable || again.candidate.address != parsed.candidate.address) std::abort();
  return 0;
}
