#include "platform/linux/x11_keymap.hpp"

#include <algorithm>

#include "base/bytes.hpp"

namespace {

template <class T>
zelto::platform::X11Reply<T> reply_of(zelto::BytesView bytes) {
  const std::size_t size = std::max(sizeof(T), bytes.size() / 4 * 4);
  zelto::platform::X11Reply<T> reply(static_cast<T*>(std::calloc(1, size)));
  std::copy_n(bytes.data(), std::min(size, bytes.size()), reinterpret_cast<std::uint8_t*>(reply.get()));
  reply->length = static_cast<std::uint32_t>((size - 32) / 4);
  return reply;
}

}  // namespace

/// The last bytes are the names, since there are fewer of them.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const zelto::BytesView bytes(data, size);
  const std::size_t names = size / 4;
  zelto::platform::x11_keymap(*reply_of<xcb_xkb_get_map_reply_t>(bytes.first(size - names)),
                              *reply_of<xcb_xkb_get_names_reply_t>(bytes.last(names)));
  return 0;
}
