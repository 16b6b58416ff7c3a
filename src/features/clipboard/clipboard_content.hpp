#pragma once

#include "platform/seat.hpp"
#include "wire/clipboard_payload.hpp"

namespace zelto::features {

// All of these block, and fail with an `EngineError` that says why.

/// What this clipboard holds, in the form that crosses: files, else text, else a picture. Only text when the other
/// computer knows nothing else.
wire::ClipboardPayload read_clipboard_for_transfer(platform::Seat& seat, bool rich);

/// Reads the whole picture once, so that no program gets a damaged one.
void check_picture(const SecretBytes& file, std::string_view damaged, std::string_view too_large);

/// Received files go to a folder of their own, in place of those that came before.
void place_received_clipboard(platform::Seat& seat, wire::ClipboardPayload payload);

}  // namespace zelto::features
