#pragma once

namespace zelto {

/// One function object out of several, to tell the alternatives of a variant apart: `std::visit(Overloaded{...}, v)`.
template <class... Cases>
struct Overloaded : Cases... {
  using Cases::operator()...;
};

}  // namespace zelto
