/*
 * Converts a signal to and from a JSON object whose "kind" word says how to read its "value".
 * Reading takes the envelope first and interprets the held value once the kind is known; writing
 * takes the kind from the variant's index and visits the alternative for the value.
 */
#include "wire/signal.hpp"

namespace zelto::wire {
namespace {

// The order must match the alternatives of Signal, because write() casts the variant's index to
// Kind: an Answer has index 2 and so becomes "answer".
enum class Kind { identity, offer, answer, ice };
constexpr auto json_words(json::Tag<Kind>) {
  return json::words<Kind>(
      {{"identity", Kind::identity}, {"offer", Kind::offer}, {"answer", Kind::answer}, {"ice", Kind::ice}});
}

struct Envelope {
  Kind kind{};
  json::Held value;
};
constexpr auto json_record(json::Tag<Envelope>) {
  return json::strict_record(json::field("kind", &Envelope::kind), json::field("value", &Envelope::value));
}

}  // namespace
}  // namespace zelto::wire

namespace zelto::json {

wire::Signal Codec<wire::Signal>::read(Reader& reader) {
  const auto envelope = Codec<wire::Envelope>::read(reader);
  switch (envelope.kind) {
    case wire::Kind::identity:
      return envelope.value.read<wire::Hello>();
    case wire::Kind::offer:
      return wire::signal::Offer{envelope.value.read<std::string>()};
    case wire::Kind::answer:
      return wire::signal::Answer{envelope.value.read<std::string>()};
    case wire::Kind::ice:
      // Leaves the switch for the return below, so that the function ends in a return on every
      // path.
      break;
  }
  return wire::signal::IceCandidate{envelope.value.read<std::string>()};
}

void Codec<wire::Signal>::write(Writer& writer, const wire::Signal& signal) {
  struct Value {
    Writer& writer;
    void operator()(const wire::Hello& hello) const { Codec<wire::Hello>::write(writer, hello); }
    void operator()(const wire::signal::Offer& offer) const { writer.text(offer.description); }
    void operator()(const wire::signal::Answer& answer) const { writer.text(answer.description); }
    void operator()(const wire::signal::IceCandidate& ice) const { writer.text(ice.candidate); }
  };
  writer.begin_object();
  writer.key("kind");
  writer.text(word_of(static_cast<wire::Kind>(signal.index())));
  writer.key("value");
  std::visit(Value{writer}, signal);
  writer.end_object();
}

}  // namespace zelto::json
