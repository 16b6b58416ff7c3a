#include <algorithm>
#include <cstdlib>

#include "wire/input_packet.hpp"

/// Every packet that is accepted is the one form of its event.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const zelto::BytesView packet(data, size);
  const auto input = zelto::wire::decode_input_packet(packet);
  if (!input) return 0;
  const auto again = zelto::wire::encode_input_packet(*input);
  if (!again || !std::ranges::equal(*again, packet)) std::abort();
  return 0;
}
