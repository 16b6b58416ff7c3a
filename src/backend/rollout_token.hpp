#pragma once

#include <cstdint>
#include <string_view>

#include "base/bytes.hpp"
#include "base/secret.hpp"

// The tokens by which many computers enrol themselves: those of the staff, and those of a company's deployment links.
namespace zelto::backend {

/// For how many days and computers a token can be made.
constexpr bool is_rollout_size(std::uint16_t days, std::uint16_t computers) {
  return days >= 1 && days <= 365 && computers >= 1 && computers <= 10'000;
}

/// Whether a text has the form of such a token.
bool is_rollout_token(std::string_view text);

/// Reads the answer that tells a new token.
SecretText decode_rollout_token(BytesView body);

}  // namespace zelto::backend
