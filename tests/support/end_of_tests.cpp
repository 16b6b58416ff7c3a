#include <gtest/gtest.h>

#include "async/end_of_process.hpp"

namespace zelto::test {
namespace {

/// What a test dropped may still be on its way out on another thread. Without this, the search for leaks finds it.
class EndOfTests : public testing::Environment {
public:
  void TearDown() override { async::end_all_work(std::chrono::seconds(10)); }
};

[[maybe_unused]] const testing::Environment* const end_of_tests = testing::AddGlobalTestEnvironment(new EndOfTests);

}  // namespace
}  // namespace zelto::test
