#include "backend/assistant_records.hpp"
#include "backend/company_device_records.hpp"
#include "backend/company_records.hpp"
#include "backend/device_admin_records.hpp"
#include "backend/enrollment.hpp"
#include "backend/identity_records.hpp"
#include "backend/service_error.hpp"
#include "backend/staff_records.hpp"

namespace zelto::backend {
namespace {

/// Reads the body as each of these.
template <class... Ts>
void read_all(BytesView body, Decoder<Ts>... decoders) {
  (try_decode(decoders, body), ...);
}

}  // namespace
}  // namespace zelto::backend

/// Whatever a service may answer.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace zelto::backend;
  const zelto::BytesView body(data, size);
  read_all(body, decode_token_response, decode_identity_user, decode_identity_settings, decode_saas_invite_rows,
           decode_saas_group_rows, decode_saas_session_rows, decode_admin_device_rows, decode_self_removal,
           decode_staff_device_settings, decode_ai_model_tags, decode_json_value_list);
  const auto devices = try_decode<std::vector<PersonalDevice>>(decode_personal_device_rows, body);
  for (const PersonalDevice& device : devices.value_or(std::vector<PersonalDevice>())) {
    enrollment_verifying_key(device.enrollment);
  }
  saas_refusal(400, body);
  admin_refusal(400, body);
  read_access_token(zelto::as_text(body), 0);
  return 0;
}
