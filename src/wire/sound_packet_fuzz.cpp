/*
 * Feeds arbitrary bytes to the packet decoder and ignores its answer.
 */
#include "wire/sound_packet.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  zelto::wire::decode_sound_packet({data, size});
  return 0;
}
