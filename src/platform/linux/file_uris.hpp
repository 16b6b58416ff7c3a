#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelto::platform {

/// The form in which programs name files to each other: "file:///home/pia/a%20b.txt".
std::string uri_of_file(const std::filesystem::path& file);

/// Nothing when one of the lines names something else than a file of this computer.
std::optional<std::vector<std::filesystem::path>> files_of_uri_list(std::string_view list);

}  // namespace zelto::platform
