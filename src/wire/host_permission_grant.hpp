#pragma once

#include <optional>
#include <string_view>

#include "base/bytes.hpp"

namespace zelto::wire {

/// What the person at the host allows the viewer. It is the first control record of a session.
struct HostPermissionGrant {
  bool control = false;
  bool clipboard = false;
  bool files = false;
  bool recording = false;
  bool operator==(const HostPermissionGrant&) const = default;
};

inline constexpr std::string_view host_permission_grant_error_text = "Invalid host permission grant";

/// Older viewers know nothing of recording; for them there is a shorter form.
Bytes build_host_permission_record(const HostPermissionGrant& grant, bool viewer_knows_recording);

std::optional<HostPermissionGrant> parse_host_permission_grant(BytesView record);

}  // namespace zelto::wire
