#include "helper/sas_policy.hpp"

#include <filesystem>

#include "base/text.hpp"
#include "helper/protected_files.hpp"
#include "platform/files.hpp"
#include "platform/folders.hpp"

namespace zelto::helper {
namespace {

/// "1" lets services send it, "3" lets others send it, too.
constexpr const char* policy_file = "/etc/zelto-remote/SoftwareSASGeneration";

/// Exists when the policy is this program's.
std::filesystem::path own_mark() {
  return platform::program_data_folder() / "sas-policy-set";
}

}  // namespace

bool software_sas_allowed() try {
  const auto content = platform::read_file(policy_file, 16);
  const std::string_view value = content ? trim(as_text(*content)) : "";
  return value == "1" || value == "3";
} catch (const platform::FileError&) {
  return false;
}

void enable_software_sas_policy() try {
  if (std::filesystem::exists(policy_file)) return;
  // The mark comes first: a policy without one stays for good.
  if (!publish_file(own_mark(), "1")) return;
  platform::create_common_folder(std::filesystem::path(policy_file).parent_path());
  platform::create_file_once(policy_file, as_bytes("1"));
} catch (const std::exception&) {
  // The computer can be reached all the same.
}

void undo_software_sas_policy() try {
  if (!std::filesystem::exists(own_mark())) return;
  // Whoever has forbidden it since then is not overruled.
  const auto content = platform::read_file(policy_file, 16);
  if (content && trim(as_text(*content)) == "1") platform::remove_file(policy_file);
  platform::remove_file(own_mark());
} catch (const std::exception&) {
  // The next removal tries again.
}

}  // namespace zelto::helper
