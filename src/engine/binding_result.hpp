#pragma once

#include <cstdint>
#include <string_view>

#include "base/byte_block.hpp"
#include "engine/zelto_engine.hpp"

namespace zelto::engine {

/// How something ended for an application in another language: one of the numbers in zelto_binding.h, and what goes
/// with it.
struct BindingResult {
  std::int32_t status = 0;
  ByteBlock value;
};

BindingResult done(std::string_view value = {});
BindingResult done(const CoreInfo& info);
BindingResult failed(std::string_view sentence);
BindingResult unexpected(std::string_view text);

/// The result for the exception that is being handled.
BindingResult result_of_exception();

}  // namespace zelto::engine
