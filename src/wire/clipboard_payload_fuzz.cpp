#include <algorithm>
#include <cstdlib>

#include "wire/clipboard_payload.hpp"

/// Every content that is accepted comes out as it came in.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const zelto::BytesView bytes(data, size);
  const auto payload = zelto::wire::decode_clipboard_payload(bytes);
  if (!payload) return 0;
  const auto again = zelto::wire::encode_clipboard_payload(*payload);
  if (!again || !std::ranges::equal(*again, bytes)) std::abort();
  return 0;
}
