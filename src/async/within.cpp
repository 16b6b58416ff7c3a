#include "async/within.hpp"

#include <boost/asio/error.hpp>
#include <boost/system/system_error.hpp>

namespace zelto::async {

void detail::rethrow_unless_aborted(const std::exception_ptr& exception) {
  if (!exception) return;
  try {
    std::rethrow_exception(exception);
  } catch (const boost::system::system_error& error) {
    if (error.code() != boost::asio::error::operation_aborted) throw;
  }
}

}  // namespace zelto::async
