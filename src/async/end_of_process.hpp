#pragma once

#include "base/clock.hpp"

namespace zelto::async {

/// Ends every task and every blocking job of the process for good, and waits until they have unwound, but not beyond
/// the limit. For the moment before something goes on which they stand. Whatever is asked of a runtime afterwards ends
/// abnormally at once.
void end_all_work(Duration limit);

bool has_all_work_ended();

namespace detail {

void end_all_runtimes(Instant deadline);
void end_blocking_pool(Instant deadline);

}  // namespace detail
}  // namespace zelto::async
