/*
 * Keeps the list of operations that must stop when the sign-in ends or the workspace changes.
 * Registering first clears out the ended ones and then adds the new one; cancelling raises every
 * flag in the list.
 */
#include "account/protected_operation.hpp"

#include <algorithm>
#include <utility>

#include "base/error.hpp"

namespace zelto::account {

using Kind = ProtectedOperation::Kind;

void register_account_operation(ProtectedOperations& operations, const ProtectedOperation& operation) {
  constexpr std::ptrdiff_t most_requests = 16;
  // An operation has ended when its flag is raised or only the list still holds it. Clearing these
  // first frees their places under the limit.
  std::erase_if(operations,
                [](const ProtectedOperation& each) { return each.stop.is_raised() || !each.stop.has_other_holders(); });
  // Comes before the limit, so registering the same flag again succeeds even when 16 requests are
  // running.
  if (std::ranges::count(operations, operation.stop, &ProtectedOperation::stop) > 0) return;
  require(operation.kind == Kind::session ||
              std::ranges::count(operations, Kind::request, &ProtectedOperation::kind) < most_requests,
          "Too many protected account operations");
  operations.push_back(operation);
}

void cancel_account_operations(ProtectedOperations& operations) {
  // The list is already empty when the first flag is raised.
  for (const ProtectedOperation& each : std::exchange(operations, {})) each.stop.raise();
}

}  // namespace zelto::account
