#include <cstdlib>

#include "wire/server_message.hpp"

/// Every message that is accepted can be written, and what is written is read as the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const auto message = zelto::wire::parse_server_message_text(zelto::as_text({data, size}));
  if (!message) return 0;
  const zelto::SecretText text = zelto::json::write(*message);
  const auto again = zelto::wire::parse_server_message_text(text);
  if (!again || zelto::json::write(*again) != text) std::abort();
  return 0;
}
