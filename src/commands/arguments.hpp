#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "base/error.hpp"
#include "base/json.hpp"
#include "base/secret.hpp"
#include "base/uuid.hpp"
#include "session/registration_ref.hpp"
#include "session/requests/decision.hpp"
#include "wire/drawing_message.hpp"

namespace zelto::commands {

/// The argument object of one command. Its text is checked once; each value is decoded when the command asks for it.
class CommandArgs {
public:
  /// The value under the key or, when there is none, under its camel-case spelling; null when that is missing too.
  json::Held find(std::string_view key) const;

  /// Only an optional type accepts null.
  template <class T>
  T get(std::string_view key) const {
    try {
      return find(key).read<T>();
    } catch (const json::Error&) {
      refuse(key);
    }
  }

private:
  friend CommandArgs parse_command_arguments(SecretText text);
  [[noreturn]] static void refuse(std::string_view key);

  SecretText text_;
  std::map<SecretText, json::Held, json::Value::KeyOrder> values_;
};

inline constexpr std::size_t largest_command_arguments = 1'048'576;

/// A blank text is an object without members.
CommandArgs parse_command_arguments(SecretText text);

// One getter for each kind of argument. A value that is missing, null or of another kind ends the command, except that
// the optional ones give nothing for a missing one or null.

inline SecretText arg_text(const CommandArgs& args, std::string_view key) {
  return args.get<SecretText>(key);
}
inline std::optional<SecretText> arg_optional_text(const CommandArgs& args, std::string_view key) {
  return args.get<std::optional<SecretText>>(key);
}
inline bool arg_bool(const CommandArgs& args, std::string_view key) {
  return args.get<bool>(key);
}
inline std::optional<bool> arg_optional_bool(const CommandArgs& args, std::string_view key) {
  return args.get<std::optional<bool>>(key);
}
inline std::uint32_t arg_u32(const CommandArgs& args, std::string_view key) {
  return args.get<std::uint32_t>(key);
}
inline std::optional<std::uint32_t> arg_optional_u32(const CommandArgs& args, std::string_view key) {
  return args.get<std::optional<std::uint32_t>>(key);
}
inline std::uint16_t arg_u16(const CommandArgs& args, std::string_view key) {
  return args.get<std::uint16_t>(key);
}
inline Uuid arg_uuid(const CommandArgs& args, std::string_view key) {
  return args.get<Uuid>(key);
}
inline std::optional<Uuid> arg_optional_uuid(const CommandArgs& args, std::string_view key) {
  return args.get<std::optional<Uuid>>(key);
}
inline std::vector<Uuid> arg_uuid_list(const CommandArgs& args, std::string_view key) {
  return args.get<std::vector<Uuid>>(key);
}
inline std::vector<std::string> arg_text_list(const CommandArgs& args, std::string_view key) {
  return args.get<std::vector<std::string>>(key);
}
inline std::vector<std::uint32_t> arg_u32_list(const CommandArgs& args, std::string_view key) {
  return args.get<std::vector<std::uint32_t>>(key);
}
inline std::optional<session::RegistrationRef> arg_registration_ref(const CommandArgs& args, std::string_view key) {
  return args.get<std::optional<session::RegistrationRef>>(key);
}
inline session::Decision arg_decision(const CommandArgs& args, std::string_view key) {
  return args.get<session::Decision>(key);
}
inline wire::drawing::Message arg_drawing_message(const CommandArgs& args, std::string_view key) {
  return args.get<wire::drawing::Message>(key);
}

}  // namespace zelto::commands
