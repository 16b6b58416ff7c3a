#pragma once

#include <cstdint>
#include <string_view>

#include "base/secret.hpp"
#include "features/clipboard/clipboard_transfer.hpp"

namespace zelto::features {

/// The largest document that crosses, with room for what is sent around it.
inline constexpr std::size_t largest_print_job = wire::max_clipboard_size - 4096;

inline bool is_pdf(BytesView document) {
  return as_text(document).starts_with("%PDF");
}

/// A document on its way to the viewer.
struct OutgoingPrintJob {
  std::uint64_t transaction;
  ClipboardContent content;
};

/// Throws an `EngineError` for what no viewer would take.
OutgoingPrintJob prepare_print_job_record(std::uint64_t transaction, SecretBytes document);

}  // namespace zelto::features
