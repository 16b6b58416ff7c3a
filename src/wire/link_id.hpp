#pragma once

#include "base/json.hpp"
#include "base/uuid.hpp"

namespace zelto::wire {

/// Names one connection of a session. The first has the session's own id, each that replaces it another.
struct LinkId : Uuid {
  LinkId() = default;
  explicit LinkId(const Uuid& id) : Uuid(id) {}
  static LinkId random() { return LinkId(Uuid::random()); }
};

}  // namespace zelto::wire

namespace zelto::json {

template <>
struct Codec<wire::LinkId> {
  static wire::LinkId read(Reader& reader) { return wire::LinkId(Codec<Uuid>::read(reader)); }
  static void write(Writer& writer, const wire::LinkId& id) { Codec<Uuid>::write(writer, id); }
};

}  // namespace zelto::json
