#pragma once

#include <cstddef>
#include <optional>

#include "base/secret.hpp"

// How a secret reaches this process without others reading it.
namespace zelto::platform {

/// Takes a variable out of the environment: neither programs that are started later nor whoever looks at this process
/// from outside finds the value any more. Empty when there was none. Only while no other thread runs.
SecretText take_from_environment(const char* name);

/// The first line of standard input, with its end, or as much of it as `limit` allows. Nothing when a person sits there
/// or nothing can be read. Blocks.
std::optional<SecretText> read_secret_line(std::size_t limit);

}  // namespace zelto::platform
