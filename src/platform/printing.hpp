#pragma once

#include <filesystem>
#include <string_view>

namespace zelto::platform {

// The printers of this computer. All of this blocks.

/// Whether programs here can print on that queue.
bool has_printer(std::string_view queue);

/// Prints a document where this person usually prints. False when that fails, or would print it on the queue `never`.
bool print_document(const std::filesystem::path& document, std::string_view never);

/// Shows a document in the person's program for it. False when there is none.
bool open_document(const std::filesystem::path& document);

}  // namespace zelto::platform
