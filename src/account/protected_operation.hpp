#pragma once

#include <vector>

#include "async/stop_flag.hpp"

namespace zelto::account {

/// Something that is done for the signed-in person. Its flag is raised when the sign-in ends or the workspace changes.
struct ProtectedOperation {
  enum class Kind {
    request,  // few at a time, so that none is forgotten
    session,  // as many as there are sessions
  };

  async::StopFlag stop;
  Kind kind = Kind::request;
};

/// The operations that run now. One that has ended disappears by itself.
using ProtectedOperations = std::vector<ProtectedOperation>;

void register_account_operation(ProtectedOperations& operations, const ProtectedOperation& operation);

/// Ends them all and empties the list.
void cancel_account_operations(ProtectedOperations& operations);

}  // namespace zelto::account
