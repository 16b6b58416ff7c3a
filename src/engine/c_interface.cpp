/*
 * Offers the engine to C applications as functions that block until their operation has ended.
 * Each exported body runs inside `contain`, which turns exceptions into return code 1 and a
 * sentence. Operations of the engine also go through `run`, which starts a task and waits for it
 * on the caller's thread. Texts and pictures handed out belong to the application, which returns
 * them through zelto_string_free and zelto_bytes_free.
 */
#include <memory>

#include "async/end_of_process.hpp"
#include "base/error.hpp"
#include "base/json.hpp"
#include "engine/c_values.hpp"
#include "engine/engine_handle.hpp"
#include "engine/input_arguments.hpp"
#include "platform/helper_program.hpp"
#include "rtc/openssl_end.hpp"
#include "zelto_core.h"

using zelto::ByteBlock;
using zelto::EngineError;
using zelto::require;
using zelto::SecretText;
using zelto::Uuid;
using zelto::engine::parse_session_identifier;
using zelto::engine::read_c_string;
using zelto::engine::write_c_bytes;
using zelto::engine::write_c_string;

namespace {

constexpr std::uint32_t abi_version = 1;
constexpr const char* not_running = "The engine is not running";

/// The body of an exported function: whatever it throws ends here, as a sentence and the return code for failure.
template <class Body>
std::int32_t contain(char** error, Body body) noexcept {
  // An EngineError keeps its own sentence. Anything else gets a general one, so the text of an
  // internal fault does not reach the application.
  try {
    body();
    return 0;
  } catch (const EngineError& failure) {
    write_c_string(error, failure.what());
  } catch (...) {
    write_c_string(error, "The engine stopped unexpectedly");
  }
  return 1;
}

/// Starts an operation and blocks the application's thread until it ends.
template <class Start>
auto run(const ZeltoEngine* handle, const char* sentence_when_stopped, Start start) {
  require(handle != nullptr, not_running);
  // The reference is gone before the wait begins: a thread that frees the engine meanwhile ends the operation.
  auto task = start(*std::shared_ptr(handle->engine));
  auto outcome = task.wait();
  // An EngineError thrown by the operation does not count as an abnormal end: `value()` throws it
  // again, and the application sees its sentence instead of this one.
  require(!outcome.ended_abnormally(), sentence_when_stopped);
  return std::move(outcome).value();
}

}  // namespace

std::uint32_t zelto_core_abi_version() {
  return abi_version;
}

std::int32_t zelto_engine_new(const char* data_dir, ZeltoEngine** engine, char** error) {
  // Returns before `contain`, so in this case `*error` is not written.
  if (engine == nullptr) return 1;
  return contain(error, [&] {
    zelto::rtc::outlive_openssl();
    // Comes before the folder is looked at, so the choice of the separate helper holds even if
    // creating the engine fails.
    zelto::platform::enable_separate_helper_program();
    const SecretText folder = read_c_string(data_dir);
    *engine = new ZeltoEngine{std::make_shared<zelto::engine::ZeltoEngine>(folder)};
  });
}

std::int32_t zelto_engine_call(const ZeltoEngine* engine, const char* command, const char* arguments, char** result) {
  // `result` takes the answer as well as the sentence of a failure; only the return code tells
  // them apart. Both are freed in the same way.
  return contain(result, [&] {
    const SecretText answer = run(engine, "The engine stopped this command", [&](const auto& running) {
      std::string name(read_c_string(command).view());
      // NULL stands for a command without arguments and becomes an empty JSON object. A NULL
      // command name, in contrast, is refused.
      return running.call(std::move(name), read_c_string(arguments != nullptr ? arguments : "{}"));
    });
    write_c_string(result, answer);
  });
}

std::int32_t zelto_engine_info(const ZeltoEngine* engine, char** result) {
  return contain(result, [&] {
    require(engine != nullptr, not_running);
    // Asks the engine directly on the caller's thread, with no task and no wait.
    const zelto::engine::CoreInfo info = engine->engine->info();
    write_c_string(result, zelto::json::write(zelto::json::object({{"abi", abi_version},
                                                                   {"controller_only", info.controller_only},
                                                                   {"platform", info.platform},
                                                                   {"version", info.version}})));
  });
}

std::int32_t zelto_engine_input(const ZeltoEngine* engine, const char* session, const char* event, bool* applied,
                                char** error) {
  return contain(error, [&] {
    const bool answer = run(engine, "The engine stopped the input", [&](const auto& running) {
      const SecretText session_text = read_c_string(session);
      const SecretText event_text = read_c_string(event);
      const Uuid id = parse_session_identifier(session_text);
      return running.input(id, zelto::engine::parse_input_event(event_text));
    });
    // Written on success only, so after a failure it keeps its earlier value.
    if (applied != nullptr) *applied = answer;
  });
}

std::int32_t zelto_engine_next_video(const ZeltoEngine* engine, const char* session, std::uint8_t compressed,
                                     std::uint8_t** data, std::size_t* size, char** error) {
  // Without both addresses a picture could not be handed out, and no sentence is written.
  // Otherwise both are cleared first, so that a failure leaves NULL and 0 behind.
  if (data == nullptr || size == nullptr) return 1;
  *data = nullptr;
  *size = 0;
  return contain(error, [&] {
    ByteBlock picture = run(engine, "The engine stopped the picture", [&](const auto& running) {
      // Any byte other than 0 asks for a compressed picture.
      return running.next_video(parse_session_identifier(read_c_string(session)), compressed != 0);
    });
    write_c_bytes(data, size, std::move(picture));
  });
}

// Leaves the handle in place; it still has to go to zelto_engine_free.
std::int32_t zelto_engine_shutdown(const ZeltoEngine* engine, char** error) {
  return contain(error, [&] {
    run(engine, "The engine could not stop cleanly", [](const auto& running) { return running.shutdown(); });
  });
}

void zelto_engine_free(ZeltoEngine* engine) {
  if (zelto::async::has_all_work_ended()) return;  // what is left of it stands on what has gone
  // A NULL handle does nothing here. No address is given for a sentence, so a failure while
  // deleting goes unreported.
  contain(nullptr, [&] { delete engine; });
}

void zelto_string_free(char* text) {
  zelto::engine::free_c_string(text);
}

void zelto_bytes_free(std::uint8_t* data, std::size_t size) {
  zelto::engine::free_c_bytes(data, size);
}
