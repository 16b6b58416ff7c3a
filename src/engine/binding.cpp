/*
 * Exposes the engine as C functions for a binding in another language. Calls that answer at once
 * run inside `answer`, which turns a value or an exception into a status and bytes. Longer ones go
 * through `await`, which returns a ZeltoPending to be polled, completed or cancelled, and at last
 * freed. An engine pointer stands for one counted reference, and every function here that takes
 * one uses it up, except zelto_binding_clone. A caller that wants to go on using the engine must
 * therefore clone the pointer before each call.
 */
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/intrusive_ref_counter.hpp>
#include <stdexcept>
#include <string_view>
#include <vector>

#include "async/end_of_process.hpp"
#include "base/text.hpp"
#include "engine/c_values.hpp"
#include "engine/headless.hpp"
#include "engine/input_arguments.hpp"
#include "engine/pending_call.hpp"
#include "rtc/openssl_end.hpp"
#include "zelto_binding.h"

using zelto::ByteBlock;
using zelto::SecretText;
using zelto::async::Awaitable;
using zelto::async::Task;
using zelto::engine::Arrival;
using zelto::engine::BindingResult;
using zelto::engine::Delivery;

// The count lies inside the object, so a bare pointer that has been through C can become a
// Reference again.
struct ZeltoBinding : boost::intrusive_ref_counter<ZeltoBinding> {
  explicit ZeltoBinding(std::string_view data_dir) : engine(data_dir) {}
  const zelto::engine::ZeltoEngine engine;
};

using Reference = boost::intrusive_ptr<ZeltoBinding>;

/// The reference outlives the call: whoever frees the last one ends the engine, which no thread of the engine can do.
struct ZeltoPending {
  // Declared before `call` and so destroyed after it: the call may refer to the engine until its
  // own end.
  Reference engine;
  zelto::engine::PendingCall call;
};

namespace {

/// With the last reference the engine ends.
void release(Reference reference) {
  // `detach` lets go of the pointer without lowering the count, so the engine's destructor does
  // not run.
  if (zelto::async::has_all_work_ended()) reference.detach();  // what is left of it stands on what has gone
}

std::int32_t hand_out(BindingResult result, std::uint8_t** data, std::size_t* size) {
  // If either address is missing, the caller gets the status alone and the bytes are dropped with
  // `result`.
  if (data != nullptr && size != nullptr) zelto::engine::write_c_bytes(data, size, std::move(result.value));
  return result.status;
}

/// The body of a function that answers at once. Whatever it throws ends here.
template <class Body>
std::int32_t answer(std::uint8_t** data, std::size_t* size, Body body) noexcept {
  try {
    return hand_out(body(), data, size);
  } catch (...) {
    return hand_out(zelto::engine::result_of_exception(), data, size);
  }
}

/// A text as it was handed in. It is looked at when the call begins.
class TextArgument {
public:
  // The text is copied at once, so the caller's memory is not needed later. Of the name only the
  // pointer is kept; callers pass literals. NULL needs a flag of its own, since an empty text also
  // leaves `text_` empty but is allowed.
  TextArgument(const char* name, const char* text) : name_(name), is_missing_(text == nullptr) {
    if (text != nullptr) text_ = SecretText(text);
  }

  const SecretText& get() const {
    // This is no EngineError, so where `answer` catches it the status is ZELTO_UNEXPECTED. A NULL
    // folder for a new engine gives "data_dir: no UTF-8 text".
    if (is_missing_ || !zelto::is_valid_utf8(text_))
      throw std::invalid_argument(std::string(name_) + ": no UTF-8 text");
    return text_;
  }

private:
  const char* name_;
  bool is_missing_;
  SecretText text_;
};

BindingResult encode(const SecretText& answer) {
  return zelto::engine::done(answer.view());
}
BindingResult encode(bool applied) {
  // The length is given because "\0" alone would be measured as an empty text. The answer is one
  // byte, 1 or 0.
  return zelto::engine::done(std::string_view(applied ? "\1" : "\0", 1));
}
BindingResult encode(ByteBlock picture) {
  return {ZELTO_DONE, std::move(picture)};
}

// Waits for the task and passes its end on to the pending call. `encode` is chosen by the task's
// type: text, one byte for a truth value, or the block of a picture.
template <class T>
Awaitable<> deliver(Delivery delivery, Task<T> task) {
  auto outcome = co_await task.join();
  // There is no value to encode after an abnormal end, so nothing arrives from here. The sentence
  // for a stopped call went into `delivery` when it was made.
  if (outcome.ended_abnormally()) co_return;
  try {
    if constexpr (std::is_void_v<T>) {
      std::move(outcome).value();
      delivery.arrive(zelto::engine::done());
    } else {
      delivery.arrive(encode(std::move(outcome).value()));
    }
  } catch (const zelto::EngineError& failure) {
    delivery.arrive(zelto::engine::failed(failure.what()));
  }
}

/// A call whose task `start` begins, out of arguments that it looks at then.
template <class Start>
ZeltoPending* await(ZeltoBinding* binding, const char* sentence_when_stopped, Start start) noexcept {
  // `false` takes over the caller's reference without counting it again. It is used up even when
  // memory runs out and NULL is returned.
  Reference reference(binding, false);
  try {
    // The engine is captured by reference, which holds because ZeltoPending keeps a counted
    // reference beside the call.
    const auto begin = [&engine = binding->engine, sentence_when_stopped,
                        start = std::move(start)](std::shared_ptr<Arrival> arrival) {
      // Arguments are checked inside `start`. If one is refused, the exception leaves before
      // `arrival` has been moved away and before anything is spawned.
      auto task = start(engine);
      Delivery delivery(std::move(arrival), sentence_when_stopped);
      zelto::async::spawn(engine.executor(), deliver(std::move(delivery), std::move(task))).detach("binding");
    };
    return new ZeltoPending{std::move(reference), zelto::engine::PendingCall(begin)};
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace

std::uint32_t zelto_binding_contract_version() {
  return 30;
}
std::uint16_t zelto_binding_new_checksum() {
  return 0xEF75;
}
std::uint16_t zelto_run_command_line_checksum() {
  return 0xC8F6;
}
std::uint16_t zelto_binding_call_checksum() {
  return 0xB116;
}
std::uint16_t zelto_binding_info_checksum() {
  return 0x5197;
}
std::uint16_t zelto_binding_input_checksum() {
  return 0x8D55;
}
std::uint16_t zelto_binding_next_video_checksum() {
  return 0x1833;
}
std::uint16_t zelto_binding_shutdown_checksum() {
  return 0xEF51;
}

// `*engine` is written only once the constructor has succeeded, and then carries one reference
// that belongs to the caller.
std::int32_t zelto_binding_new(const char* data_dir, ZeltoBinding** engine, std::uint8_t** data, std::size_t* size) {
  return answer(data, size, [&] {
    const TextArgument folder("data_dir", data_dir);
    zelto::rtc::outlive_openssl();
    *engine = Reference(new ZeltoBinding(folder.get())).detach();
    return zelto::engine::done();
  });
}

// Returns the same address with the count raised by one: after cloning a single reference, two
// have to be used up before the engine ends.
ZeltoBinding* zelto_binding_clone(ZeltoBinding* engine) {
  return Reference(engine).detach();
}

// Gives back one reference. With a count of two the engine lives on; with one it ends here.
std::int32_t zelto_binding_free(ZeltoBinding* engine, std::uint8_t** data, std::size_t* size) {
  return answer(data, size, [&] {
    release(Reference(engine, false));
    return zelto::engine::done();
  });
}

std::int32_t zelto_binding_info(ZeltoBinding* engine, std::uint8_t** data, std::size_t* size) {
  return answer(data, size, [&] {
    // The record must be complete before the release, which may destroy the engine it is read
    // from.
    BindingResult info = zelto::engine::done(engine->engine.info());
    release(Reference(engine, false));
    return info;
  });
}

ZeltoPending* zelto_binding_call(ZeltoBinding* engine, const char* command, const char* arguments) {
  return await(
      engine, "The engine stopped this command",
      [command = TextArgument("command", command), arguments = TextArgument("args", arguments)](const auto& running) {
        // The command is checked before the arguments, so if both are bad the error names
        // "command".
        std::string name(command.get().view());
        return running.call(std::move(name), arguments.get());
      });
}

ZeltoPending* zelto_binding_input(ZeltoBinding* engine, const char* session, const char* event) {
  return await(engine, "The engine stopped the input",
               [session = TextArgument("session", session), event = TextArgument("event", event)](const auto& running) {
                 const zelto::Uuid id = zelto::engine::parse_session_identifier(session.get());
                 return running.input(id, zelto::engine::parse_input_event(event.get()));
               });
}

ZeltoPending* zelto_binding_next_video(ZeltoBinding* engine, const char* session, std::uint8_t compressed) {
  return await(engine, "The engine stopped the picture",
               [session = TextArgument("session", session), compressed](const auto& running) {
                 const zelto::Uuid id = zelto::engine::parse_session_identifier(session.get());
                 // Only 0 and 1 are accepted; a 2 is refused rather than taken for true.
                 if (compressed > 1) throw std::invalid_argument("compressed: unexpected byte for Boolean");
                 return running.next_video(id, compressed == 1);
               });
}

ZeltoPending* zelto_binding_shutdown(ZeltoBinding* engine) {
  return await(engine, "The engine could not stop cleanly", [](const auto& running) { return running.shutdown(); });
}

bool zelto_pending_poll(ZeltoPending* pending, ZeltoWake wake, void* context) {
  return pending->call.poll({wake, context});
}

std::int32_t zelto_pending_complete(ZeltoPending* pending, std::uint8_t** data, std::size_t* size) {
  return answer(data, size, [&] { return pending->call.complete(); });
}

void zelto_pending_cancel(ZeltoPending* pending) {
  pending->call.cancel();
}

void zelto_pending_free(ZeltoPending* pending) {
  if (pending == nullptr) return;
  // The reference is moved out first so that the engine is still there while the pending call is
  // destroyed. Only then may `release` end it.
  Reference reference = std::move(pending->engine);
  delete pending;
  release(std::move(reference));
}

// False means that no exit code came back, be it because `code` is empty or because something
// threw; `*exit_code` is then left as it was.
bool zelto_run_command_line(int argument_count, char* const* arguments, std::int32_t* exit_code) {
  try {
    const std::vector<std::string_view> texts(arguments, arguments + argument_count);
    const auto code = zelto::engine::run_command_line(texts);
    if (code && exit_code != nullptr) *exit_code = *code;
    return code.has_value();
  } catch (...) {
    return false;
  }
}
