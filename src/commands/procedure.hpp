#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>
#include <string_view>
#include <tuple>
#include <type_traits>

#include "backend/backend_client.hpp"
#include "commands/asking_person.hpp"
#include "commands/command.hpp"

// Most commands of the administration hand their arguments to one procedure of the data service. Such a command is a
// function that checks its arguments and makes the procedure's out of them, and a line in the table that names both and
// the keys of the arguments, in the order in which they are read:
//
//     Call<bool> rpc_remote_saas_delete_group(Uuid tenant, Uuid group) {
//       return {object({{"tenant", tenant}, {"target", group}}), decode_json_bool};
//     }
//
//     company_command<"saas_delete_group", rpc_remote_saas_delete_group, "tenant", "group">,
namespace zelto::commands {

/// What a procedure gets, and the reader of its answer.
template <class T>
struct Call {
  json::Value arguments;
  backend::Decoder<T> decode;
  std::optional<std::size_t> largest_answer = {};
};

// What such functions take, besides numbers, flags and lists.
using Text = std::string_view;
using OptionalText = std::optional<std::string_view>;
using OptionalId = std::optional<Uuid>;

/// Calls a procedure of the company administration for that person. Throws `SaasError`.
template <class T>
Awaitable<T> ask_company(const AccountAuthorization& person, std::string_view procedure, Call<T> call) {
  return backend::rest_rpc(person.backend, person.access_token, procedure, std::move(call.arguments), call.decode,
                           call.largest_answer);
}

/// Calls a procedure of the device administration. Throws `AdminError`.
template <class T>
Awaitable<T> ask_administration(const AccountAuthorization& person, std::string_view procedure, Call<T> call) {
  return backend::admin_rpc(person.backend, person.access_token, procedure, std::move(call.arguments), call.decode,
                            call.largest_answer);
}

/// A text as an argument of a template.
template <std::size_t N>
struct Key {
  constexpr Key(const char (&text)[N]) { std::ranges::copy(text, characters); }
  constexpr operator std::string_view() const { return {characters, N - 1}; }
  char characters[N];
};

namespace detail {

/// As what an argument is kept while a function looks at it.
template <class T>
struct Kept {
  using type = std::remove_cvref_t<T>;
};
template <>
struct Kept<Text> {
  using type = SecretText;
};
template <>
struct Kept<OptionalText> {
  using type = std::optional<SecretText>;
};

template <auto make>
struct Maker;
template <class T, class... Parameters, Call<T> (*make)(Parameters...)>
struct Maker<make> {
  using Answer = T;

  template <Key... keys>
  static Call<T> call(const CommandArgs& args) {
    // Braces keep the order.
    const std::tuple<typename Kept<Parameters>::type...> values{args.get<typename Kept<Parameters>::type>(keys)...};
    return std::apply(make, values);
  }
};

}  // namespace detail

/// The procedure of "saas_groups" is "remote_saas_groups". Nobody's arguments are looked at before somebody is signed
/// in.
template <Key command, auto make, Key... keys>
Awaitable<typename detail::Maker<make>::Answer> run_company_command(const EngineCore& core, const CommandArgs& args) {
  const auto person = co_await current_account_authorization(core.account);
  const std::string procedure = std::string("remote_").append(command);
  co_return co_await ask_company(person, procedure, detail::Maker<make>::template call<keys...>(args));
}

/// Here the procedure has the command's own name.
template <Key command, auto make, Key... keys>
Awaitable<typename detail::Maker<make>::Answer> run_device_admin_command(const EngineCore& core,
                                                                         const CommandArgs& args) {
  const auto person = co_await current_account_authorization(core.account);
  co_return co_await ask_administration(person, command, detail::Maker<make>::template call<keys...>(args));
}

template <Key name, auto make, Key... keys>
inline constexpr Command company_command = command<run_company_command<name, make, keys...>>(name);

template <Key name, auto make, Key... keys>
inline constexpr Command device_admin_command = command<run_device_admin_command<name, make, keys...>>(name);

}  // namespace zelto::commands
