#include <algorithm>
#include <cstdlib>

#include "wire/clipboard_record.hpp"

/// Every record that is accepted comes out as it came in.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const zelto::BytesView bytes(data, size);
  const auto record = zelto::wire::clipboard_record_parse(bytes);
  if (!record) return 0;
  const auto again = zelto::wire::clipboard_record_encode(*record);
  if (!again || !std::ranges::equal(*again, bytes)) std::abort();
  return 0;
}
