#include "platform/linux/message_bus.hpp"

#include <fmt/format.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>

namespace zelto::platform {
namespace {

constexpr Duration patience = std::chrono::seconds(2);

std::uint64_t microseconds(Duration duration) {
  return static_cast<std::uint64_t>(std::chrono::ceil<std::chrono::microseconds>(duration).count());
}

}  // namespace

Result<MessageBus> MessageBus::of_desktop_of(uid_t person) {
  return open([person](sd_bus** bus) {
    int result = sd_bus_new(bus);
    if (result >= 0) result = sd_bus_set_address(*bus, fmt::format("unix:path=/run/user/{}/bus", person).c_str());
    if (result >= 0) result = sd_bus_set_bus_client(*bus, 1);
    if (result < 0) return result;
    // The bus lets nobody else in. The library's function would change the whole process and not only this thread.
    constexpr auto same = static_cast<uid_t>(-1);
    const uid_t own = ::geteuid();
    if (::syscall(SYS_setresuid, same, person, same) != 0) return -errno;
    result = sd_bus_start(*bus);
    ::syscall(SYS_setresuid, same, own, same);
    return result;
  });
}

Result<MessageBus> MessageBus::open(const std::function<int(sd_bus**)>& connect) {
  sd_bus* opened = nullptr;
  int result = connect(&opened);
  MessageBus bus(opened);
  if (result < 0) return tl::unexpected(Failure::system_call(-result));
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
