#pragma once

#include "async/worker.hpp"

namespace zelto::commands {

using async::on_worker;

}  // namespace zelto::commands
