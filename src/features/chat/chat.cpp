#include "features/chat/chat.hpp"

#include <chrono>
#include <utility>

#include "wire/chat_record.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longest_history = 80;

}  // namespace

std::unique_ptr<Chat::Registration> Chat::register_transport(const std::shared_ptr<Chat>& chat, Transport transport) {
  const std::lock_guard lock(chat->mutex_);
  chat->ways_.push_back({++chat->last_generation_, std::move(transport)});
  return std::make_unique<Registration>(chat, chat->last_generation_);
}

void Chat::unregister(std::uint64_t generation) {
  Transport ended;  // goes when the lock is free again
  const std::lock_guard lock(mutex_);
  std::erase_if(ways_, [&](Way& way) {
    if (way.generation != generation) return false;
    std::swap(ended, way.transport);
    return true;
  });
}

void Chat::add_lost_texts(const std::deque<std::string>& texts) {
  if (texts.empty()) return;
  lost_texts_.update([&](auto& lost) { lost.insert(lost.end(), texts.begin(), texts.end()); });
}

std::optional<std::string> Chat::take_lost_text() {
  std::optional<std::string> text;
  lost_texts_.update([&](auto& lost) {
    if (lost.empty()) return;
    text = std::move(lost.front());
    lost.pop_front();
  });
  return text;
}

Chat::Transport Chat::transport() const {
  const std::lock_guard lock(mutex_);
  return ways_.empty() ? Transport() : ways_.back().transport;
}

void Chat::append_message(bool mine, std::string text) {
  const std::lock_guard lock(mutex_);
  if (history_.size() == longest_history) history_.pop_front();
  history_.push_back({next_message_++, mine, std::move(text)});
}

std::vector<session::ChatMessage> Chat::messages() const {
  const std::lock_guard lock(mutex_);
  if (ways_.empty()) return {};
  return {history_.begin(), history_.end()};
}

async::Awaitable<> send_chat_message(std::shared_ptr<session::Session> session, std::string text) {
  wire::validate_chat_text(text);
  const Chat::Transport transport = session->part<Chat>()->transport();
  require(transport && session->may_continue(), "Chat is unavailable for this session");
  auto [reply, answer] = async::make_one_shot<tl::expected<void, EngineError>>();
  const async::Sent sent = transport.try_send({std::move(text), SteadyClock::now() + 3s, std::move(reply)});
  require(sent == async::Sent::yes, "Chat is busy or has closed");

  auto ready = co_await async::race(answer, async::after(4s));
  auto* const outcome = std::get_if<0>(&ready);
  require(outcome != nullptr, "The chat message timed out");
  require(outcome->has_value(), "The chat connection closed");
  if (!**outcome) throw(*outcome)->error();
}

}  // namespace zelto::features
