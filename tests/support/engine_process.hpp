#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.hpp"
#include "base/clock.hpp"
#include "base/json.hpp"

namespace zelto::test {

/// A computer with an application on it: a process with one engine, which has a home and perhaps a screen of its own.
/// It ends with this object, or when this process ends. Used by one thread at a time.
class EngineProcess {
public:
  /// `display` is the X server that it has in front of it.
  explicit EngineProcess(std::filesystem::path home, const std::string& display = "");
  ~EngineProcess();
  EngineProcess(const EngineProcess&) = delete;
  EngineProcess& operator=(const EngineProcess&) = delete;

  /// The result of a command. Throws an `EngineError` with the sentence when it fails.
  json::Value call(std::string_view command, const json::Value& arguments = json::object({}));

  /// Whether the other computer took the event.
  bool input(std::string_view session, const json::Value& event);

  /// Both begin something that goes on beside what is asked for next. One thing at a time, until `finish`, which throws
  /// an `EngineError` with the sentence when it failed.
  void begin_call(std::string_view command, const json::Value& arguments);
  void begin_input(std::string_view session, const json::Value& event);
  bool is_busy();
  void finish();

  struct Picture {
    BytesView record;  // good until the next one is asked for
    Instant when;      // the application got it
  };
  /// The next picture of a session. Nothing when none came in time.
  std::optional<Picture> next_picture(std::string_view session, Duration patience = std::chrono::seconds(10),
                                      bool compressed = false);

  /// Ends it as a person does who quits. False when that failed.
  bool quit();

  /// Returns from `main` with the engine still there.
  void return_from_main();

  pid_t id() const { return process_; }

  /// What it holds now: kilobytes of memory, and open files.
  std::size_t memory() const;
  std::size_t open_files() const;

private:
  std::string ask(const std::string& line);

  pid_t process_ = 0;
  int input_ = -1;
  int output_ = -1;
  std::string unread_;
  const std::uint8_t* pictures_ = nullptr;
};

}  // namespace zelto::test
