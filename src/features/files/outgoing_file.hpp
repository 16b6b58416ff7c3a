#pragma once

#include <cstdint>
#include <string>

#include "base/secret.hpp"
#include "platform/file_handles.hpp"

namespace zelto::features {

/// A file that the person chose to send. All of this blocks, and fails with an `EngineError`.
class OutgoingFile {
public:
  explicit OutgoingFile(const std::string& path);

  const std::string& name() const { return name_; }
  std::uint64_t size() const { return source_.size(); }

  /// The bytes from this position on, as many as one record takes. What was read belongs to the file as it was chosen.
  const SecretBytes& read_chunk(std::uint64_t position);

  void check_unchanged() const;

private:
  std::string name_;
  platform::SourceFile source_;
  SecretBytes chunk_;
};

}  // namespace zelto::features
