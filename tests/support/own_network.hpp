#pragma once

namespace zelto::test {

/// Moves the calling thread, and all that it starts, into a network of its own with nothing in it but a loopback. So
/// tests that use the same ports run side by side. Call it before anything starts threads; later calls do nothing.
void enter_own_network();

/// The same for a program that runs alone and can do without. An ordinary container gives none.
void enter_own_network_if_possible();

/// Lets only connections that begin later get anything across. For a network of the test's own.
void cut_present_connections();

}  // namespace zelto::test
