#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <utility>

#include "support/test_home.hpp"
#include "zelto_core.h"

namespace zelto::test {

/// What a function stored at the address of a text.
class Text {
public:
  ~Text() { zelto_string_free(text_); }
  char** operator&() { return &text_; }
  std::string get() const { return text_ == nullptr ? "" : text_; }

private:
  char* text_ = nullptr;
};

/// An application with one engine, at home in a folder of its own.
class Interface : public TestHome {
protected:
  Interface() {
    Text error;
    EXPECT_EQ(zelto_engine_new(folder_.c_str(), &engine_, &error), 0) << error.get();
  }
  explicit Interface(ZeltoEngine* engine) : engine_(engine) {}
  ~Interface() override { zelto_engine_free(engine_); }

  /// The return code and the text that came with it.
  using Result = std::pair<int, std::string>;

  Result call(const char* command, const char* arguments = nullptr) const {
    Text text;
    const int code = zelto_engine_call(engine_, command, arguments, &text);
    return {code, text.get()};
  }

  Result input(const char* to, const char* event) const {
    Text error;
    bool applied = true;
    const int code = zelto_engine_input(engine_, to, event, &applied, &error);
    return {code, code == 0 ? (applied ? "applied" : "not applied") : error.get()};
  }

  const std::filesystem::path folder_ = home_ / "data";
  ZeltoEngine* engine_ = nullptr;
};

}  // namespace zelto::test
