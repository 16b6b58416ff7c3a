/*
 * Feeds arbitrary bytes to the address and form code and checks rules that hold for any input:
 * parsing a normal form again changes nothing, and encoding fields loses nothing. A broken rule
 * aborts, which the fuzzer reports as a crash.
 */
#include <cstdio>
#include <cstdlib>

#include "base/bytes.hpp"
#include "net/form.hpp"
#include "net/url.hpp"

namespace zelto::net {
namespace {

void expect(bool holds, const char* rule) {
  if (holds) return;
  std::fprintf(stderr, "broken rule: %s\n", rule);
  std::abort();
}

void expect_normal(const Url& url) {
  const auto again = Url::parse(url.text());
  // Also fails when the second parse gave nothing, so the lines below may look into `again`.
  expect(again == url, "a normal form is its own normal form");
  expect(again->host() == url.host() && again->port() == url.port() && again->path() == url.path() &&
             again->query() == url.query() && again->fragment() == url.fragment(),
         "both have the same parts");
}

}  // namespace
}  // namespace zelto::net

/// The first line is an address, the rest a reference that starts there.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto::net;
  const std::string_view text = zelto::as_text({data, size});
  const std::string_view first = text.substr(0, text.find('\n'));
  if (const auto url = Url::parse(first)) {
    expect_normal(*url);
    // The line break in front is removed by resolve.
    if (const auto target = url->resolve(text.substr(first.size()))) expect_normal(*target);
  }
  // Decoded first: arbitrary bytes need not be the form that encoding would give.
  const auto fields = form_decode(text);
  FormFields views(fields.begin(), fields.end());
  expect(form_decode(form_encode(views)) == fields, "encoded fields are decoded to what they were");
  return 0;
}
