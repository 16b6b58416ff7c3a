/*
 * Writes and reads the permission record: a label of 20 bytes, then a byte of 0 or 1 for each
 * permission. The label settles whether three or four flags follow.
 */
#include "wire/host_permission_grant.hpp"

#include <algorithm>

namespace zelto::wire {
namespace {

constexpr std::string_view label_v3 = "zelto-permissions-v3";
constexpr std::string_view label_v4 = "zelto-permissions-v4";

}  // namespace

Bytes build_host_permission_record(const HostPermissionGrant& grant, bool viewer_knows_recording) {
  Bytes record;
  ByteWriter out(record);
  out.text(viewer_knows_recording ? label_v4 : label_v3).u8(grant.control).u8(grant.clipboard).u8(grant.files);
  if (viewer_knows_recording) out.u8(grant.recording);
  return record;
}

std::optional<HostPermissionGrant> parse_host_permission_grant(BytesView record) {
  ByteReader in(record);
  // Both labels have the same length, so one read serves either.
  const auto label = in.take(label_v4.size());
  if (!label) return std::nullopt;
  const bool has_recording = as_text(*label) == label_v4;
  if (!has_recording && as_text(*label) != label_v3) return std::nullopt;
  const BytesView flags = in.rest();
  if (flags.size() != (has_recording ? 4 : 3)) return std::nullopt;
  // Other values would read as a grant that builds different bytes.
  if (std::ranges::any_of(flags, [](std::uint8_t flag) { return flag > 1; })) return std::nullopt;
  // `has_recording` comes first because the short form has no `flags[3]`.
  return HostPermissionGrant{flags[0] == 1, flags[1] == 1, flags[2] == 1, has_recording && flags[3] == 1};
}

}  // namespace zelto::wire
