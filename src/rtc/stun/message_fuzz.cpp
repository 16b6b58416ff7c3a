/*
 * Feeds arbitrary bytes to the STUN parser and calls its readers on whatever parses. An address
 * that was read must come out the same after being written and parsed again.
 */
#include "rtc/stun/message.hpp"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto::rtc::stun;
  const auto message = Message::parse({data, size});
  if (!message) return 0;
  for (const Attribute attribute : {Attribute::mapped_address, Attribute::xor_mapped_address, Attribute::priority,
                                    Attribute::username, Attribute::ice_controlling}) {
    const auto address = message->address(attribute);
    if (address) {
      const auto written =
          MessageWriter(message->method(), message->message_class(), message->id()).address(attribute, *address).take();
      if (Message::parse(written)->address(attribute) != address) std::abort();
    }
    message->number(attribute);
    message->long_number(attribute);
    message->text(attribute);
  }
  message->error_code();
  message->unknown_attributes();
  // Half of the input doubles as the key; the result does not matter, only that the call returns.
  message->is_authentic({data, size / 2});
  message->has_valid_fingerprint();
  return 0;
}
