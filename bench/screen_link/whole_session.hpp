#pragma once

#include <functional>
#include <string>

#include "support/signed_in_computer.hpp"

namespace zelto::screen_link {

// A session between two whole applications, whose host shows a `MovingScreen`. All throw an `EngineError`.

void tell(const std::string& news);

/// One person asks for a session and the other agrees to everything. Gives its id, and tells how long the first picture
/// took.
std::string begin_session(test::SignedInComputer& host, test::SignedInComputer& viewer);

test::EngineProcess::Picture next_picture(test::EngineProcess& viewer, const std::string& session,
                                          bool compressed = false);

/// What the viewer saw in some time.
struct Watched {
  double pictures = 0;  // a second
  Duration delay{};     // behind the screen
  Duration longest_gap{};
};

/// Calls `at_picture` each time that one has come.
Watched watch(
    test::EngineProcess& viewer, const std::string& session, Duration time,
    const std::function<void()>& at_picture = [] {});

}  // namespace zelto::screen_link
