#pragma once

#include <filesystem>
#include <optional>

#include "base/clock.hpp"
#include "base/secret.hpp"
#include "platform/file_handles.hpp"

namespace zelto::features {

/// Takes what people print for the other side from the folder where the printer leaves it. All of this blocks.
class PrintSpoolWatch {
public:
  /// `folder` is platform::print_spool_folder() but for tests.
  explicit PrintSpoolWatch(std::filesystem::path folder) : folder_(std::move(folder)) {}

  /// Deletes what was printed while nobody was there for it.
  void clear_print_spool();

  /// One look at the folder. Gives a document that has lain there unchanged for a while.
  std::optional<SecretBytes> take_spooled_print_job(Instant now = SteadyClock::now());

private:
  struct Candidate {
    platform::SourceFile file;
    Instant first_seen;
  };

  const std::filesystem::path folder_;
  std::optional<Candidate> candidate_;
};

}  // namespace zelto::features
