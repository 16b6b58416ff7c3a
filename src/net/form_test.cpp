#include "net/form.hpp"

#include <gtest/gtest.h>

#include <string>

namespace zelto::net {
namespace {

TEST(Form, only_letters_digits_and_four_marks_stand_for_themselves) {
  EXPECT_EQ(
      form_encode({{"a b", "c&d=\u00e9~*-._"}, {"\n!\"#$%()+,/:;<>?@[]^`{|}\x7f'", ""}}),
      "a+b=c%26d%3D%C3%A9%7E*-._&%0A%21%22%23%24%25%28%29%2B%2C%2F%3A%3B%3C%3E%3F%40%5B%5D%5E%60%7B%7C%7D%7F%27=");
  EXPECT_EQ(form_encode({}), "");
}

TEST(Form, any_text_can_be_decoded) {
  std::string fields;
  for (const auto& [name, value] : form_decode("a=1&&b&=c&d=%zz%41+%ff&e=f=g%e2%82&%C3%A9&state=%2")) {
    fields.append(name).append(" -> ").append(value).append("\n");
  }
  EXPECT_EQ(fields, "a -> 1\nb -> \n -> c\nd -> %zzA \ufffd\ne -> f=g\ufffd\n\u00e9 -> \nstate -> %2\n");
}

}  // namespace
}  // namespace zelto::net
