#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "async/cell.hpp"

namespace zelto::session {

/// The connections of a session that could do something which only one of them may do at a time: the newest. When it
/// goes, it is the turn of the one before.
class ConnectionTurns {
public:
  /// A connection's place in the line, until it goes.
  class Place {
  public:
    Place(std::shared_ptr<ConnectionTurns> line, std::uint64_t number) : line_(std::move(line)), number_(number) {}
    ~Place() { line_->leave(number_); }
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

    std::uint64_t number() const { return number_; }

  private:
    std::shared_ptr<ConnectionTurns> line_;
    std::uint64_t number_;
  };
  static std::unique_ptr<Place> enter(const std::shared_ptr<ConnectionTurns>& line);

  /// The number of the place whose turn it is.
  async::CellReader<std::uint64_t> turns() const { return turn_.values(); }
  std::uint64_t turn() const { return turn_.get(); }

private:
  void leave(std::uint64_t number);

  std::mutex mutex_;
  std::vector<std::uint64_t> line_;
  std::uint64_t last_number_ = 0;
  async::Cell<std::uint64_t> turn_;
};

}  // namespace zelto::session
