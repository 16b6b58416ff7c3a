#pragma once

#include <memory>

#include "engine/zelto_engine.hpp"

/// What an application holds: one reference to the engine.
struct ZeltoEngine {
  std::shared_ptr<zelto::engine::ZeltoEngine> engine;
};
