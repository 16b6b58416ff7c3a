#include <cstdlib>

#include "wire/record_channel.hpp"

/// Nobody without the key makes a record that opens.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using zelto::wire::RecordCipher;
  static RecordCipher cipher(RecordCipher::Use::open, zelto::random_array<32>(), {});
  static zelto::SecretBytes plaintext;
  try {
    cipher.open({data, size}, plaintext);
  } catch (const zelto::wire::RecordOpenError&) {
    return 0;
  }
  std::abort();
}
