#include "backend/rollout_token.hpp"

#include "backend/record_codec.hpp"
#include "base/deployment.hpp"

namespace zelto::backend {

SecretText decode_rollout_token(BytesView body) {
  SecretText token = decode_json_string(body);
  if (token.size() > 100 || !token.view().starts_with(deployment().token_prefix)) throw json::Error("no token");
  return token;
}

}  // namespace zelto::backend
