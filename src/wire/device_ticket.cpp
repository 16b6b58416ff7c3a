/*
 * Turns a ticket into unpadded URL-safe Base64 of its JSON; the limit of 4096 bytes applies to the
 * JSON, before encoding lengthens it.
 */
#include "wire/device_ticket.hpp"

#include "base/encoding.hpp"

namespace zelto::wire {
namespace {

constexpr std::size_t max_ticket_json = 4096;

}  // namespace

std::optional<std::string> encode_delegated_authorization(const DeviceTicket& ticket) {
  const SecretText json = json::write(ticket);
  if (json.size() > max_ticket_json) return std::nullopt;
  return to_base64(json.bytes(), Base64::url_unpadded);
}

}  // namespace zelto::wire
