/*
 * Feeds arbitrary bytes to both parsers of sign-in answers and aborts when a result breaks their
 * promises.
 */
#include "account/browser/callback_request.hpp"
#include "account/browser/sign_in_answer.hpp"
#include "base/error.hpp"
#include "base/text.hpp"

using namespace zelto;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view text = as_text({data, size});
  const auto code = account::parse_loopback_callback_request(text, 80, "S");
  if (code && !account::is_sign_in_code(*code)) std::abort();
  if (!is_valid_utf8(text)) return 0;
  try {
    const auto answer = account::parse_app_sign_in_answer(text);
    // The error keeps at most 300 characters of up to four UTF-8 bytes each, hence 1200.
    if (answer.state.empty() || answer.error.size() > 1200) std::abort();
  } catch (const EngineError&) {
    // No answer for us.
  }
  return 0;
}
