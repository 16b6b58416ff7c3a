#include "platform/linux/file_uris.hpp"

#include <fmt/format.h>

#include <charconv>

namespace zelto::platform {
namespace {

constexpr std::string_view plain = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-._~/";

std::optional<std::filesystem::path> file_of_uri(std::string_view uri) {
  constexpr std::string_view own = "file://", named = "file://localhost";
  if (uri.starts_with(named)) {
    uri.remove_prefix(named.size());
  } else if (uri.starts_with(own)) {
    uri.remove_prefix(own.size());
  }
  if (!uri.starts_with('/')) return std::nullopt;
  std::string path;
  for (std::size_t i = 0; i < uri.size(); ++i) {
    if (uri[i] != '%') {
      path += uri[i];
      continue;
    }
    unsigned char character = 0;
    const std::string_view digits = uri.substr(i + 1, 2);
    const auto read = std::from_chars(digits.data(), digits.data() + digits.size(), character, 16);
    if (digits.size() != 2 || read.ptr != digits.data() + 2 || character == 0) return std::nullopt;
    path += static_cast<char>(character);
    i += 2;
  }
  return path;
}

}  // namespace

std::string uri_of_file(const std::filesystem::path& file) {
  std::string uri = "file://";
  for (const char c : file.native()) {
    if (plain.find(c) != plain.npos) {
      uri += c;
    } else {
      uri += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    }
  }
  return uri;
}

std::optional<std::vector<std::filesystem::path>> files_of_uri_list(std::string_view list) {
  std::vector<std::filesystem::path> files;
  while (!list.empty()) {
    std::string_view line = list.substr(0, list.find('\n'));
    list.remove_prefix(std::min(line.size() + 1, list.size()));
    while (!line.empty() && (line.back() == '\r' || line.back() == '\0')) line.remove_suffix(1);
    if (line.empty() || line.starts_with('#')) continue;
    const auto file = line.starts_with("file:") ? file_of_uri(line) : std::nullopt;
    if (!file) return std::nullopt;
    files.push_back(*file);
  }
  return files;
}

}  // namespace zelto::platform
