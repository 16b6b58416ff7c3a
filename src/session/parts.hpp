#pragma once

#include <map>
#include <memory>
#include <mutex>

namespace zelto::session {

/// What later rooms hang on something of an earlier one: one object of each class. Usable from every thread.
class Parts {
public:
  /// Made by whoever asks first, from these arguments. A part's constructor asks for no other one.
  template <class Part, class... Arguments>
  std::shared_ptr<Part> part(const Arguments&... arguments) const {
    static constexpr char key = 0;
    const std::lock_guard lock(mutex_);
    std::shared_ptr<void>& found = parts_[&key];
    if (!found) found = std::make_shared<Part>(arguments...);
    return std::static_pointer_cast<Part>(found);
  }

private:
  mutable std::mutex mutex_;
  mutable std::map<const void*, std::shared_ptr<void>> parts_;
};

}  // namespace zelto::session
