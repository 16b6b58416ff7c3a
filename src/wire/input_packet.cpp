/*
 * Turns input events into compact packets and back. A packet is the index of the alternative in
 * `Input`, then its fields in the order of `fields_of`, which writer and reader share. Decoding
 * reads the event, checks its values, and writes it again into a `Comparison` with the packet, so
 * that one event has one accepted form. Encoding checks the same values before it writes.
 */
#include "wire/input_packet.hpp"

#include <algorithm>
#include <utility>

#include "base/text.hpp"

namespace zelto::wire {
namespace {

constexpr std::size_t max_packet_size = 4096;
// In bytes, not characters. The longest text packet thus has 1 + 3 + 2048 = 2052 bytes.
constexpr std::size_t max_text_size = 2048;

// A number up to 250 is one byte. A longer one follows its marker in little-endian form.
constexpr std::uint8_t two_bytes_follow = 251;
// The writer has no use for this marker or the next, as its numbers fit 16 bits. The reader
// understands them, but 252 5 0 0 0 is then refused because 5 is written as one byte.
constexpr std::uint8_t four_bytes_follow = 252;
constexpr std::uint8_t eight_bytes_follow = 253;

/// The fields of each event in the order of the wire.
constexpr auto fields_of(const input::Pointer*) {
  // The pointer just selects the overload. Changing the order here changes writer and reader
  // together, and with them the wire.
  return std::tuple(&input::Pointer::display, &input::Pointer::x, &input::Pointer::y);
}
constexpr auto fields_of(const input::Button*) {
  return std::tuple(&input::Button::button, &input::Button::down);
}
constexpr auto fields_of(const input::Wheel*) {
  return std::tuple(&input::Wheel::horizontal, &input::Wheel::vertical);
}
constexpr auto fields_of(const input::Key*) {
  return std::tuple(&input::Key::usage, &input::Key::down);
}
constexpr auto fields_of(const input::Text*) {
  return std::tuple(&input::Text::text);
}
constexpr auto fields_of(const input::ReleaseAll*) {
  // Without fields, the packet is the index byte alone.
  return std::tuple();
}
constexpr auto fields_of(const input::ButtonClick*) {
  return std::tuple(&input::ButtonClick::button, &input::ButtonClick::down, &input::ButtonClick::clicks);
}

/// Negative numbers take the odd places: 0, -1, 1, -2 become 0, 1, 2, 3.
constexpr std::uint16_t zigzag(std::int16_t value) {
  // `value >> 15` is 0 or -1, so negative numbers get all bits flipped: -2 shifts to ...11100 and
  // flips to 3.
  return static_cast<std::uint16_t>((static_cast<std::uint16_t>(value) << 1) ^ (value >> 15));
}
constexpr std::int16_t from_zigzag(std::uint16_t value) {
  // The lowest bit tells the sign: 3 gives 1 ^ -1 = -2.
  return static_cast<std::int16_t>((value >> 1) ^ -(value & 1));
}

/// Writes an event through `Out`, which takes numbers and bytes.
template <class Out>
class PacketWriter {
public:
  explicit PacketWriter(Out& out) : out_(out) {}

  void write(const Input& input) {
    out_.u8(static_cast<std::uint8_t>(input.index()));
    std::visit(
        [this]<class Event>(const Event& event) {
          // The comma fold keeps the order of the tuple, and each field's type picks its `write`.
          std::apply([&](auto... field) { (write(event.*field), ...); }, fields_of(&event));
        },
        input);
  }

private:
  // A field of one byte is written as it is, without a marker even above 250.
  void write(std::uint8_t value) { out_.u8(value); }
  void write(bool value) { out_.u8(value ? 1 : 0); }
  void write(std::int16_t value) { write(zigzag(value)); }
  // 250 becomes the single byte 250, 251 becomes 251 251 0, and 300 becomes 251 44 1.
  void write(std::uint16_t value) {
    if (value < two_bytes_follow) {
      out_.u8(static_cast<std::uint8_t>(value));
    } else {
      out_.u8(two_bytes_follow).u16_little(value);
    }
  }
  void write(const SecretText& text) {
    // The cast loses nothing: texts above `max_text_size` are refused before they get here.
    write(static_cast<std::uint16_t>(text.size()));
    out_.bytes(text.bytes());
  }

  Out& out_;
};

/// Takes what a writer would write and looks whether the same bytes stand in a packet.
class Comparison {
public:
  explicit Comparison(BytesView expected) : rest_(expected) {}

  // Bytes left over count as a difference.
  bool matches() const { return same_ && rest_.empty(); }
  Comparison& bytes(BytesView bytes) {
    // A mismatch is final. The size is checked first because `first` must not reach beyond the
    // rest.
    same_ = same_ && bytes.size() <= rest_.size() && std::ranges::equal(bytes, rest_.first(bytes.size()));
    if (same_) rest_ = rest_.subspan(bytes.size());
    return *this;
  }
  Comparison& u8(std::uint8_t value) { return bytes({&value, 1}); }
  Comparison& u16_little(std::uint16_t value) {
    return u8(static_cast<std::uint8_t>(value)).u8(static_cast<std::uint8_t>(value >> 8));
  }

private:
  BytesView rest_;
  bool same_ = true;
};

class PacketReader {
public:
  explicit PacketReader(BytesView packet) : bytes_(packet) {}

  std::optional<Input> read() {
    const auto index = bytes_.u8();
    if (!index) return std::nullopt;
    return read_alternative(*index, std::make_index_sequence<std::variant_size_v<Input>>());
  }

private:
  template <std::size_t... indices>
  std::optional<Input> read_alternative(std::size_t index, std::index_sequence<indices...>) {
    // The fold tries the indices in turn and stops at the one that fits. An unknown index leaves
    // `input` empty.
    std::optional<Input> input;
    ((index == indices && read_event<std::variant_alternative_t<indices, Input>>(input)) || ...);
    return input;
  }

  template <class Event>
  bool read_event(std::optional<Input>& input) {
    Event event;
    // Stops at the first field that cannot be read.
    const bool complete = std::apply([&](auto... field) { return (read(event.*field) && ...); }, fields_of(&event));
    if (complete) input.emplace(std::move(event));
    // True means that the index was found, not that reading succeeded; a failure shows in the
    // empty `input`.
    return true;
  }

  bool read(std::uint8_t& value) {
    const auto byte = bytes_.u8();
    if (byte) value = *byte;
    return byte.has_value();
  }
  bool read(bool& value) {
    const auto byte = bytes_.u8();
    if (!byte || *byte > 1) return false;
    value = *byte == 1;
    return true;
  }
  bool read(std::uint16_t& value) {
    const auto number = compact_number();
    // Four and eight byte forms can exceed the field, and the cast would cut them.
    if (!number || *number > 0xffff) return false;
    value = static_cast<std::uint16_t>(*number);
    return true;
  }
  bool read(std::int16_t& value) {
    std::uint16_t number = 0;
    if (!read(number)) return false;
    value = from_zigzag(number);
    return true;
  }
  bool read(SecretText& text) {
    const auto size = compact_number();
    // Compared at full width, before the cast and before any text is taken.
    if (!size || *size > max_text_size) return false;
    const auto bytes = bytes_.take(static_cast<std::size_t>(*size));
    if (!bytes) return false;
    text = SecretText(as_text(*bytes));
    return true;
  }

  std::optional<std::uint64_t> compact_number() {
    const auto first = bytes_.u8();
    // Below 251 the byte is the number itself; 254 and 255 fall to the default.
    if (!first || *first < two_bytes_follow) return first;
    switch (*first) {
      case two_bytes_follow:
        return bytes_.u16_little();
      case four_bytes_follow:
        return bytes_.u32_little();
      case eight_bytes_follow:
        return bytes_.u64_little();
      default:
        return std::nullopt;
    }
  }

  ByteReader bytes_;
};

bool is_button(std::uint8_t button) {
  return button >= 1 && button <= 5;
}

}  // namespace

bool input_event_is_invalid(const Input& input) {
  // One overload for each alternative, so that a new one in `Input` does not compile until it has
  // a rule.
  struct Rules {
    bool operator()(const input::Button& event) const { return !is_button(event.button); }
    bool operator()(const input::Key& event) const { return event.usage < 4 || event.usage > 231; }
    // The size limit comes first, so an overlong text is not searched.
    bool operator()(const input::Text& event) const {
      const std::string_view text = event.text.view();
      return text.size() > max_text_size || text.find('\0') != text.npos || !is_valid_utf8(text);
    }
    bool operator()(const input::ButtonClick& event) const {
      return !is_button(event.button) || event.clicks < 1 || event.clicks > 3;
    }
    bool operator()(const input::Pointer&) const { return false; }
    bool operator()(const input::Wheel&) const { return false; }
    bool operator()(const input::ReleaseAll&) const { return false; }
  };
  return std::visit(Rules{}, input);
}

std::optional<SecretBytes> encode_input_packet(const Input& input) {
  if (input_event_is_invalid(input)) return std::nullopt;
  SecretBytes packet;
  const auto* text = std::get_if<input::Text>(&input);
  // Room for the index and up to three bytes of length before a text. The longest other event, a
  // pointer, takes 1 + 3 * 3 = 10 bytes, so the packet need not grow while it is written.
  packet.reserve(text ? text->text.size() + 4 : 12);
  ByteWriter out(packet);
  PacketWriter(out).write(input);
  return packet;
}

std::optional<Input> decode_input_packet(BytesView packet) {
  if (packet.size() > max_packet_size) return std::nullopt;
  std::optional<Input> input = PacketReader(packet).read();
  if (!input || input_event_is_invalid(*input)) return std::nullopt;

  // Refuses bytes behind the event and every longer way to write a number.
  Comparison comparison(packet);
  PacketWriter(comparison).write(*input);
  if (!comparison.matches()) return std::nullopt;
  return input;
}

}  // namespace zelto::wire
