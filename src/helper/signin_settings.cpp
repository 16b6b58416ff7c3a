#include "helper/signin_settings.hpp"

#include "base/error.hpp"
#include "platform/files.hpp"
#include "platform/signin_files.hpp"

namespace zelto::helper {
namespace {

std::optional<SecretBytes> settings_text() {
  constexpr std::size_t more_than_any = 8'192;
  try {
    return platform::read_file(platform::signin_settings_path(), more_than_any);
  } catch (const platform::FileError&) {
    return std::nullopt;
  }
}

}  // namespace

wire::SigninSettings read_signin_settings() {
  const auto text = require(settings_text(), "The sign-in screen settings are not readable");
  const auto settings = json::try_read<wire::SigninSettings>(text);
  require(settings && settings->is_valid(), "The sign-in screen settings are invalid");
  return *settings;
}

}  // namespace zelto::helper
