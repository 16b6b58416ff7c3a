#pragma once

#include "session/live_connection.hpp"
#include "wire/clipboard_record.hpp"

namespace zelto::features {

/// Whether everything crossed in time. What is late is given up; the other side does the same.
async::Awaitable<bool> send_clipboard_transfer(const session::LiveConnection& connection, std::uint64_t transaction,
                                               const SecretBytes& content);

async::Awaitable<> send_clipboard_record(const session::LiveConnection& connection,
                                         const wire::ClipboardRecord& record);

}  // namespace zelto::features
