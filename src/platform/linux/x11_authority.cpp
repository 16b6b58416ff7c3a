#include "platform/linux/x11_authority.hpp"

#include "base/bytes.hpp"
#include "platform/files.hpp"

namespace zelto::platform {
namespace {

std::optional<BytesView> take_counted(ByteReader& reader) {
  const auto size = reader.u16();
  return size ? reader.take(*size) : std::nullopt;
}

}  // namespace

X11Password x11_password_of(const std::filesystem::path& authority, std::string_view server_number) {
  constexpr std::size_t largest_file = 65'536;
  constexpr std::uint16_t any_computer = 65'535;
  constexpr std::uint16_t this_computer = 256;
  std::optional<SecretBytes> content;
  try {
    content = read_file(authority, largest_file);
  } catch (const FileError&) {
  }
  if (!content) return {};
  ByteReader reader(*content);
  while (const auto family = reader.u16()) {
    const auto address = take_counted(reader);
    const auto number = take_counted(reader);
    const auto kind = take_counted(reader);
    const auto data = take_counted(reader);
    if (!address || !data) break;
    const bool is_of_server = number->empty() || as_text(*number) == server_number;
    if (is_of_server && (*family == this_computer || *family == any_computer)) {
      return X11Password{std::string(as_text(*kind)), SecretBytes(data->begin(), data->end())};
    }
  }
  return {};
}

}  // namespace zelto::platform
