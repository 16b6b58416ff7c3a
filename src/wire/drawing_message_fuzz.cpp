#include <algorithm>
#include <cstdlib>

#include "wire/drawing_message.hpp"

/// Every message that is accepted comes out as it came in.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const zelto::BytesView bytes(data, size);
  const auto message = zelto::wire::decode_drawing_binary(bytes);
  if (!message) return 0;
  const auto again = zelto::wire::encode_drawing_binary(*message);
  if (!again || !std::ranges::equal(*again, bytes)) std::abort();
  return 0;
}
