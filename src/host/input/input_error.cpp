#include "host/input/input_error.hpp"

#include <fmt/format.h>

namespace zelto::host {
namespace {

struct SessionErrorText {
  std::string operator()(const NoActiveGrant&) const { return "session has no active input grant"; }
  std::string operator()(const CapacityReached&) const { return "input session capacity reached"; }
  std::string operator()(const InvalidEvent&) const { return "invalid input event"; }
  std::string operator()(const OsInputError& error) const { return os_input_error_text(error); }
  std::string operator()(const ReleasesPending& pending) const {
    return fmt::format("{} input releases remain pending", pending.count);
  }
};

}  // namespace

std::string os_input_error_text(const OsInputError& error) {
  switch (error.kind) {
    case OsInputError::Kind::permission_required:
      return "OS input permission is required";
    case OsInputError::Kind::unsupported:
      return "input event is unsupported";
    case OsInputError::Kind::failed:
      return fmt::format("OS input failed: {}", error.sentence);
  }
  return {};
}

std::string input_session_error_text(const InputSessionError& error) {
  return std::visit(SessionErrorText{}, error);
}

}  // namespace zelto::host
