#include <cstdlib>

#include "wire/device_ticket.hpp"
#include "wire/drawing_message.hpp"
#include "wire/signal.hpp"
#include "wire/signin_settings.hpp"

namespace {

template <class Record>
void read_and_write(zelto::BytesView text) {
  const auto record = zelto::json::try_read<Record>(text);
  if (record && zelto::json::read<Record>(zelto::json::write(*record)) != *record) std::abort();
}

}  // namespace

/// The records that also arrive on their own: from the identity authority, the application and a file.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  read_and_write<zelto::wire::DeviceTicket>({data, size});
  read_and_write<zelto::wire::drawing::Message>({data, size});
  read_and_write<zelto::wire::Signal>({data, size});
  read_and_write<zelto::wire::SigninSettings>({data, size});
  return 0;
}
