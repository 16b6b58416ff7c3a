#include <algorithm>
#include <cstdlib>

#include "wire/file_record.hpp"

/// Every record that is accepted comes out as it came in.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const zelto::BytesView bytes(data, size);
  const auto record = zelto::wire::decode_file_record(bytes);
  if (!record) return 0;
  const auto again = zelto::wire::encode_file_record(*record);
  if (!again || !std::ranges::equal(*again, bytes)) std::abort();
  return 0;
}
