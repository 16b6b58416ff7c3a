#pragma once

#include <boost/asio/ip/tcp.hpp>

#include "async/awaitable.hpp"
#include "async/queue.hpp"
#include "base/secret.hpp"

namespace zelto::account {

/// Listens at 127.0.0.1, at a port that the system chooses.
boost::asio::ip::tcp::acceptor open_private_listener(const async::Executor& executor);

/// Answers the browser for one sign-in, which has that state, and hands on the code that it brings. Everything that is
/// not exactly this gets the same refusal. Ends only with a failure: when there were too many requests.
async::Awaitable<> accept_sign_in_callbacks(boost::asio::ip::tcp::acceptor listener, SecretText state,
                                            async::QueueSender<SecretText> codes);

}  // namespace zelto::account
