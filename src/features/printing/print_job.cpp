/*
 * Packs a PDF as a clipboard payload that holds one file with a fixed name, so that print jobs can
 * travel as clipboard transfers do.
 */
#include "features/printing/print_job.hpp"

#include <utility>

#include "base/error.hpp"
#include "wire/clipboard_payload.hpp"

namespace zelto::features {

OutgoingPrintJob prepare_print_job_record(std::uint64_t transaction, SecretBytes document) {
  wire::clipboard::Files files;
  files.files.push_back({"Remote print.pdf", std::move(document)});
  return {transaction,
          ClipboardContent(require(wire::encode_clipboard_payload(files), "The print job cannot be transferred"))};
}

}  // namespace zelto::features
