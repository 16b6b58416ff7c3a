/*
 * Pins down the normal form of addresses from several sides: the parts of one full address, absent
 * parts against empty ones, spellings that must meet in one form, text that must be refused, and
 * addresses derived from others. Most checks compare whole texts, since equality of addresses
 * rests on the text as well.
 */
#include "net/url.hpp"

#include <gtest/gtest.h>

#include <string>

namespace zelto::net {
namespace {

// Turns a refusal into text, so that tables can expect it like any other result.
std::string normal(const std::optional<Url>& url) {
  return url ? std::string(url->text()) : "no address";
}

TEST(Url, tells_its_parts) {
  // Blanks at both ends, capitals, an escaped colon in the user name and zeros in the IPv6
  // address, all at once. "%3A" must stay encoded, or the name would be split at the wrong colon.
  const auto url = Url::parse(" WSS://me%3A:p%40ss@[2001:DB8:0:0::1]:9444/v1/ws?a=1#top\n");
  ASSERT_TRUE(url);
  EXPECT_EQ(url->text(), "wss://me%3A:p%40ss@[2001:db8::1]:9444/v1/ws?a=1#top");
  EXPECT_EQ(url->scheme(), "wss");
  EXPECT_EQ(url->username(), "me%3A");
  EXPECT_EQ(url->password(), "p%40ss");
  EXPECT_EQ(url->host(), "[2001:db8::1]");
  EXPECT_EQ(url->host_name(), "2001:db8::1");
  EXPECT_EQ(url->port(), 9444);
  EXPECT_EQ(url->path(), "/v1/ws");
  EXPECT_EQ(url->query(), "a=1");
  EXPECT_EQ(url->fragment(), "top");
  EXPECT_EQ(url->target(), "/v1/ws?a=1");
}

TEST(Url, tells_absent_parts_from_empty_ones) {
  // The empty credentials and the scheme's own port both vanish, so this equals the plain address
  // below.
  const Url plain = Url::parse("https://:@host:443").value();
  EXPECT_EQ(plain.username().size() + plain.password().size(), 0);
  EXPECT_EQ(plain.port(), std::nullopt);
  EXPECT_EQ(plain.port_or_default(), 443);
  EXPECT_EQ(plain.target(), "/");
  EXPECT_EQ(plain.query(), std::nullopt);
  EXPECT_EQ(plain.fragment(), std::nullopt);
  EXPECT_EQ(plain, Url::parse("HTTPS://HOST/"));

  // Port 0 is a port, and "?" and "#" alone are parts that are present but empty. They stay in the
  // text, hence the inequality below.
  const Url empty = Url::parse("ws://host:0?#").value();
  EXPECT_EQ(empty.port(), 0);
  EXPECT_EQ(empty.query(), "");
  EXPECT_EQ(empty.fragment(), "");
  EXPECT_FALSE(empty == Url::parse("ws://host:0"));

  // The scheme is lowered, and "auth" is a host although the scheme is none of the web's.
  const Url app = Url::parse("Zelto-App://auth/callback?code=1").value();
  EXPECT_EQ(app.scheme(), "zelto-app");
  EXPECT_EQ(app.host(), "auth");
  EXPECT_EQ(app.path(), "/callback");
  EXPECT_EQ(Url::parse("mailto:somebody")->host(), std::nullopt);
}

TEST(Url, has_one_normal_form) {
  // Some pairs differ in one detail: an apostrophe stays in a path but is encoded in a query,
  // while a backtick stays in a query but not in a path. "010.0.0.1." is octal 8 with a dot at the
  // end that is dropped. A lone zero in an IPv6 address is not shortened.
  const std::pair<const char*, const char*> cases[] = {
      {"http:host", "http://host/"},
      {"http:\\\\host\\a\\..\\b", "http://host/b"},
      {"https://host/a/./b/%2E%2e/c/..", "https://host/a/"},
      {"https://host/../..", "https://host/"},
      {"https://host/a b\"<>`{}^%zz\u00e9|'", "https://host/a%20b%22%3C%3E%60%7B%7D%5E%zz%C3%A9|'"},
      {"https://host/?a b'\"`#a b'\"`", "https://host/?a%20b%27%22`#a%20b'%22%60"},
      {"https://ho%73t", "https://host/"},
      {"https://a@b@host", "https://a%40b@host/"},
      {"https://host:00080/", "https://host:80/"},
      {"ht\ntps://ho\tst/", "https://host/"},
      {"http://0x7f.1", "http://127.0.0.1/"},
      {"http://010.0.0.1.", "http://8.0.0.1/"},
      {"http://4294967295", "http://255.255.255.255/"},
      {"http://[::ffff:1.2.3.4]", "http://[::ffff:102:304]/"},
      {"http://[1:0:0:2:0:0:0:3]", "http://[1:0:0:2::3]/"},
      {"http://[1:0:2:3:4:5:6:7]", "http://[1:0:2:3:4:5:6:7]/"},
      {"app:/.//a", "app:/.//a"},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(normal(Url::parse(text)), expected);
    // The expected text goes in as well: a normal form has to come out unchanged.
    EXPECT_EQ(normal(Url::parse(expected)), expected);
  }
}

TEST(Url, refuses_what_leads_nowhere) {
  // Several stand right beyond a limit: 65536 for a port, 256 for a byte, 4294967296 for a single
  // number that fills four bytes, and a fifth part in an IPv4 address. "host.09" ends in digits
  // and so must be an address, but 9 is no octal digit.
  for (const char* text : {
           "",
           "host",
           "/path",
           "//host/",
           "1http://host",
           "https://",
           "https://?query",
           "https://user@/",
           "https://:80",
           "https://host:65536",
           "https://host:8x",
           "https://host:-1",
           "https://ho st",
           "https://ho%2Fst",
           "https://ho%00st",
           "https://h\u00f6st",
           "https://ho|st",
           "https://1.2.3.256",
           "https://1.2.3.4.5",
           "https://1.2.3.4.0",
           "https://host.09",
           "https://4294967296",
           "https://[::1",
           "https://[::1]x",
           "https://[1::2::3]",
           "https://[fe80::1%25eth0]",
           "https://[1:2:3:4:5:6:7]",
       }) {
    EXPECT_EQ(normal(Url::parse(text)), "no address") << text;
  }
}

TEST(Url, is_the_place_where_references_start) {
  struct Case {
    const char* base;
    const char* reference;
    const char* expected;
  };
  // "https:b" has the scheme of its base and is read as relative, while "http:b" has another one
  // and becomes an address with the host "b". An empty reference keeps the query and loses the
  // fragment.
  const Case cases[] = {
      {"https://u@host:1/a/b?q#f", "/rest/v1/rpc/x?y=1", "https://u@host:1/rest/v1/rpc/x?y=1"},
      {"http://host:11434/ai/", "api/tags", "http://host:11434/ai/api/tags"},
      {"http://host/a/b", "../c", "http://host/c"},
      {"http://host/a/b?q#f", "", "http://host/a/b?q"},
      {"http://host/a/b?q#f", "?r", "http://host/a/b?r"},
      {"http://host/a/b?q#f", "#g", "http://host/a/b?q#g"},
      {"https://host/a", "//other/b", "https://other/b"},
      {"https://host/a", "https:b", "https://host/b"},
      {"https://host/a", "http:b", "http://b/"},
      {"app://host", "a", "app://host/a"},
      {"mailto:a", "b", "no address"},
      {"https://host/a", "//", "no address"},
  };
  for (const Case& each : cases) {
    // The bases must parse, as the result is used unchecked; the reference may be refused.
    EXPECT_EQ(normal(Url::parse(each.base)->resolve(each.reference)), each.expected) << each.reference;
  }
}

TEST(Url, takes_more_query_fields) {
  const FormFields fields = {{"scopes", "openid email"}, {"to", "http://127.0.0.1:1/?state=*"}};
  // A blank becomes "+", and "*" stays as it is.
  const std::string encoded = "scopes=openid+email&to=http%3A%2F%2F127.0.0.1%3A1%2F%3Fstate%3D*";
  EXPECT_EQ(Url::parse("https://host/a")->with_query(fields).text(), "https://host/a?" + encoded);
  // The empty query takes the fields without an "&" in front, and the fragment stays behind them.
  EXPECT_EQ(Url::parse("https://host/a?#f")->with_query(fields).text(), "https://host/a?" + encoded + "#f");
  EXPECT_EQ(Url::parse("https://host/a?b=1#f")->with_query(fields).text(), "https://host/a?b=1&" + encoded + "#f");
}

}  // namespace
}  // namespace zelto::net
