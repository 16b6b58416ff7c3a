#pragma once

#include <string>
#include <string_view>

#include "base/bytes.hpp"

namespace zelto::features {

// Documents that people print at a host come out here. All of this blocks, and fails with an `EngineError`.

/// Whether people at this computer can print for a viewer.
bool printer_is_installed();

/// Keeps a document, and gives its place.
std::string store_received_print_job(BytesView document);

/// Takes nothing but what was stored so.
void validate_print_job_path(const std::string& path);

/// Says what became of it: "printed", or "opened" where nothing could be printed.
std::string_view print_received_job(const std::string& path);

void open_received_job(const std::string& path);

}  // namespace zelto::features
