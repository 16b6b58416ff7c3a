/*
 * Carries out the exchange of offer and answer and draws from it what the connection needs. The
 * offering side calls make_offer; the answering side calls accept_offer, which ties offered lines
 * to transceivers by their mid, and then make_answer, which relies on those mids. Both sides end
 * with agree, which compares the two descriptions line by line and gives the media, data and
 * transport settings. All accepted lines share one transport, so the credentials and fingerprint
 * of the first one are used for the whole connection.
 */
#include "rtc/sdp/negotiation.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "rtc/rtp/header_extensions.hpp"

namespace zelto::rtc {
namespace {

using Refusal = tl::unexpected<std::string>;

constexpr std::string_view media_protocol = "UDP/TLS/RTP/SAVPF";
constexpr std::string_view data_protocol = "UDP/DTLS/SCTP";
// The one format a data line may state; is_usable compares the whole list with it.
constexpr std::string_view data_format = "webrtc-datachannel";

// Gives the list for the m= line, such as "102 103 104".
std::string payload_types(const std::vector<Codec>& codecs) {
  std::string types;
  for (const Codec& codec : codecs) types += fmt::format("{}{}", types.empty() ? "" : " ", codec.payload_type);
  return types;
}

// Leaves mid and setup to the caller, as an offer and an answer choose them differently.
MediaSection data_section(const LocalParameters& local) {
  MediaSection section;
  section.kind = "application";
  section.protocol = data_protocol;
  section.formats = data_format;
  section.transport = local.transport;
  section.max_message_size = local.max_message_size;
  return section;
}

MediaSection media_section(const Transceiver& transceiver, const LocalParameters& local, std::vector<Codec> codecs,
                           std::vector<HeaderExtension> extensions) {
  MediaSection section;
  section.kind = media_kind_name(transceiver.kind);
  section.protocol = media_protocol;
  // Has to be done before the codecs are moved into the section below.
  section.formats = payload_types(codecs);
  section.mid = transceiver.mid;
  section.transport = local.transport;
  section.direction = transceiver.direction;
  section.rtcp_mux = true;
  section.rtcp_reduced_size = true;
  section.codecs = std::move(codecs);
  section.extensions = std::move(extensions);
  return section;
}

void announce(MediaSection& section, const SentTrack& track, const std::string& cname) {
  section.stream_id = track.stream_id;
  section.track_id = track.track_id;
  section.cname = cname;
  // One stream without a repair stream is announced per track.
  section.streams = {{track.ssrc, std::nullopt}};
}

bool is_usable(const MediaEngine& engine, const MediaSection& offered) {
  if (offered.refused) return false;
  // Comparing only the end of the protocol leaves the part in front of it open, so it does not
  // have to be UDP.
  if (offered.is_data()) return offered.protocol.ends_with("DTLS/SCTP") && offered.formats == data_format;
  const auto kind = offered.media_kind();
  // RTCP has to share the port with RTP, as there is only one transport. A line with no codec in
  // common is not usable either.
  return kind && offered.protocol.ends_with("RTP/SAVPF") && offered.rtcp_mux &&
         !engine.matching_codecs(*kind, offered.codecs).empty();
}

/// The lines of an offer that this side takes: they have to share one transport.
std::vector<const MediaSection*> usable_sections(const MediaEngine& engine, const SessionDescription& offer) {
  const auto is_bundled = [&](const MediaSection& section) {
    return std::ranges::find(offer.bundle, section.mid) != offer.bundle.end();
  };
  std::vector<const MediaSection*> usable;
  for (const MediaSection& section : offer.sections) {
    if (!is_usable(engine, section)) continue;
    if (usable.empty() || (is_bundled(*usable.front()) && is_bundled(section))) usable.push_back(&section);
  }
  return usable;
}

/// The one fingerprint that the peer states for its certificate.
tl::expected<Digest, std::string> check_transport(const TransportParameters& peer) {
  if (peer.ufrag.empty() || peer.password.empty()) return Refusal("the description holds no ICE credentials");
  if (peer.fingerprints.empty()) return Refusal("the description holds no SHA-256 fingerprint");
  const Digest& first = peer.fingerprints.front();
  // The same fingerprint may be stated several times, but there must be no doubt which certificate
  // is meant.
  if (std::ranges::any_of(peer.fingerprints, [&](const Digest& other) { return other != first; })) {
    return Refusal("the description holds two different fingerprints");
  }
  return first;
}

const Transceiver* find_transceiver(const std::vector<Transceiver>& transceivers, const MediaSection& section) {
  const auto found = std::ranges::find_if(transceivers, [&](const Transceiver& transceiver) {
    // The kind is compared as well, so a mid never ties a video line to an audio transceiver.
    return transceiver.mid == section.mid && transceiver.kind == section.media_kind();
  });
  return found == transceivers.end() ? nullptr : &*found;
}

std::uint8_t extension_id(const MediaSection& section, std::string_view uri) {
  const auto found = std::ranges::find(section.extensions, uri, &HeaderExtension::uri);
  // 0 means that the extension was not agreed on; the reader lets no real one have it.
  return found == section.extensions.end() ? 0 : found->id;
}

RtpSection agreed_section(const MediaEngine& engine, const MediaSection& own, const MediaSection& theirs,
                          const MediaSection& answer) {
  RtpSection agreed;
  // Needs a section of audio or video, as a data section has no media kind to take out.
  agreed.kind = *own.media_kind();
  agreed.mid = own.mid;
  // The numbers come from the answer, which holds only extensions that both sides know.
  agreed.mid_extension = extension_id(answer, header_extension::mid);
  agreed.transport_sequence_extension = extension_id(answer, header_extension::transport_sequence);

  agreed.receives = receives(own.direction) && sends(theirs.direction);
  // Takes all codecs this side stated, even those the answer left out. These lose their feedback
  // below, since the peer did not agree to any.
  agreed.receive_codecs = own.codecs;
  for (Codec& codec : agreed.receive_codecs) {
    const auto answered = std::ranges::find(answer.codecs, codec.payload_type, &Codec::payload_type);
    codec.feedback = answered == answer.codecs.end() ? std::vector<std::string>() : answered->feedback;
  }
  agreed.stream_id = theirs.stream_id;
  agreed.track_id = theirs.track_id;
  agreed.announced_streams = theirs.streams;

  // The stream number is set only if this side sends, the peer receives and a track was announced.
  if (sends(own.direction) && receives(theirs.direction) && !own.streams.empty()) {
    agreed.send_ssrc = own.streams.front().ssrc;
  }
  const auto matching = engine.matching_codecs(agreed.kind, theirs.codecs);
  for (const Codec& codec : theirs.codecs) {
    const bool is_known = std::ranges::find(matching, codec.payload_type, &Codec::payload_type) != matching.end();
    // Codecs to send keep the peer's numbers, parameters and order. Repair codecs are left out.
    if (is_known && !codec.is_named("rtx")) agreed.send_codecs.push_back(codec);
  }
  return agreed;
}

}  // namespace

SessionDescription make_offer(const MediaEngine& engine, std::vector<Transceiver>& transceivers,
                              const LocalParameters& local) {
  SessionDescription offer;
  offer.session_id = local.session_id;
  for (Transceiver& transceiver : transceivers) {
    // The mid is the position of the line, "0", "1" and so on, and replaces any the transceiver
    // had. The answer is tied to the transceivers by it.
    transceiver.mid = std::to_string(offer.sections.size());
    MediaSection section =
        media_section(transceiver, local, engine.codecs(transceiver.kind), engine.header_extensions(transceiver.kind));
    if (transceiver.sent && sends(transceiver.direction)) announce(section, *transceiver.sent, local.cname);
    offer.sections.push_back(std::move(section));
  }
  if (local.has_data_channels) {
    offer.sections.push_back(data_section(local));
    // The section is already in the list here, so one is taken off to get its position.
    offer.sections.back().mid = std::to_string(offer.sections.size() - 1);
  }
  for (MediaSection& section : offer.sections) {
    // Leaves it to the answering side who begins the DTLS handshake.
    section.transport.setup = DtlsSetup::actpass;
    offer.bundle.push_back(section.mid);
  }
  return offer;
}

tl::expected<void, std::string> accept_offer(const MediaEngine& engine, const SessionDescription& offer,
                                             std::vector<Transceiver>& transceivers) {
  const auto usable = usable_sections(engine, offer);
  if (usable.empty()) return Refusal("the offer holds nothing that this side supports");
  // Checked before any transceiver is touched, so a refused offer leaves them as they were. The
  // first line is enough, since the others use its transport.
  const auto fingerprint = check_transport(usable.front()->transport);
  if (!fingerprint) return Refusal(fingerprint.error());

  for (const MediaSection* const section : usable) {
    const auto kind = section->media_kind();
    // Data lines need no transceiver.
    if (!kind) continue;
    const auto waiting = std::ranges::find_if(transceivers, [&](const Transceiver& transceiver) {
      // An empty mid marks a transceiver that is still free. One with a track to send is kept back
      // from a line whose peer does not receive, so that the track can go to a later line.
      return transceiver.mid.empty() && transceiver.kind == *kind &&
             (!transceiver.sent || receives(section->direction));
    });
    if (waiting != transceivers.end()) {
      waiting->mid = section->mid;
    } else {
      // With nothing free, a transceiver that only receives is added, so that the peer's media has
      // a place to go.
      transceivers.push_back({*kind, Direction::recvonly, std::nullopt, section->mid});
    }
  }
  return {};
}

SessionDescription make_answer(const MediaEngine& engine, const SessionDescription& offer,
                               const std::vector<Transceiver>& transceivers, const LocalParameters& local) {
  const auto usable = usable_sections(engine, offer);
  SessionDescription answer;
  answer.session_id = local.session_id;
  // Each offered line gets an answer at the same position, even a refused one, because agree
  // compares the two by position.
  for (const MediaSection& offered : offer.sections) {
    MediaSection section;
    const Transceiver* const transceiver = find_transceiver(transceivers, offered);
    // Compares addresses: usable points at the sections of this very offer.
    if (std::ranges::find(usable, &offered) == usable.end() || (!offered.is_data() && transceiver == nullptr)) {
      section.kind = offered.kind;
      section.refused = true;
      section.direction = Direction::inactive;
      // An m= line without formats would not be readable, so a refusal repeats the offered ones.
      section.formats = offered.formats;
    } else if (offered.is_data()) {
      section = data_section(local);
    } else {
      section = media_section(*transceiver, local, engine.matching_codecs(transceiver->kind, offered.codecs),
                              engine.matching_extensions(transceiver->kind, offered.extensions));
      // Seen from this side: it sends only if the peer receives, and the other way round. Our
      // sendrecv against an offered sendonly becomes recvonly.
      section.direction = make_direction(sends(transceiver->direction) && receives(offered.direction),
                                         receives(transceiver->direction) && sends(offered.direction));
      if (transceiver->sent && sends(section.direction)) announce(section, *transceiver->sent, local.cname);
    }
    section.protocol = offered.protocol;
    section.mid = offered.mid;
    if (!section.refused) {
      // Takes the active part unless the offer claims it, so "actpass" is answered with "active".
      section.transport.setup = offered.transport.setup == DtlsSetup::active ? DtlsSetup::passive : DtlsSetup::active;
      // Refused lines stay out of the bundle.
      if (std::ranges::find(offer.bundle, offered.mid) != offer.bundle.end()) answer.bundle.push_back(offered.mid);
    }
    answer.sections.push_back(std::move(section));
  }
  return answer;
}

tl::expected<Agreement, std::string> agree(const MediaEngine& engine, LocalRole role, const SessionDescription& local,
                                           const SessionDescription& peer) {
  if (local.sections.size() != peer.sections.size()) return Refusal("the answer does not follow the offer");
  // Only the answer says which lines were taken, whichever side wrote it.
  const SessionDescription& answer = role == LocalRole::answerer ? local : peer;
  Agreement agreement;
  const MediaSection* first = nullptr;  // whose transport all others use
  for (std::size_t i = 0; i < local.sections.size(); ++i) {
    const MediaSection& own = local.sections[i];
    const MediaSection& theirs = peer.sections[i];
    if (own.kind != theirs.kind || own.mid != theirs.mid) return Refusal("the answer does not follow the offer");
    if (answer.sections[i].refused) continue;
    if (first == nullptr) {
      first = &theirs;
      // One side's word is enough: an own offer with "actpass" answered by "passive" gives true,
      // answered by "active" it gives false.
      agreement.begins_dtls = own.transport.setup == DtlsSetup::active || theirs.transport.setup == DtlsSetup::passive;
    }
    if (own.is_data()) {
      // Both values are the peer's, as they say where and how much this side may send.
      agreement.data = {theirs.sctp_port, theirs.max_message_size};
    } else {
      agreement.media.push_back(agreed_section(engine, own, theirs, answer.sections[i]));
    }
  }
  if (first == nullptr) return Refusal("the answer refuses everything that was offered");
  // Comes after the loop, as only then is it known which line was taken first.
  const auto fingerprint = check_transport(first->transport);
  if (!fingerprint) return Refusal(fingerprint.error());
  agreement.peer = first->transport;
  agreement.peer_fingerprint = *fingerprint;
  return agreement;
}

}  // namespace zelto::rtc
