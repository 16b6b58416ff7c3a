#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "async/cell.hpp"
#include "media/session_mirror.hpp"

namespace zelto::peer {

/// Where colleagues watch the session of a technician. It is the same one for all connections of that session, which
/// publish there one at a time: the newest. A part of the session.
class MirrorTurns {
public:
  /// A connection's place in the line, until it goes.
  class Place {
  public:
    Place(std::shared_ptr<MirrorTurns> line, std::uint64_t number) : line_(std::move(line)), number_(number) {}
    ~Place() { line_->leave(number_); }
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

    std::uint64_t number() const { return number_; }

  private:
    std::shared_ptr<MirrorTurns> line_;
    std::uint64_t number_;
  };
  static std::unique_ptr<Place> enter(const std::shared_ptr<MirrorTurns>& line);

  /// The number of the place whose turn it is.
  async::CellReader<std::uint64_t> turns() const { return turn_.values(); }

  /// The mirror, made anew in `mirrors` when the session has none yet.
  std::shared_ptr<media::SessionMirror> mirror(media::SessionMirrors& mirrors);

  /// The session has ended, and so it has for those who watch.
  void close();

private:
  void leave(std::uint64_t number);

  std::mutex mutex_;
  std::shared_ptr<media::SessionMirror> mirror_;
  std::vector<std::uint64_t> line_;
  std::uint64_t last_number_ = 0;
  async::Cell<std::uint64_t> turn_;
};

}  // namespace zelto::peer
