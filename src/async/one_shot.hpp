#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <variant>

#include "async/race.hpp"

namespace zelto::async {

namespace detail {

template <class T>
struct OneShotState {
  std::mutex mutex;
  std::optional<T> answer;
  bool replier_gone = false;
  bool asker_gone = false;
  WatchList watchers;
};

}  // namespace detail

/// The end of a question that owes an answer. Dropping it unanswered is seen by the asker.
template <class T>
class Reply {
public:
  using value_type = std::monostate;

  Reply() = default;
  explicit Reply(std::shared_ptr<detail::OneShotState<T>> state) : state_(std::move(state)) {}
  Reply(Reply&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
  Reply& operator=(Reply&& other) noexcept {
    if (this != &other) {
      drop();
      state_ = std::exchange(other.state_, nullptr);
    }
    return *this;
  }
  ~Reply() { drop(); }

  explicit operator bool() const { return state_ != nullptr; }

  /// Answers, once. False when nobody waits for the answer any more.
  bool send(T answer) {
    const auto state = std::exchange(state_, nullptr);
    bool heard = false;
    if (state) {
      const std::lock_guard lock(state->mutex);
      state->replier_gone = true;
      heard = !state->asker_gone;
      if (heard) state->answer.emplace(std::move(answer));
    }
    if (state) state->watchers.wake_all();
    return heard;
  }

  bool is_wanted() const {
    const std::lock_guard lock(state_->mutex);
    return !state_->asker_gone;
  }

  /// As a source a reply is ready when the asker is gone.
  std::optional<std::monostate> try_take() { return is_wanted() ? std::nullopt : std::optional(std::monostate{}); }
  WatchList* watchers() { return &state_->watchers; }

private:
  void drop() {
    const auto state = std::exchange(state_, nullptr);
    if (!state) return;
    {
      const std::lock_guard lock(state->mutex);
      state->replier_gone = true;
    }
    state->watchers.wake_all();
  }

  std::shared_ptr<detail::OneShotState<T>> state_;
};

/// The end that waits for an answer: a source of the answer, or of nothing when it was dropped unanswered.
template <class T>
class Answer {
public:
  using value_type = std::optional<T>;

  Answer() = default;
  explicit Answer(std::shared_ptr<detail::OneShotState<T>> state) : state_(std::move(state)) {}
  Answer(Answer&& other) noexcept : state_(std::exchange(other.state_, nullptr)) {}
  Answer& operator=(Answer&& other) noexcept {
    if (this != &other) {
      drop();
      state_ = std::exchange(other.state_, nullptr);
    }
    return *this;
  }
  ~Answer() { drop(); }

  explicit operator bool() const { return state_ != nullptr; }

  std::optional<value_type> try_take() {
    const std::lock_guard lock(state_->mutex);
    if (state_->answer) {
      std::optional<value_type> taken(std::in_place, std::move(*state_->answer));
      state_->answer.reset();
      return taken;
    }
    return state_->replier_gone ? std::optional<value_type>(std::in_place, std::nullopt) : std::nullopt;
  }
  WatchList* watchers() { return &state_->watchers; }

  Awaitable<std::optional<T>> receive() { return take(*this); }

private:
  void drop() {
    const auto state = std::exchange(state_, nullptr);
    if (!state) return;
    std::optional<T> unread;
    {
      const std::lock_guard lock(state->mutex);
      state->asker_gone = true;
      unread.swap(state->answer);
    }
    state->watchers.wake_all();
  }

  std::shared_ptr<detail::OneShotState<T>> state_;
};

template <class T>
struct OneShotEnds {
  Reply<T> reply;
  Answer<T> answer;
};

/// Makes a question that takes one answer: `auto [reply, answer] = make_one_shot<bool>();`
template <class T>
OneShotEnds<T> make_one_shot() {
  auto state = std::make_shared<detail::OneShotState<T>>();
  return {Reply<T>(state), Answer<T>(state)};
}

}  // namespace zelto::async
