#include "platform/persons_files.hpp"

#include <grp.h>
#include <pwd.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "base/error.hpp"
#include "platform/console.hpp"
#include "platform/linux/login_session.hpp"

namespace zelto::platform {
namespace {

constexpr const char* nobody = "The person at this computer is unknown";

/// Of this thread only: the library's function would change them for the whole process.
bool set_groups(const std::vector<gid_t>& groups) {
  return ::syscall(SYS_setgroups, groups.size(), groups.data()) == 0;
}

std::vector<gid_t> groups_of_thread() {
  std::vector<gid_t> groups(static_cast<std::size_t>(std::max(::getgroups(0, nullptr), 0)));
  groups.resize(static_cast<std::size_t>(std::max(::getgroups(static_cast<int>(groups.size()), groups.data()), 0)));
  return groups;
}

std::vector<gid_t> groups_of(const passwd& person) {
  std::vector<gid_t> groups(64);
  int count = static_cast<int>(groups.size());
  while (::getgrouplist(person.pw_name, person.pw_gid, groups.data(), &count) < 0) {
    groups.resize(static_cast<std::size_t>(count));
  }
  groups.resize(static_cast<std::size_t>(count));
  return groups;
}

/// Whoever has the screen on which this process is.
std::uint32_t person_in_front() {
  const char* const display = std::getenv("DISPLAY");
  const auto console = present_console();
  require(console && display != nullptr && x11_server_number(display) == std::to_string(console->number), nobody);
  return require(console->account, nobody);
}

}  // namespace

struct PersonsFiles::Own {
  std::uint32_t account = 0;
  std::filesystem::path home;
  std::vector<gid_t> groups = groups_of_thread();
  ~Own() {
    ::setfsuid(::geteuid());
    ::setfsgid(::getegid());
    set_groups(groups);
  }
};

PersonsFiles::PersonsFiles() {
  std::vector<char> buffer(16'384);
  passwd entry{};
  passwd* person = nullptr;
  ::getpwuid_r(person_in_front(), &entry, buffer.data(), buffer.size(), &person);
  require(person != nullptr, nobody);
  const std::vector<gid_t> groups = groups_of(*person);
  own_ = std::make_unique<const Own>(person->pw_uid, person->pw_dir);
  require(set_groups(groups), nobody);
  ::setfsgid(person->pw_gid);
  ::setfsuid(person->pw_uid);
  // They tell nothing but what was set before.
  require(::setfsgid(static_cast<gid_t>(-1)) == static_cast<int>(person->pw_gid) &&
              ::setfsuid(static_cast<uid_t>(-1)) == static_cast<int>(person->pw_uid),
          nobody);
}

PersonsFiles::~PersonsFiles() = default;

std::uint32_t PersonsFiles::account() const {
  return own_->account;
}

const std::filesystem::path& PersonsFiles::home() const {
  return own_->home;
}

}  // namespace zelto::platform
