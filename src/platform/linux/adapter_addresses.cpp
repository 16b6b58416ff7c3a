#include <ifaddrs.h>
#include <net/if_arp.h>
#include <netpacket/packet.h>

#include <algorithm>
#include <memory>

#include "platform/mac_address.hpp"

namespace zelto::platform {

std::vector<MacAddress> adapter_addresses() {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return {};
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owned(list, &freeifaddrs);
  std::vector<MacAddress> found;
  for (const ifaddrs* entry = list; entry != nullptr; entry = entry->ifa_next) {
    if (entry->ifa_addr == nullptr || entry->ifa_addr->sa_family != AF_PACKET) continue;
    const auto& link = reinterpret_cast<const sockaddr_ll&>(*entry->ifa_addr);
    MacAddress address;
    if (link.sll_hatype != ARPHRD_ETHER || link.sll_halen != address.size()) continue;
    std::copy_n(link.sll_addr, address.size(), address.begin());
    found.push_back(address);
  }
  return found;
}

}  // namespace zelto::platform
