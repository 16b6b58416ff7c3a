#pragma once

#include "base/clock.hpp"

namespace zelto::async {

/// To be called by the process that does the work. Another one that is forked from it has none of its threads, but
/// perhaps their locks: there all work has ended.
void note_process_of_work();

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
