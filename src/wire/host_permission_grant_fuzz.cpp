#include <algorithm>
#include <cstdlib>

#include "wire/host_permission_grant.hpp"

/// Every record that is accepted comes out as it came in.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const zelto::BytesView record(data, size);
  const auto grant = zelto::wire::parse_host_permission_grant(record);
  if (!grant) return 0;
  if (!std::ranges::equal(zelto::wire::build_host_permission_record(*grant, size == 24), record)) std::abort();
  return 0;
}
