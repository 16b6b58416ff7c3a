#include <cstdlib>

#include "wire/input_event.hpp"

/// Every event that is accepted can be written, and what is written is read as the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto event = zelto::wire::parse_input_event_text(zelto::as_text({data, size}));
  if (!event) return 0;
  const auto again = zelto::wire::parse_input_event_text(zelto::json::write(*event));
  if (!again || zelto::wire::input_from_event(*again, 1) != zelto::wire::input_from_event(*event, 1)) std::abort();
  return 0;
}
