/*
 * Checks both forms of the permission record in each direction, then records whose label, length
 * or flags do not fit.
 */
#include "wire/host_permission_grant.hpp"

#include <gtest/gtest.h>

#include <string>

namespace zelto::wire {
namespace {

TEST(HostPermissionGrant, has_one_form_for_each_kind_of_viewer) {
  using namespace std::string_literals;
  const auto parse = [](const std::string& record) { return parse_host_permission_grant(as_bytes(record)); };
  // Recording is set here, so the v3 form below shows that it gets lost.
  const HostPermissionGrant all_but_files{true, true, false, true};
  // The `s` suffix keeps the zero byte, where a plain literal would end.
  EXPECT_EQ(parse("zelto-permissions-v4\1\1\0\1"s), all_but_files);
  EXPECT_EQ(as_text(build_host_permission_record(all_but_files, true)), "zelto-permissions-v4\1\1\0\1"s);
  EXPECT_EQ(parse("zelto-permissions-v3\1\1\0"s), (HostPermissionGrant{true, true, false, false}));
  EXPECT_EQ(as_text(build_host_permission_record(all_but_files, false)), "zelto-permissions-v3\1\1\0"s);

  // The label decides the count: v4 with three flags fails, and so does v3 with four.
  const std::string refused[] = {
      "",
      "zelto-permissions-v4",
      "zelto-permissions-v4\1\1\1",
      "zelto-permissions-v3\1\1\1\1",
      "zelto-permissions-v4\1\1\1\2",
      "zelto-permissions-v5\1\1\1\1",
  };
  for (const std::string& record : refused) EXPECT_EQ(parse(record), std::nullopt) << record;
}

}  // namespace
}  // namespace zelto::wire
