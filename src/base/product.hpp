#pragma once

#include <string_view>

/// What this build says of itself. Services and peers compare these words, whatever system the engine runs on.
namespace zelto::product {

inline constexpr std::string_view version = "2.2.9";
inline constexpr std::string_view platform = "windows";
inline constexpr std::string_view architecture = "x64";

/// The printer whose pages come out at the other side. Its name takes no blanks.
inline constexpr std::string_view printer_queue = "Zelto_Remote_Printer";
inline constexpr std::string_view printer_description = "Zelto Remote Printer";

}  // namespace zelto::product
