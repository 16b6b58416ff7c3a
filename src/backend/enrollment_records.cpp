#include "backend/enrollment_records.hpp"

namespace zelto::backend {
namespace {

struct Description {
  std::string name;
  std::string os;
};
constexpr auto json_record(json::Tag<Description>) {
  return json::record(json::field("name", &Description::name), json::field("os", &Description::os));
}

}  // namespace

std::vector<PersonalDevice> decode_personal_device_rows(BytesView body) {
  std::vector<PersonalDevice> devices;
  for (const json::Held& row : json::read<std::vector<json::Held>>(body)) {
    if (json::Reader(row.json).kind() != json::Kind::object) throw json::Error("invalid type, expected an object");
    auto description = row.read<Description>();
    devices.push_back({row.read<EnrollmentRow>(), std::move(description.name), std::move(description.os)});
  }
  return devices;
}

}  // namespace zelto::backend
