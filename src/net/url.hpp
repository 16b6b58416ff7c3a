#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/secret.hpp"
#include "net/form.hpp"

namespace zelto::net {

/// An absolute address in its normal form, as browsers understand it: what means the same compares equal. It may
/// carry a sign-in code or a password, so it wipes itself.
///
/// Written for http, https, ws and wss. Other schemes are read too, so that callers can say what is wrong with them.
class Url {
public:
  static std::optional<Url> parse(std::string_view text);

  /// Where a link with that text leads from here: an address, a path, a query or a fragment.
  std::optional<Url> resolve(std::string_view reference) const;

  /// With more fields behind those that the query has.
  Url with_query(const FormFields& fields) const;

  std::string_view text() const { return text_; }
  std::string_view scheme() const { return text_.view().substr(0, scheme_length_); }

  /// Both as they stand in the text, percent-encoded; empty when absent.
  std::string_view username() const { return part(username_); }
  std::string_view password() const { return part(password_); }

  /// An IPv6 address stands in brackets.
  std::optional<std::string_view> host() const { return part(host_); }
  /// The same without the brackets, as a connection wants it.
  std::string_view host_name() const;

  /// Whether the host is this computer, by its name or its address.
  bool is_loopback() const;

  /// Only a port that is not the scheme's own.
  std::optional<std::uint16_t> port() const { return port_; }
  std::uint16_t port_or_default() const;

  std::string_view path() const { return part(path_); }
  /// Also when it is empty: "?" alone is a query.
  std::optional<std::string_view> query() const { return part(query_); }
  std::optional<std::string_view> fragment() const { return part(fragment_); }

  /// Path and query, as a request line states them.
  std::string_view target() const;

  friend bool operator==(const Url& a, const Url& b) { return a.text_ == b.text_; }

private:
  struct Part {
    std::size_t begin = 0;
    std::size_t end = 0;
  };

  Url() = default;
  static std::optional<Url> parse_clean(std::string_view text);
  bool add_authority(std::string_view text);
  void add_path(std::string_view text);
  Part add(std::string_view text, std::string_view reserved);
  bool is_web() const;

  std::string_view part(Part part) const { return text_.view().substr(part.begin, part.end - part.begin); }
  std::optional<std::string_view> part(const std::optional<Part>& each) const {
    return each ? std::optional(part(*each)) : std::nullopt;
  }

  SecretText text_;
  std::size_t scheme_length_ = 0;
  Part username_;
  Part password_;
  std::optional<Part> host_;
  std::optional<std::uint16_t> port_;
  Part path_;
  std::optional<Part> query_;
  std::optional<Part> fragment_;
};

}  // namespace zelto::net
