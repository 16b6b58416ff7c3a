#include "session/requests/unattended_off.hpp"

#include <gtest/gtest.h>

#include "support/full_disk.hpp"
#include "support/test_home.hpp"

namespace zelto::session {
namespace {

using UnattendedOff = test::TestHome;

TEST_F(UnattendedOff, holds_until_it_is_taken_back) {
  set_unattended_off_marker(false);
  EXPECT_FALSE(unattended_access_turned_off());
  set_unattended_off_marker(true);
  set_unattended_off_marker(true);
  EXPECT_TRUE(unattended_access_turned_off());
  EXPECT_EQ(content(home_ / "Zelto-Remote-Vara-QA" / "unattended-off"), "1");
  set_unattended_off_marker(false);
  EXPECT_FALSE(unattended_access_turned_off());
}

TEST_F(UnattendedOff, holds_also_on_a_full_disk) {
  const test::FullDisk full;
  set_unattended_off_marker(true);
  EXPECT_TRUE(unattended_access_turned_off());
}

TEST_F(UnattendedOff, a_one_time_password_is_a_wish_of_its_own) {
  set_unattended_off_marker(true);
  EXPECT_FALSE(one_time_password_wanted());
  set_one_time_password_marker(true);
  set_unattended_off_marker(false);
  EXPECT_TRUE(one_time_password_wanted());
  set_one_time_password_marker(false);
  EXPECT_FALSE(one_time_password_wanted());
}

}  // namespace
}  // namespace zelto::session
