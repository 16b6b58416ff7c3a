#pragma once

#include <sys/types.h>
#include <systemd/sd-bus.h>

#include <functional>
#include <memory>

#include "base/clock.hpp"
#include "platform/failure.hpp"

namespace zelto::platform {

struct Unreference {
  // Without a flush, which waits for ever for a bus that hangs: what was sent has left already.
  void operator()(sd_bus* bus) const { sd_bus_close_unref(bus); }
  void operator()(sd_bus_message* message) const { sd_bus_message_unref(message); }
};
using BusMessage = std::unique_ptr<sd_bus_message, Unreference>;

/// A program on a message bus that offers something, and the object that does it.
struct BusObject {
  const char* service;
  const char* path;
  const char* interface;
};

/// A connection to the bus of the computer or of the person's desktop. Used by one thread, and never waits longer than
/// two seconds for anybody.
class MessageBus {
public:
  static Result<MessageBus> of_computer() { return open(sd_bus_open_system); }
  static Result<MessageBus> of_desktop() { return open(sd_bus_open_user); }
  /// Of another person's desktop, which only takes a program with the rights of the system there.
  static Result<MessageBus> of_desktop_of(uid_t person);

  /// Calls a method with arguments of the types that `types` names, as in `sd_bus_call_method`. Starts no service.
  template <class... Arguments>
  Result<BusMessage> call(const BusObject& object, const char* method, const char* types,
                          Arguments... arguments) const {
    sd_bus_message* made = nullptr;
    int result =
        sd_bus_message_new_method_call(bus_.get(), &made, object.service, object.path, object.interface, method);
    const BusMessage message(made);
    if (result >= 0) result = sd_bus_message_append(made, types, arguments...);
    if (result < 0) return tl::unexpected(Failure::system_call(-result));
    return send(*made);
  }

  /// Calls a method without arguments, and waits for no answer: some programs never give one.
  void tell(const BusObject& object, const char* method) const;

  /// A property that is a flag.
  Result<bool> flag(const BusObject& object, const char* name) const;

private:
  explicit MessageBus(sd_bus* bus) : bus_(bus) {}
  static Result<MessageBus> open(const std::function<int(sd_bus**)>& connect);
  Result<BusMessage> send(sd_bus_message& message) const;

  std::unique_ptr<sd_bus, Unreference> bus_;
};

}  // namespace zelto::platform
