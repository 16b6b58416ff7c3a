#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>

namespace zelto::platform {

/// For a service that does something on behalf of the person in front of its screen: as long as this lives, the calling
/// thread opens only those files that the person may open. Throws an `EngineError` when nobody can be told to be there.
class PersonsFiles {
public:
  PersonsFiles();
  ~PersonsFiles();
  PersonsFiles(const PersonsFiles&) = delete;
  PersonsFiles& operator=(const PersonsFiles&) = delete;

  std::uint32_t account() const;
  const std::filesystem::path& home() const;

private:
  struct Own;
  std::unique_ptr<const Own> own_;
};

}  // namespace zelto::platform
