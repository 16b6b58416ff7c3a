#include <cstdlib>

#include "rtc/sdp/browser_descriptions_test.hpp"
#include "rtc/sdp/negotiation.hpp"

using namespace zelto;
using namespace zelto::rtc;

namespace {

/// Takes a description as an offer and as an answer.
void negotiate(std::string_view text) {
  const auto peer = read_description(text);
  if (!peer) return;
  MediaEngine engine;
  engine.register_default_codecs();
  LocalParameters local;
  local.transport.ufrag = "user";
  local.transport.password = "password";
  local.transport.fingerprints.emplace_back();
  local.has_data_channels = true;

  std::vector<Transceiver> transceivers = {{MediaKind::video, Direction::sendrecv, SentTrack{1, "screen", "video"}}};
  if (accept_offer(engine, *peer, transceivers)) {
    const SessionDescription answer = make_answer(engine, *peer, transceivers, local);
    if (!read_description(write_description(answer))) std::abort();
    if (!agree(engine, LocalRole::answerer, answer, *peer)) std::abort();
  }
  transceivers = {{MediaKind::video, Direction::recvonly}};
  (void)agree(engine, LocalRole::offerer, make_offer(engine, transceivers, local), *peer);
}

}  // namespace

/// The input alone, and the same in the middle of real descriptions: two bytes say where, one how much it replaces.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  negotiate(as_text({data, size}));
  ByteReader in({data, size});
  const std::size_t place = in.u16().value_or(0);
  const std::size_t replaced = in.u8().value_or(0);
  for (const std::string_view real : {browser::receiving_offer, browser::sending_offer, browser::sending_answer}) {
    std::string text(real);
    text.replace(place % text.size(), replaced, as_text(in.rest()));
    negotiate(text);
  }
  return 0;
}
