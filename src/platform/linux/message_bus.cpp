#include "platform/linux/message_bus.hpp"

#include <chrono>

namespace zelto::platform {
namespace {

constexpr Duration patience = std::chrono::seconds(2);

std::uint64_t microseconds(Duration duration) {
  return static_cast<std::uint64_t>(std::chrono::ceil<std::chrono::microseconds>(duration).count());
}

}  // namespace

Result<MessageBus> MessageBus::open(int (*connect)(sd_bus**)) {
  sd_bus* opened = nullptr;
  int result = connect(&opened);
  if (result < 0) return tl::unexpected(Failure::system_call(-result));
  MessageBus bus(opened);
  sd_bus_set_method_call_timeout(opened, microseconds(patience));
  // The first call would wait for the greeting of the bus without any limit.
  const Instant end = SteadyClock::now() + patience;
  while (sd_bus_is_ready(opened) == 0) {
    result = sd_bus_process(opened, nullptr);
    const Duration left = end - SteadyClock::now();
    if (result == 0 && left > Duration::zero()) result = sd_bus_wait(opened, microseconds(left));
    if (result < 0) return tl::unexpected(Failure::system_call(-result));
    if (left <= Duration::zero()) return tl::unexpected(Failure::timed_out());
  }
  return bus;
}

Result<BusMessage> MessageBus::send(sd_bus_message& message) const {
  sd_bus_message_set_auto_start(&message, 0);
  sd_bus_message* reply = nullptr;
  const int result = sd_bus_call(bus_.get(), &message, 0, nullptr, &reply);
  if (result < 0) return tl::unexpected(Failure::system_call(-result));
  return BusMessage(reply);
}

void MessageBus::tell(const BusObject& object, const char* method) const {
  sd_bus_message* made = nullptr;
  sd_bus_message_new_method_call(bus_.get(), &made, object.service, object.path, object.interface, method);
  const BusMessage message(made);
  if (made == nullptr || sd_bus_message_set_expect_reply(made, 0) < 0) return;
  sd_bus_message_set_auto_start(made, 0);
  sd_bus_send(bus_.get(), made, nullptr);
}

Result<bool> MessageBus::flag(const BusObject& object, const char* name) const {
  const auto reply =
      call({object.service, object.path, "org.freedesktop.DBus.Properties"}, "Get", "ss", object.interface, name);
  if (!reply) return tl::unexpected(reply.error());
  int value = 0;
  const int result = sd_bus_message_read(reply->get(), "v", "b", &value);
  if (result < 0) return tl::unexpected(Failure::system_call(-result));
  return value != 0;
}

}  // namespace zelto::platform
