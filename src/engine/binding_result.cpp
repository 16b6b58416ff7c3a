/*
 * Packs outcomes into a status and a block of bytes for the caller on the other side of the
 * binding. Single texts travel as bare bytes, while records put a length before each text so that
 * the reader can find where it ends.
 */
#include "engine/binding_result.hpp"

#include <algorithm>
#include <exception>

#include "base/bytes.hpp"
#include "base/error.hpp"
#include "zelto_binding.h"

namespace zelto::engine {
namespace {

BindingResult result(std::int32_t status, BytesView value) {
  if (value.empty()) return {status, {}};
  ByteBlock block(value.size());
  std::ranges::copy(value, block.begin());
  return {status, std::move(block)};
}

// "abc" becomes the 32-bit number 3 and then three bytes, seven in all. In `failed` the kind goes
// before it, which makes eleven.
void write_text(Bytes& out, std::string_view text) {
  ByteWriter(out).u32(static_cast<std::uint32_t>(text.size())).text(text);
}

}  // namespace

BindingResult done(std::string_view value) {
  return result(ZELTO_DONE, as_bytes(value));
}

BindingResult done(const CoreInfo& info) {
  Bytes record;
  write_text(record, info.version);
  write_text(record, info.platform);
  record.push_back(info.controller_only);
  return result(ZELTO_DONE, record);
}

BindingResult failed(std::string_view sentence) {
  Bytes record;
  ByteWriter(record).u32(1);  // the only kind of failure
  write_text(record, sentence);
  return result(ZELTO_FAILED, record);
}

BindingResult unexpected(std::string_view text) {
  return result(ZELTO_UNEXPECTED, as_bytes(text));
}

// Rethrows the current exception to learn its type, so it may be called only inside a handler;
// with no exception in flight, `throw;` ends the process.
BindingResult result_of_exception() {
  try {
    throw;
  } catch (const EngineError& failure) {
    return failed(failure.what());
  } catch (const std::exception& fault) {
    return unexpected(fault.what());
  } catch (...) {
    return unexpected("Unknown panic!");
  }
}

}  // namespace zelto::engine
