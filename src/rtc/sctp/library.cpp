#include "rtc/sctp/library.hpp"

#include <usrsctp.h>

#include <cstring>

#include "rtc/sctp/checksum.hpp"

namespace zelto::rtc {

SctpLibrary& SctpLibrary::instance() {
  // Never destroyed: the library may be in use until the process is gone.
  static auto* const library = new SctpLibrary;
  return *library;
}

SctpLibrary::SctpLibrary() : clock_(SteadyClock::now()) {
  usrsctp_init_nothreads(0, on_output, nullptr);
  // DTLS has vouched for what arrives, so only the peer needs our checksums, and those are quicker made here.
  usrsctp_enable_crc32c_offload();

  // There is one path, whose addresses never change.
  usrsctp_sysctl_set_sctp_ecn_enable(0);
  usrsctp_sysctl_set_sctp_asconf_enable(0);
  usrsctp_sysctl_set_sctp_auto_asconf(0);
  usrsctp_sysctl_set_sctp_auth_enable(0);

  // Only the path's own time limits end a connection: after a cut this layer is to go on within seconds.
  constexpr std::uint32_t never = 0xffff;
  usrsctp_sysctl_set_sctp_init_rtx_max_default(never);
  usrsctp_sysctl_set_sctp_assoc_rtx_max_default(never);
  usrsctp_sysctl_set_sctp_path_rtx_max_default(never);
  usrsctp_sysctl_set_sctp_rto_initial_default(100);  // taken for the round trip after a lost greeting
  usrsctp_sysctl_set_sctp_init_rto_max_default(2'000);
  usrsctp_sysctl_set_sctp_rto_min_default(200);
  usrsctp_sysctl_set_sctp_rto_max_default(2'000);
  usrsctp_sysctl_set_sctp_delayed_sack_time_default(20);

  usrsctp_sysctl_set_sctp_initial_cwnd(10);
  usrsctp_sysctl_set_sctp_max_burst_default(0);
  usrsctp_sysctl_set_sctp_max_chunks_on_queue(64 * 1024);
}

SctpLibrary::Turn::Turn(const User& user, Instant now) : lock_(instance().mutex_) {
  instance().visitor_ = &user;
  instance().move_clock(now);
}

SctpLibrary::Turn::~Turn() {
  instance().visitor_ = nullptr;
}

/// The library counts whole milliseconds. A time slightly in the past comes from a thread that had to wait for its
/// turn.
void SctpLibrary::move_clock(Instant now) {
  using std::chrono::milliseconds;
  const auto passed = std::chrono::duration_cast<milliseconds>(now - clock_);
  if (passed < std::chrono::seconds(-1)) clock_ = now;
  if (passed <= milliseconds(0)) return;
  clock_ += passed;
  usrsctp_handle_timers(static_cast<std::uint32_t>(passed.count()));
}

void* SctpLibrary::enter(User& user) {
  SctpLibrary& library = instance();
  void* const address = reinterpret_cast<void*>(++library.last_address_);
  library.users_[address] = &user;
  usrsctp_register_address(address);
  return address;
}

void SctpLibrary::leave(void* address) {
  usrsctp_deregister_address(address);
  instance().users_.erase(address);
}

int SctpLibrary::on_output(void* address, void* packet, std::size_t size, std::uint8_t, std::uint8_t) {
  constexpr std::size_t checksum_offset = 8;
  SctpLibrary& library = instance();
  const auto user = library.users_.find(address);
  if (user == library.users_.end() || size < checksum_offset + sizeof(std::uint32_t)) return 0;
  auto* const bytes = static_cast<std::uint8_t*>(packet);
  const std::uint32_t checksum = crc32c({bytes, size});
  for (int i = 0; i < 4; ++i) bytes[checksum_offset + i] = static_cast<std::uint8_t>(checksum >> (8 * i));
  user->second->on_output({bytes, size}, user->second == library.visitor_);
  return 0;
}

}  // namespace zelto::rtc
