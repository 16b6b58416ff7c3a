#include "host/host_switches.hpp"

#include <algorithm>
#include <utility>

#include "async/blocking.hpp"

namespace zelto::host {
namespace {

constexpr const char* notice = "Zelto Remote · A technician is working on this computer";

std::size_t index_of(HostSwitches::Kind kind) {
  return static_cast<std::size_t>(kind);
}

/// When the system has no thread to give, the caller's has to do: a person must not stay behind a covered screen.
void run_anyway(const std::function<void()>& job) {
  if (!async::run_blocking(job)) job();
}

}  // namespace

void lock_workstation(platform::Seat& seat) {
  require(seat.computer().lock().has_value(), "Windows did not lock the computer");
}

HostSwitches::HostSwitches(std::shared_ptr<platform::Seat> seat, async::Unfinished unfinished)
    : seat_(std::move(seat)),
      unfinished_(std::move(unfinished)),
      slots_{ProtectionSlot([seat = seat_] { return seat->protections().cover_screens(notice); }),
             ProtectionSlot([seat = seat_] { return seat->protections().block_input(); })} {}

void HostSwitches::begin_control() {
  const std::lock_guard lock(mutex_);
  if (live_host_control_count_++ == 0) locks_at_end_ = false;
  if (!work_) work_ = unfinished_.begin();
}

void HostSwitches::end_control() {
  std::unique_lock lock(mutex_);
  if (--live_host_control_count_ > 0) return;
  due_ = undo_at_end_;
  is_wanted_ = {};
  for (Wish& wish : wishes_) wish.on = false;
  lock_is_due_ |= std::exchange(locks_at_end_, false);
  start_work(std::move(lock));
}

unsigned HostSwitches::live_controls() {
  const std::lock_guard lock(mutex_);
  return live_host_control_count_;
}

void HostSwitches::turn(Kind kind, bool on, Report report) {
  std::unique_lock lock(mutex_);
  is_wanted_[index_of(kind)] = on;
  Wish& wish = wishes_[index_of(kind)];
  wish.on = on;
  wish.reports.push_back(std::move(report));
  start_work(std::move(lock));
}

void HostSwitches::renew() {
  std::unique_lock lock(mutex_);
  if (std::ranges::find(is_wanted_, true) == is_wanted_.end()) return;
  for (const Kind kind : {Kind::privacy, Kind::block}) {
    if (is_wanted_[index_of(kind)]) wishes_[index_of(kind)].on = true;
  }
  start_work(std::move(lock));
}

void HostSwitches::lock_when_sessions_end(bool lock) {
  const std::lock_guard guard(mutex_);
  locks_at_end_ = lock;
}

std::vector<std::string> HostSwitches::lasting_actions() {
  const std::lock_guard lock(mutex_);
  std::vector<std::string> actions;
  if (is_wanted_[index_of(Kind::privacy)]) actions.emplace_back("privacy");
  if (is_wanted_[index_of(Kind::block)]) actions.emplace_back("block");
  if (locks_at_end_) actions.emplace_back("lockend");
  return actions;
}

void HostSwitches::run_beside(const std::string& name, std::function<void(platform::Seat&)> action, Report report) {
  std::unique_lock lock(mutex_);
  std::vector<Report>& reports = beside_[name];
  reports.push_back(std::move(report));
  if (reports.size() > 1) return;
  lock.unlock();
  run_anyway([self = shared_from_this(), work = unfinished_.begin(), name, action = std::move(action)] {
    HostActionResult result;
    try {
      action(*self->seat_);
    } catch (const std::exception& failure) {
      result = tl::unexpected(EngineError(failure.what()));
    }
    for (const Report& told : self->end_beside(name)) told(result);
  });
}

std::vector<Report> HostSwitches::end_beside(const std::string& name) {
  const std::lock_guard lock(mutex_);
  return std::move(beside_.extract(name).mapped());
}

void HostSwitches::undo_at_end(std::function<void()> undo) {
  const std::lock_guard lock(mutex_);
  undo_at_end_.push_back(std::move(undo));
}

void HostSwitches::start_work(std::unique_lock<std::mutex> lock) {
  if (std::exchange(is_working_, true)) return;
  lock.unlock();
  run_anyway([self = shared_from_this()] { self->work(); });
}

void HostSwitches::work() {
  while (const Step step = next_step()) {
    try {
      step();
    } catch (const std::exception&) {
      // Nobody is there to hear of it, and the other steps have to be done all the same.
    }
  }
}

/// The drawings go first, since they tell of the session. The desktop is locked before its cover goes: some take more
/// than a second for that, and people would see and use what was hidden from them.
HostSwitches::Step HostSwitches::next_step() {
  const std::lock_guard lock(mutex_);
  if (!due_.empty()) {
    Step step = std::move(due_.front());
    due_.erase(due_.begin());
    return step;
  }
  if (std::exchange(lock_is_due_, false)) return [this] { lock_workstation(*seat_); };
  for (const Kind kind : {Kind::privacy, Kind::block}) {
    if (Wish& wish = wishes_[index_of(kind)]; wish.on) {
      return [this, kind, wish = std::make_shared<Wish>(std::exchange(wish, {}))] { turn_now(kind, std::move(*wish)); };
    }
  }
  is_working_ = false;
  if (live_host_control_count_ == 0) work_ = nullptr;
  return nullptr;
}

void HostSwitches::turn_now(Kind kind, Wish wish) {
  const HostActionResult result = slots_[index_of(kind)].set_protection_thread(*wish.on);
  for (const Report& report : wish.reports) report(result);
}

}  // namespace zelto::host
