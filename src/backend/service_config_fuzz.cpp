#include "backend/service_config.hpp"
#include "base/error.hpp"
#include "base/text.hpp"

namespace zelto::backend {
namespace {

/// The first byte chooses a member of the built-in configuration, which the rest replaces.
ServiceConfig changed_config(BytesView bytes) {
  ServiceConfig config = built_in_service_config();
  std::string* const members[] = {&config.identity_url,          &config.public_key,
                                  &config.signaling_url,         &config.authority_url,
                                  &config.oauth_provider,        &config.signaling_urls.emplace_back(),
                                  &config.authority_keys.front()};
  *members[bytes.front() % std::size(members)] = as_text(bytes.subspan(1));
  return config;
}

}  // namespace
}  // namespace zelto::backend

/// Whatever passes the checks can be used.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto::backend;
  if (size == 0 || !zelto::is_valid_utf8(zelto::as_text({data + 1, size - 1}))) return 0;
  ServiceConfig config = changed_config({data, size});
  try {
    validate_service_config(config);
  } catch (const zelto::EngineError&) {
    return 0;
  }
  connection_service_endpoints(config);
  authority_public_keys(config);
  return 0;
}
