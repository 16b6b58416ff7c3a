/*
 * Feeds arbitrary bytes to the URL parser with credentials filled in; exceptions other than
 * `EngineError` escape and end the run.
 */
#include "rtc/ice/server.hpp"

#include "base/bytes.hpp"
#include "base/error.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto;
  try {
    rtc::ice::parse_urls({{std::string(as_text({data, size}))}, "user", SecretText("secret")});
  } catch (const EngineError&) {
    // What is no URL is refused.
  }
  return 0;
}
