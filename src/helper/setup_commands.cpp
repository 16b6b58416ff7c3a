#include "base/error.hpp"
#include "helper/commands.hpp"

namespace zelto::helper {
namespace {

[[noreturn]] void refuse() {
  throw EngineError("This version of Zelto Remote can't do that yet");
}

}  // namespace

void install_signin_access(const Parameter&) {
  refuse();
}

void provision_signin_identity(const Parameter&) {
  refuse();
}

void enroll_signin_access(const Parameter&) {
  refuse();
}

void update_signin_access(const Parameter&) {
  refuse();
}

void remove_signin_access(const Parameter&) {
  refuse();
}

void refuse_signin_command(const Parameter&) {
  throw EngineError("Unknown sign-in screen command");
}

void install_printer(const Parameter&) {
  refuse();
}

void remove_printer(const Parameter&) {
  refuse();
}

}  // namespace zelto::helper
