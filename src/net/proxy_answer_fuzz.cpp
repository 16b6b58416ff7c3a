#include "net/proxy_tunnel.hpp"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view answer = zelto::as_text({data, size});
  if (zelto::net::opens_tunnel(answer) && answer.find(" 200") == std::string_view::npos) __builtin_trap();
  return 0;
}
