#pragma once

#include <concepts>
#include <span>
#include <string_view>
#include <type_traits>

#include "async/awaitable.hpp"
#include "base/json.hpp"
#include "commands/arguments.hpp"
#include "session/engine_core.hpp"

// A family of commands is one source file: a function for each command, and a table of their names.
//
//     std::string this_computer_name(const CommandArgs& args) { ... }
//
//     Awaitable<> account_workspace(const EngineCore& core, const CommandArgs& args) {
//       require(co_await engine_is_offline(core), "Go offline before ...");
//       co_await switch_account_workspace(core.account, arg_bool(args, "personal"));
//     }
//
//     constexpr Command table[] = {
//         command<this_computer_name>("this_computer_name"),
//         command<account_workspace>("account_workspace"),
//     };
//     const CommandFamily device_commands = table;
//
// The function takes the core, the arguments, both or neither, and may wait. What it returns is the answer: any type
// that can be written as JSON, or nothing for null. An `EngineError` is the answer of a command that fails. The order
// of the steps is part of what the application sees: a function reads each argument where its turn comes.
//
// docs/commands.md describes each command for application developers, with an example from a running engine.
namespace zelto::commands {

using async::Awaitable;
using session::EngineCore;

struct Command {
  std::string_view name;
  Awaitable<SecretText> (*run)(const EngineCore& core, const CommandArgs& args);
};

using CommandFamily = std::span<const Command>;

namespace detail {

template <auto function>
auto invoke(const EngineCore& core, const CommandArgs& args) {
  using Function = decltype(function);
  if constexpr (std::invocable<Function, const EngineCore&, const CommandArgs&>) {
    return function(core, args);
  } else if constexpr (std::invocable<Function, const EngineCore&>) {
    return function(core);
  } else if constexpr (std::invocable<Function, const CommandArgs&>) {
    return function(args);
  } else {
    return function();
  }
}

template <class T>
struct Result {
  using type = T;
  static constexpr bool is_awaited = false;
};
template <class T>
struct Result<Awaitable<T>> {
  using type = T;
  static constexpr bool is_awaited = true;
};

template <auto function>
Awaitable<SecretText> run(const EngineCore& core, const CommandArgs& args) {
  using Answer = Result<decltype(invoke<function>(core, args))>;
  constexpr bool has_value = !std::is_void_v<typename Answer::type>;
  if constexpr (Answer::is_awaited && has_value) {
    co_return json::write(co_await invoke<function>(core, args));
  } else if constexpr (has_value) {
    co_return json::write(invoke<function>(core, args));
  } else {
    if constexpr (Answer::is_awaited) {
      co_await invoke<function>(core, args);
    } else {
      invoke<function>(core, args);
    }
    co_return SecretText("null");
  }
}

}  // namespace detail

template <auto function>
constexpr Command command(std::string_view name) {
  return {name, detail::run<function>};
}

}  // namespace zelto::commands
