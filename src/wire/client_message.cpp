/*
 * Writes a message as JSON through the descriptions in the header.
 */
#include "wire/client_message.hpp"

namespace zelto::wire {

SecretText encode_client_message(const ClientMessage& message) {
  return json::write(message);
}

}  // namespace zelto::wire
