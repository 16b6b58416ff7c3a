#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "account/device_identity.hpp"
#include "async/mutex.hpp"
#include "base/crypto.hpp"
#include "base/json.hpp"

namespace zelto::account {

/// The identity that an engine or one of its registrations signs with; none until it is loaded.
using IdentityCell = async::Guarded<std::optional<DeviceIdentity>>;

/// What the application shows of an identity.
struct IdentitySummary {
  std::string public_key;
  std::string storage = "Windows user DPAPI";
  bool enrolled = false;
};
constexpr auto json_record(json::Tag<IdentitySummary>) {
  return json::record(json::field("public_key", &IdentitySummary::public_key),
                      json::field("storage", &IdentitySummary::storage),
                      json::field("enrolled", &IdentitySummary::enrolled));
}

/// Puts the identity of this computer into an empty cell, and gives what the cell holds then. Blocks.
DeviceIdentity ensure_device_identity_loaded(IdentityCell& cell, bool create);

IdentitySummary open_device_identity(IdentityCell& cell, bool create);

/// The identity to sign with; the sentence is for a cell that holds none.
DeviceIdentity current_device_identity(IdentityCell& cell,
                                       const char* sentence_when_none = "Load the saved device identity first");

/// Signs the request by which this computer leaves its company, and nothing else.
Signature sign_device_self_removal(IdentityCell& cell, std::string_view text);

}  // namespace zelto::account
