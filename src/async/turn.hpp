#pragma once

#include <atomic>
#include <boost/asio/cancellation_state.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/strand.hpp>
#include <memory>
#include <utility>

#include "async/awaitable.hpp"

namespace zelto::async::detail {

using Strand = boost::asio::strand<boost::asio::io_context::executor_type>;

/// The executor of one task: its steps never overlap, whatever number of workers there is. It also carries word of an
/// abort, because the cancellation signal only reaches a task that lets its thread go.
class TaskExecutor {
public:
  explicit TaskExecutor(boost::asio::io_context& context) : state_(std::make_shared<State>(context.get_executor())) {}

  /// The one behind `executor`, if a task runs there.
  static const TaskExecutor* of(const Executor& executor) { return executor.target<TaskExecutor>(); }

  void note_abort() const { state_->aborted.store(true); }
  bool is_aborted() const { return state_->aborted.load(); }

  bool operator==(const TaskExecutor&) const = default;

  template <class Step>
  void execute(Step&& step) const {
    state_->strand.execute(std::forward<Step>(step));
  }
  template <class Property>
  auto query(const Property& property) const -> decltype(std::declval<const Strand&>().query(property)) {
    return state_->strand.query(property);
  }
  template <class Property>
  auto require(const Property& property) const -> decltype(std::declval<const Strand&>().require(property)) {
    return state_->strand.require(property);
  }
  template <class Property>
  auto prefer(const Property& property) const -> decltype(std::declval<const Strand&>().prefer(property)) {
    return state_->strand.prefer(property);
  }

private:
  struct State {
    explicit State(const boost::asio::io_context::executor_type& executor) : strand(executor) {}
    const Strand strand;
    std::atomic<bool> aborted = false;
  };
  std::shared_ptr<State> state_;  // one pointer, so that an `Executor` holds it without an allocation
};

/// Fails when the running task was aborted.
void fail_if_aborted(const Executor& executor, const boost::asio::cancellation_state& state);

/// True once in a millisecond on each thread: then a task that could go on lets others have a turn, deadlines too.
bool turn_is_over();

/// Goes to the end of the line.
Awaitable<> let_others_go_first(Executor executor);

}  // namespace zelto::async::detail
