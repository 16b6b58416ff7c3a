#include <fmt/format.h>

#include "backend/device_directory.hpp"
#include "backend/enrollment.hpp"
#include "backend/input_checks.hpp"
#include "backend/service_test.hpp"
#include "base/encoding.hpp"

namespace zelto::backend {
namespace {

constexpr const char* front_desk = "d0000000-0000-4000-8000-000000000001";
constexpr const char* laptop = "d0000000-0000-4000-8000-000000000003";

EnrollmentRow enrollment_row() {
  return {*Uuid::parse(front_desk), 100'000'000, 1, bytea_hex_literal(SigningKey::generate().public_key()), {}};
}

TEST(Enrollment, is_in_force_only_when_everything_fits) {
  EXPECT_TRUE(enrollment_verifying_key(enrollment_row()));
  const std::pair<const char*, void (*)(EnrollmentRow&)> changes[] = {
      {"no device", [](auto& row) { row.device_id = {}; }},
      {"revoked", [](auto& row) { row.revoked_at = ""; }},
      {"no generation", [](auto& row) { row.generation = 0; }},
      {"eight digits", [](auto& row) { row.connection_id = 99'999'999; }},
      {"ten digits", [](auto& row) { row.connection_id = 1'000'000'000; }},
      {"short key", [](auto& row) { row.public_key.pop_back(); }},
      {"long key", [](auto& row) { row.public_key += "00"; }},
      {"no digit", [](auto& row) { row.public_key.back() = 'g'; }},
      {"another form", [](auto& row) { row.public_key[1] = 'X'; }},
      {"weak key", [](auto& row) { row.public_key = "\\x01" + std::string(62, '0'); }},
  };
  for (const auto& [what, change] : changes) {
    EnrollmentRow row = enrollment_row();
    change(row);
    EXPECT_EQ(enrollment_verifying_key(row), std::nullopt) << what;
  }
  EnrollmentRow capitals = enrollment_row();
  for (char& c : capitals.public_key) c = c >= 'a' && c <= 'f' ? static_cast<char>(c - 32) : c;
  EXPECT_TRUE(enrollment_verifying_key(capitals));
}

class Devices : public ServiceTest {
protected:
  /// The names on a page, and where the next one goes on.
  std::string list(std::string_view email, std::string_view search, std::optional<std::uint32_t> after = {},
                   bool personal = false) {
    const SecretText token = services_.token_of(email);
    const auto page = run(list_enrolled_devices(client_, token, search, after, personal));
    if (!page) return tell(page);
    std::string text;
    for (const DirectoryEntry& entry : page->entries) text += entry.name + ", ";
    return text + (page->next_after ? std::to_string(*page->next_after) : "end");
  }

  std::string find(std::string_view email, const char* device) {
    const SecretText token = services_.token_of(email);
    const auto found = run(find_enrollment_by_device(client_, token, *Uuid::parse(device)));
    return found ? fmt::format("{} {}", found->connection_id, found->generation) : tell(found);
  }

  std::string last_request() {
    const std::string request = services_.requests().back();
    return request.substr(0, request.find("\r\n"));
  }

  /// Enrols more devices of the company, named "Desk 0" and so on.
  void add_devices(int count) {
    json::Value::Array devices;
    json::Value::Array enrollments;
    for (int i = 0; i < count; ++i) {
      const Uuid id = Uuid::random();
      devices.push_back(json::object({{"id", id},
                                      {"name", fmt::format("Desk {}", i)},
                                      {"os", "linux"},
                                      {"organization_id", "c0000000-0000-4000-8000-000000000001"}}));
      enrollments.push_back(json::object({{"device_id", id},
                                          {"connection_id", 500'000'000 + i},
                                          {"generation", 1},
                                          {"public_key", enrollment_row().public_key},
                                          {"revoked_at", nullptr}}));
    }
    services_.control("add", json::object({{"table", "devices"}, {"rows", devices}}));
    services_.control("add", json::object({{"table", "remote_device_enrollments"}, {"rows", enrollments}}));
  }
};

TEST_F(Devices, the_directory_comes_in_pages_of_fifty) {
  add_devices(50);
  const std::string first = list("max@example.com", "");
  EXPECT_TRUE(first.starts_with("Front desk, Back office, Desk 0, ")) << first;
  EXPECT_TRUE(first.ends_with("Desk 47, 500000047")) << first;
  EXPECT_EQ(list("max@example.com", "", 500'000'047), "Desk 48, Desk 49, end");
  EXPECT_EQ(
      last_request(),
      "GET /rest/v1/remote_device_enrollments?select=device_id%2Cconnection_id%2Cgeneration%2Cdevices%21inner%28id"
      "%2Cname%2Cos%29&revoked_at=is.null&order=connection_id.asc&limit=51&connection_id=gt.500000047 HTTP/1.1");
  EXPECT_TRUE(list("max@example.com", "", 200'000'002).ends_with("Desk 49, end"));
}

TEST_F(Devices, a_search_finds_what_was_typed) {
  EXPECT_EQ(list("max@example.com", "DESK"), "Front desk, end");
  EXPECT_EQ(list("max@example.com", "*"), "end");
  EXPECT_EQ(list("max@example.com", "50% _off*\\"), "end");
  EXPECT_TRUE(last_request().ends_with("&devices.name=ilike.*50%5C%25+%5C_off%5C*%5C%5C* HTTP/1.1"));
  EXPECT_EQ(list("pia@example.com", "LAPTOP", {}, true), "Pia's laptop, end");
  EXPECT_EQ(list("pia@example.com", "", 300'000'001, true), "end");

  services_.requests();
  EXPECT_EQ(list("max@example.com", std::string(161, 'a')), "refused");
  EXPECT_EQ(list("max@example.com", "a\tb"), "refused");
  EXPECT_EQ(list("max@example.com", "", 99'999'999), "refused");
  EXPECT_EQ(services_.requests().size(), 0);
}

TEST_F(Devices, a_bad_row_hides_no_other) {
  const auto row = [](std::uint32_t number, std::string_view name, std::string_view id = front_desk) {
    return fmt::format(
        R"({{"device_id":"{}","connection_id":{},"generation":1,"devices":{{"id":"{}","name":"{}","os":"linux"}}}})",
        front_desk, number, id, name);
  };
  const auto page = [&](int count, std::string_view name = "a") {
    std::string rows;
    for (int i = 0; i < count; ++i) rows += (i == 0 ? "" : ",") + row(100'000'000 + i, name);
    return "[" + rows + "]";
  };
  const std::pair<std::string, std::string> cases[] = {
      {"[" + row(100'000'000, "a") + "," + row(100'000'001, "b") + "]", "a, b, end"},
      {"[" + row(100'000'001, "a") + "," + row(100'000'001, "b") + "]", "refused"},
      {"[" + row(100'000'000, std::string(1'024, 'a')) + "]", std::string(1'024, 'a') + ", end"},
      {"[" + row(100'000'000, std::string(1'025, 'a')) + "," + row(100'000'001, "b") + "]", "b, end"},
      {"[" + row(100'000'000, "a") + "," + row(100'000'001, "b", laptop) + "]", "a, end"},
      {"[" + row(5, "odd") + "," + row(100'000'000, "a") + "]", "a, end"},
      {page(51, "\\t"), "100000049"},
      {page(52), "refused"},
  };
  for (const auto& [body, expected] : cases) {
    spoil("/rest/v1/remote_device_enrollments", json::write(json::object({{"body", body}})));
    EXPECT_EQ(list("max@example.com", ""), expected) << body.substr(0, 300);
  }
}

TEST_F(Devices, a_person_reaches_their_computers_whatever_else_is_among_them) {
  const auto row = [](std::uint32_t number, std::string_view name, std::string_view os = "linux") {
    return fmt::format(
        R"({{"device_id":"{}","connection_id":{},"generation":1,"public_key":{},"name":"{}","os":"{}"}})", front_desk,
        number, json::write(enrollment_row().public_key).view(), name, os);
  };
  std::string many = row(100'000'000, "a");
  std::string all_names = "a, ";
  for (std::uint32_t i = 1; i < 100; ++i) {
    many += "," + row(100'000'000 + i, "a");
    all_names += "a, ";
  }
  const std::pair<std::string, std::string> cases[] = {
      {row(100'000'000, "a") + "," + row(100'000'001, "b"), "a, b, end"},
      {row(100'000'001, "b") + "," + row(100'000'000, "a"), "refused"},
      {row(100'000'000, "a") + "," + row(100'000'001, "phone", "android") + "," + row(100'000'002, "c"), "a, c, end"},
      {row(1, "odd") + "," + row(100'000'000, "a"), "a, end"},
      {many, all_names + "end"},
  };
  for (const auto& [rows, expected] : cases) {
    spoil("/rest/v1/rpc/remote_personal_devices", json::write(json::object({{"body", "[" + rows + "]"}})));
    EXPECT_EQ(list("pia@example.com", "", {}, true), expected) << rows.substr(0, 300);
  }
}

TEST_F(Devices, the_key_behind_a_connection_id_is_found) {
  const SecretText member = services_.token_of("max@example.com");
  const SecretText owner = services_.token_of("pia@example.com");
  const auto key = [&](const SecretText& token, std::uint32_t number, bool personal) {
    const auto found = run(lookup_personal_devices(client_, token, number, personal));
    return found ? to_hex(*found).substr(0, 8) : tell(found);
  };
  EXPECT_EQ(key(member, 200'000'001, false), "3a0e56ab");
  EXPECT_EQ(last_request(),
            "GET /rest/v1/remote_device_enrollments?connection_id=eq.200000001&revoked_at=is.null"
            "&select=device_id,connection_id,generation,public_key,revoked_at&limit=2 HTTP/1.1");
  EXPECT_EQ(key(owner, 300'000'001, true), "44c9c666");
  EXPECT_EQ(key(owner, 200'000'001, true), "refused");
  EXPECT_EQ(key(member, 1, false), "refused");
  spoil("/rest/v1/remote_device_enrollments", R"({"status":503})");
  EXPECT_EQ(key(member, 200'000'001, false), "unreachable");
}

TEST_F(Devices, an_enrolment_is_found_as_whoever_may_see_it) {
  EXPECT_EQ(find("max@example.com", front_desk), "200000001 1");
  EXPECT_EQ(find("ada@example.com", laptop), "300000001 1");
  EXPECT_EQ(find("pia@example.com", laptop), "300000001 1");
  EXPECT_EQ(find("pia@example.com", front_desk), "refused");
  spoil("/rest/v1/rpc/remote_personal_devices", R"({"silent":true})");
  EXPECT_EQ(find("pia@example.com", laptop), "unreachable");
}

TEST_F(Devices, staff_find_a_computer_by_its_key) {
  const SecretText staff = services_.token_of("ada@example.com");
  const auto name = [&](const SecretText& token, const PublicKey& key) {
    const auto found = run(find_enrollment_by_public_key(client_, token, key));
    return !found ? tell(found) : *found ? (*found)->devices.name : "none";
  };
  const PublicKey key = run(lookup_personal_devices(client_, staff, 200'000'002, false)).value();
  EXPECT_EQ(name(staff, key), "Back office");
  EXPECT_EQ(last_request(), fmt::format("GET /rest/v1/remote_device_enrollments?public_key=eq.%5Cx{}&revoked_at=is.null"
                                        "&select=device_id,connection_id,devices(name)&order=connection_id.asc&limit=1 "
                                        "HTTP/1.1",
                                        to_hex(key)));
  EXPECT_EQ(name(staff, SigningKey::generate().public_key()), "none");
  EXPECT_EQ(name(services_.token_of("max@example.com"), key), "refused");
}

TEST_F(Devices, a_computer_is_found_also_when_it_was_added_again) {
  const SecretText member = services_.token_of("max@example.com");
  const PublicKey key = SigningKey::generate().public_key();
  const auto number = [&] {
    const auto row = run(read_enrollment_by_key(client_, member, key));
    return row ? std::to_string(row->connection_id) : tell(row);
  };
  EXPECT_EQ(number(), "refused");
  const auto add = [&](std::uint32_t connection_id, json::Value revoked_at) {
    services_.control("add",
                      json::object({{"table", "remote_device_enrollments"},
                                    {"rows", json::Value::Array{json::object({{"device_id", front_desk},
                                                                              {"connection_id", connection_id},
                                                                              {"generation", 1},
                                                                              {"public_key", bytea_hex_literal(key)},
                                                                              {"revoked_at", revoked_at}})}}}));
  };
  add(500'000'000, "2026-01-02T08:00:00Z");
  EXPECT_EQ(number(), "refused");
  EXPECT_EQ(find("max@example.com", front_desk), "200000001 1") << "an enrolment from before";
  add(500'000'002, {});
  EXPECT_EQ(number(), "500000002");
  add(500'000'001, {});
  EXPECT_EQ(number(), "500000001");
  const auto found = run(find_enrollment_by_public_key(client_, services_.token_of("ada@example.com"), key));
  EXPECT_EQ(found.value()->connection_id, 500'000'001u);
}

TEST_F(Devices, staff_add_devices_to_companies) {
  const SecretText staff = services_.token_of("ada@example.com");
  const Uuid company = *Uuid::parse("c0000000-0000-4000-8000-000000000001");
  EXPECT_TRUE(run(rpc_remote_add_device(client_, staff, company, "  Till \u3000", "linux")));
  const std::string request = services_.requests().back();
  EXPECT_EQ(request.substr(request.find("\r\n\r\n") + 4),
            R"({"device_name":"Till","device_os":"linux","target_client":"c0000000-0000-4000-8000-000000000001"})");

  EXPECT_FALSE(run(rpc_remote_add_device(client_, staff, company, std::string(81, 'a'), "linux")));
  EXPECT_FALSE(run(rpc_remote_add_device(client_, staff, company, "Till", "Linux")));
  EXPECT_FALSE(run(rpc_remote_add_device(client_, staff, Uuid(), "Till", "linux")));
  EXPECT_FALSE(run(rpc_remote_quick_phone_claim(client_, staff, 1'000'000'000)));
  EXPECT_EQ(services_.requests().size(), 0);
}

}  // namespace
}  // namespace zelto::backend
