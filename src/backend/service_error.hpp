#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.hpp"
#include "base/error.hpp"

namespace zelto::backend {

/// Why a call of the company administration failed.
class SaasError : public EngineError {
public:
  SaasError(const std::string& message, std::optional<std::string> code, std::uint16_t status)
      : EngineError(message), code(std::move(code)), status(status) {}

  std::optional<std::string> code;
  std::uint16_t status;  // of HTTP; 0 when there was no usable answer
};

SaasError saas_unavailable_error();

/// For what is refused before anything is sent.
SaasError saas_invalid_input_error(std::string_view message);
void require_input(bool condition, std::string_view message);

/// What the service says with any status that is no success.
SaasError saas_refusal(std::uint16_t status, BytesView body);

/// Why a call of the device administration failed. The application gets the whole of it as the sentence: a JSON object
/// with "status", "hint" (the code, a word to act on) and "message".
class AdminError : public EngineError {
public:
  AdminError(std::uint16_t status, std::string_view code, std::string_view message);

  std::string code;
  std::string message;
  std::uint16_t status;  // as above
};

AdminError admin_offline_error();
AdminError admin_refusal(std::uint16_t status, BytesView body);

}  // namespace zelto::backend
