// Shows what a record between two engines says, and makes records:
//
//     record_probe 030401                                            {"input":{"kind":"key","usage":4,"down":true}}
//     record_probe '{"drawing":{"kind":"undo"}}'                     7a656c746f2d647261772d76313a02

#include <chrono>
#include <cstdio>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/encoding.hpp"
#include "base/error.hpp"
#include "base/json.hpp"
#include "wire/clipboard_record.hpp"
#include "wire/control_words.hpp"
#include "wire/drawing_message.hpp"
#include "wire/input_event.hpp"
#include "wire/record_channel.hpp"
#include "wire/sound_packet.hpp"
#include "wire/video_report.hpp"

namespace zelto::wire {

namespace input {

// Turns one record from hexadecimal bytes into JSON, or from JSON into hexadecimal bytes.
// `convert` picks the direction by the first character, and `AnyRecord` stands between the two:
// `parse` fills it from bytes for `json::write`, and `json::read` fills it from JSON for `make`.
// The `json_record`, `json_tagged` and `json_words` functions tell the JSON library how each type
// is spelled, so both directions share one description. A sealed record goes one way: it can be
// shown, but `make` has no bytes for it. Failures are thrown and end up in `main`, which prints
// them.
constexpr auto json_record(json::Tag<Pointer>) {
  return json::strict_record(json::field("display", &Pointer::display), json::field("x", &Pointer::x),
                             json::field("y", &Pointer::y));
}
constexpr auto json_tagged(json::Tag<Input>) {
  return json::tagged("kind", json::alternative<Pointer>("pointer"), json::alternative<Button>("button"),
                      json::alternative<Wheel>("wheel"), json::alternative<Key>("key"), json::alternative<Text>("text"),
                      json::alternative<ReleaseAll>("release_all"), json::alternative<ButtonClick>("button_click"));
}

}  // namespace input

struct Milliseconds {
  static Duration read(json::Reader& reader) {
    // The number passes through 32 unsigned bits, so the longest duration is 4294967295 ms, some
    // 49 days.
    return std::chrono::milliseconds(json::Codec<std::uint32_t>::read(reader));
  }
  static void write(json::Writer& writer, Duration duration) {
    // The cast cuts off a started millisecond: 1.9 ms is written as 1, so a report can lose a
    // little on its way through JSON.
    writer.number(std::chrono::duration_cast<std::chrono::milliseconds>(duration).count());
  }
};
constexpr auto json_record(json::Tag<VideoReport>) {
  return json::strict_record(
      json::field("version2", &VideoReport::version2),
      json::field("elapsed_ms", &VideoReport::elapsed_ms, json::defaulted),
      json::field("since_newest_packet_ms", &VideoReport::since_newest_packet, json::as<Milliseconds>),
      json::field("since_previous_report_ms", &VideoReport::since_previous_report, json::as<Milliseconds>),
      json::field("received_bytes", &VideoReport::received_bytes),
      json::field("highest_sequence", &VideoReport::highest_sequence));
}

namespace {

// The order must be that of the alternatives in the body of `ClipboardRecord`, since
// `ClipboardText` casts the index of the variant straight to this type. A new kind needs the same
// place in both, and a case in `ClipboardText::record`.
enum class ClipboardKind { request_text, begin, chunk, end, in_sync, refused, request_binary };
constexpr auto json_words(json::Tag<ClipboardKind>) {
  return json::words<ClipboardKind>({{"request_text", ClipboardKind::request_text},
                                     {"begin", ClipboardKind::begin},
                                     {"chunk", ClipboardKind::chunk},
                                     {"end", ClipboardKind::end},
                                     {"in_sync", ClipboardKind::in_sync},
                                     {"refused", ClipboardKind::refused},
                                     {"request_binary", ClipboardKind::request_binary}});
}

struct HexBytes {
  static Bytes read(json::Reader& reader) {
    const auto bytes = from_hex(reader.text());
    // Thrown as a JSON error, since the bad digits are part of the JSON that is being read.
    if (!bytes) throw json::Error("invalid hexadecimal text");
    return *bytes;
  }
  static void write(json::Writer& writer, const Bytes& bytes) { writer.text(to_hex(bytes)); }
};

/// A clipboard record that owns its data.
struct ClipboardText {
  std::uint64_t transaction = 0;
  ClipboardKind kind{};
  // Set for `begin`, together with `digest`; empty for the other kinds.
  std::optional<std::uint32_t> size;
  std::optional<Digest> digest;
  // Set for `chunk`, together with `data`; empty for the other kinds.
  std::optional<std::uint32_t> offset;
  std::optional<Bytes> data;

  explicit ClipboardText() = default;
  explicit ClipboardText(const ClipboardRecord& record)
      : transaction(record.transaction), kind(static_cast<ClipboardKind>(record.body.index())) {
    if (const auto* begin = std::get_if<clipboard::Begin>(&record.body)) {
      size = begin->size;
      digest = begin->digest;
    } else if (const auto* chunk = std::get_if<clipboard::Chunk>(&record.body)) {
      offset = chunk->offset;
      // Copied, so that the bytes stay valid when the parsed record and its input are gone.
      data = Bytes(chunk->data.begin(), chunk->data.end());
    }
  }

  // The way back from the constructor. Only the members that belong to `kind` are used: a `begin`
  // without `size` gets 0, and an `offset` given with it has no effect.
  ClipboardRecord record() const {
    ClipboardRecord record{.transaction = transaction, .body = {}};
    switch (kind) {
      case ClipboardKind::request_text:
        // The body was initialised to its first alternative, which is this kind already.
        break;
      case ClipboardKind::begin:
        record.body = clipboard::Begin{size.value_or(0), digest.value_or(Digest{})};
        break;
      case ClipboardKind::chunk:
        // The chunk is built over a view of `data`, not a copy, so keep this object alive for as
        // long as the result is in use.
        record.body = clipboard::Chunk{offset.value_or(0), data ? BytesView(*data) : BytesView()};
        break;
      case ClipboardKind::end:
        record.body = clipboard::End{};
        break;
      case ClipboardKind::in_sync:
        record.body = clipboard::InSync{};
        break;
      case ClipboardKind::refused:
        record.body = clipboard::Refused{};
        break;
      case ClipboardKind::request_binary:
        record.body = clipboard::RequestBinary{};
        break;
    }
    return record;
  }
};
constexpr auto json_record(json::Tag<ClipboardText>) {
  using T = ClipboardText;
  // Members without a value are left out, so an `end` record shows only its transaction and kind.
  return json::strict_record(json::field("transaction", &T::transaction), json::field("kind", &T::kind),
                             json::field("size", &T::size, json::omitted_when_none),
                             json::field("digest", &T::digest, json::omitted_when_none, json::as<json::HexDigits<32>>),
                             json::field("offset", &T::offset, json::omitted_when_none),
                             json::field("data", &T::data, json::omitted_when_none, json::as<HexBytes>));
}

/// All that can be told of a sealed record without its key.
struct Sealed {
  std::uint64_t counter = 0;
  std::size_t plaintext_size = 0;
};
constexpr auto json_record(json::Tag<Sealed>) {
  return json::strict_record(json::field("counter", &Sealed::counter),
                             json::field("plaintext_size", &Sealed::plaintext_size));
}

/// One record of any kind: exactly one member is set.
struct AnyRecord {
  std::optional<Input> input;
  std::optional<drawing::Message> drawing;
  std::optional<ClipboardText> clipboard;
  std::optional<VideoReport> video_report;
  std::optional<std::vector<std::int16_t>> voice;
  std::optional<std::vector<std::int16_t>> sound;
  std::optional<Sealed> sealed;
};
constexpr auto json_record(json::Tag<AnyRecord>) {
  using T = AnyRecord;
  return json::strict_record(json::field("input", &T::input, json::omitted_when_none),
                             json::field("drawing", &T::drawing, json::omitted_when_none),
                             json::field("clipboard", &T::clipboard, json::omitted_when_none),
                             json::field("video_report", &T::video_report, json::omitted_when_none),
                             json::field("voice", &T::voice, json::omitted_when_none),
                             json::field("sound", &T::sound, json::omitted_when_none),
                             json::field("sealed", &T::sealed, json::omitted_when_none));
}

// Expects the packet without its prefix; `parse` has cut that off. Bytes that cannot be decoded
// throw.
std::vector<std::int16_t> samples_of(BytesView packet) {
  const SoundSamples samples = require(decode_sound_packet(packet), "This is no sound packet");
  return {samples.begin(), samples.end()};
}

// Tries the kinds from the most to the least certain: first those with a text prefix, then the
// parsers that can say no, and at last a sealed record, which is recognised by its length alone.
// Moved further up, that last test would claim records of the other kinds.
AnyRecord parse(BytesView bytes) {
  const std::string_view text = as_text(bytes);
  AnyRecord any;
  if (text.starts_with(drawing_record_prefix)) {
    // Once the prefix fits, the rest has to be a drawing message: a bad one throws here and is not
    // tried as another kind.
    any.drawing =
        require(decode_drawing_binary(bytes.subspan(drawing_record_prefix.size())), drawing_message_error_text);
  } else if (text.starts_with(voice_prefix)) {
    any.voice = samples_of(bytes.subspan(voice_prefix.size()));
  } else if (text.starts_with(sound_prefix)) {
    any.sound = samples_of(bytes.subspan(sound_prefix.size()));
  } else if (const auto clipboard = clipboard_record_parse(bytes)) {
    any.clipboard = ClipboardText(*clipboard);
  } else if (const auto report = parse_video_report_record(bytes)) {
    any.video_report = report;
  } else if (auto input = decode_input_packet(bytes)) {
    any.input = std::move(input);
  } else if (bytes.size() >= record_overhead && bytes.size() <= max_record_plaintext + record_overhead) {
    // The counter is the first eight bytes, so the length test before it must not let through
    // anything shorter. The size is what `record_overhead` leaves, and is 0 for a record of just
    // that length.
    any.sealed = Sealed{*ByteReader(bytes).u64(), bytes.size() - record_overhead};
  } else {
    throw EngineError("These bytes are no record");
  }
  return any;
}

Bytes sound_record(std::string_view prefix, const std::vector<std::int16_t>& samples) {
  // A new state for each record, so the packet does not depend on one made before.
  SoundEncoderState state;
  Bytes record;
  // Writes the prefix in front of the packet, just where `parse` looks for it.
  ByteWriter(record).text(prefix).bytes(require(encode_sound_packet(state, samples), "A sound packet has 960 samples"));
  return record;
}

// Takes the first member that is set, in the order of these tests. With both `input` and `drawing`
// in the JSON, only the input is encoded.
std::string make(const AnyRecord& any) {
  if (any.input) return to_hex(require(encode_input_packet(*any.input), input_packet_error_text));
  if (any.drawing) return to_hex(require(encode_drawing_record(*any.drawing), drawing_message_error_text));
  if (any.clipboard) {
    return to_hex(require(clipboard_record_encode(any.clipboard->record()), "No peer would accept this record"));
  }
  if (any.video_report) return to_hex(build_video_report_record(*any.video_report));
  if (any.voice) return to_hex(sound_record(voice_prefix, *any.voice));
  if (any.sound) return to_hex(sound_record(sound_prefix, *any.sound));
  // An empty object ends here, and so does `sealed`: a counter and a size are not enough to make
  // its bytes from.
  throw EngineError("Name one of input, drawing, clipboard, video_report, voice and sound");
}

std::string convert(std::string_view argument) {
  // The brace has to be the very first character. It is no hexadecimal digit, so the two forms
  // cannot be confused.
  if (argument.starts_with('{')) return make(json::read<AnyRecord>(argument));
  // Copied into a string, because the view belongs to a temporary that ends with this statement.
  return std::string(json::write(parse(require(from_hex(argument), "Give hexadecimal bytes or JSON"))).view());
}

}  // namespace
}  // namespace zelto::wire

int main(int count, char** arguments) {
  // `count` includes the name of the program. Wrong usage returns 2, a record that cannot be
  // converted 1.
  if (count != 2) {
    std::fputs("usage: record_probe HEXADECIMAL | JSON\n", stderr);
    return 2;
  }
  try {
    std::puts(zelto::wire::convert(arguments[1]).c_str());
    return 0;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
