/*
 * Translates the arguments of session commands into calls of the `session` functions. The handlers
 * keep no state and hold no session rules: they read arguments by key and return the awaitable
 * that one such function gives them. None of them is a coroutine, so arguments are read as soon as
 * a handler is called, and an error in reading them comes before the session function is reached.
 */
#include "commands/families.hpp"
#include "session/requests/clipboard_delivery.hpp"
#include "session/requests/colleagues.hpp"
#include "session/requests/drawing_delivery.hpp"
#include "session/requests/invitation_answer.hpp"
#include "session/requests/service_questions.hpp"
#include "session/requests/session_requests.hpp"
#include "session/requests/stop_session.hpp"
#include "session/requests/unattended_sharing.hpp"
#include "session/view/status_snapshot.hpp"

namespace zelto::commands {
namespace {

// Sessions that this computer asks for.

Awaitable<Uuid> remote_request(const EngineCore& core, const CommandArgs& args) {
  // Reading into locals fixes the order: host, password, flag. C++ leaves open in which order the
  // arguments of one call are evaluated, so with several bad values the reported one could vary.
  const std::uint32_t host = arg_u32(args, "host");
  auto password = arg_optional_text(args, "password");
  // A caller that leaves this out asks for an attended session.
  const bool unattended = arg_optional_bool(args, "unattended").value_or(false);
  return session::request_remote_connection(core, host, std::move(password), unattended);
}

Awaitable<> remote_restart(const EngineCore& core, const CommandArgs& args) {
  // Restarting renews a connection, while `remote_reconnect` asks again. The two lead to different
  // session functions although both take just a session id.
  return session::renew_remote_connection(core, arg_uuid(args, "session"));
}

Awaitable<> remote_reconnect(const EngineCore& core, const CommandArgs& args) {
  return session::ask_again(core, arg_uuid(args, "session"));
}

Awaitable<> remote_switch_sides(const EngineCore& core, const CommandArgs& args) {
  return session::request_side_switch(core, arg_uuid(args, "session"));
}

// Sessions that others ask this computer for.

Awaitable<> remote_decide(const EngineCore& core, const CommandArgs& args) {
  return session::decide_invitation(core, arg_decision(args, "decision"));
}

Awaitable<> remote_unattended(const EngineCore& core, const CommandArgs& args) {
  // `source` may be none and is passed on like that, whereas `control` is read as a required flag.
  const auto source = args.get<std::optional<std::string>>("source");
  return session::set_unattended_sharing(core, source, arg_bool(args, "control"));
}

Awaitable<> remote_clipboard(const EngineCore& core, const CommandArgs& args) {
  return session::send_clipboard(core, arg_uuid(args, "session"), arg_bool(args, "push"));
}

Awaitable<bool> remote_draw(const EngineCore& core, const CommandArgs& args) {
  // Read before the message, so a bad session id is noticed before the drawing is looked at.
  const Uuid session = arg_uuid(args, "session");
  return session::send_drawing(core, session, arg_drawing_message(args, "message"));
}

// Their end.

Awaitable<> remote_close(const EngineCore& core, const CommandArgs& args) {
  return session::close_remote_session(core, arg_uuid(args, "session"));
}

Awaitable<> remote_stop_session(const EngineCore& core, const CommandArgs& args) {
  // Goes by the id of a consent, unlike `remote_close`, which takes a session id. The two ids are
  // not interchangeable.
  return session::stop_remote_session(core, arg_uuid(args, "consent"));
}

// Colleagues.

Awaitable<> remote_invite(const EngineCore& core, const CommandArgs& args) {
  const Uuid id = arg_uuid(args, "session");
  // The colleague can be given by user, by device number, or both. Neither is demanded here: what
  // is left out goes on as none, and the choice between them is left to `invite_colleague`.
  const auto user = arg_optional_uuid(args, "user");
  const auto device = arg_optional_u32(args, "device");
  return session::invite_colleague(core, id, user, device, arg_bool(args, "control"));
}

Awaitable<> remote_join(const EngineCore& core, const CommandArgs& args) {
  return session::join_colleague_session(core, arg_uuid(args, "invitation"));
}

Awaitable<> remote_dismiss_invitation(const EngineCore& core, const CommandArgs& args) {
  return session::dismiss_invitation(core, arg_uuid(args, "invitation"));
}

Awaitable<> remote_decide_join(const EngineCore& core, const CommandArgs& args) {
  // The key says "session", but the value is handed on as the id of the request to join.
  const Uuid request = arg_uuid(args, "session");
  // Two separate answers: whether the colleague may join, and whether with control. Both flags are
  // read even when the request is declined, so a caller has to send `control` in either case.
  const bool accept = arg_bool(args, "accept");
  return session::decide_colleague_join(core, request, accept, arg_bool(args, "control"));
}

Awaitable<> remote_remove_colleague(const EngineCore& core, const CommandArgs& args) {
  return session::remove_colleague(core, arg_uuid(args, "session"));
}

// What else the connection service is asked.

Awaitable<> remote_presence(const EngineCore& core, const CommandArgs& args) {
  // These are 32-bit numbers, like the `host` of `remote_request`, and not the ids by which
  // sessions are named.
  return session::query_device_presence(core, arg_u32_list(args, "hosts"));
}

Awaitable<> remote_pairing(const EngineCore& core, const CommandArgs& args) {
  // Works with or without a confirmation; a missing one is passed on as none.
  return session::check_device_pairing(core, arg_optional_uuid(args, "confirmation"));
}

Awaitable<> remote_support_code(const EngineCore& core, const CommandArgs& args) {
  return session::change_support_code(core, arg_bool(args, "required"));
}

Awaitable<> remote_prewarm(const EngineCore& core, const CommandArgs& args) {
  return session::prewarm_transport(core, arg_bool(args, "on"));
}

// Ties the names that callers use to the handlers. `remote_status` has no handler above:
// `build_remote_status` needs nothing but the engine core, so it is entered directly. A new
// handler stays out of reach until it has a line here.
constexpr Command table[] = {
    command<remote_clipboard>("remote_clipboard"),
    command<remote_close>("remote_close"),
    command<remote_decide>("remote_decide"),
    command<remote_decide_join>("remote_decide_join"),
    command<remote_dismiss_invitation>("remote_dismiss_invitation"),
    command<remote_draw>("remote_draw"),
    command<remote_invite>("remote_invite"),
    command<remote_join>("remote_join"),
    command<remote_pairing>("remote_pairing"),
    command<remote_presence>("remote_presence"),
    command<remote_prewarm>("remote_prewarm"),
    command<remote_reconnect>("remote_reconnect"),
    command<remote_remove_colleague>("remote_remove_colleague"),
    command<remote_request>("remote_request"),
    command<remote_restart>("remote_restart"),
    command<session::build_remote_status>("remote_status"),
    command<remote_stop_session>("remote_stop_session"),
    command<remote_support_code>("remote_support_code"),
    command<remote_switch_sides>("remote_switch_sides"),
    command<remote_unattended>("remote_unattended"),
};

}  // namespace

// The one name defined outside the unnamed namespace, through which the handlers above are
// reached.
const CommandFamily session_commands = table;

}  // namespace zelto::commands
