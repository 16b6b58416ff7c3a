#include "upkeep/assistant.hpp"

#include <algorithm>
#include <chrono>

#include "backend/assistant_records.hpp"
#include "base/deployment.hpp"
#include "base/error.hpp"
#include "base/text.hpp"
#include "net/http_client.hpp"

namespace zelto::upkeep {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longest_address = 200;
constexpr std::size_t longest_model_name = 80;
constexpr std::size_t most_models = 100;
constexpr std::size_t longest_prompt = 12'000;
constexpr std::size_t longest_system_text = 2'000;
constexpr std::size_t largest_image = 4'194'304;
constexpr std::size_t largest_reply = 1'048'576;
constexpr std::size_t longest_answer = 8'000;  // characters

std::string_view normal_text(std::string_view address) {
  address = trim(address);
  while (address.ends_with('/')) address.remove_suffix(1);
  return address;
}

/// Sends a request to the server. `silence` is the sentence for a server that doesn't answer it.
async::Awaitable<net::HttpAnswer> ask_server(net::Url server, std::string_view function, std::optional<SecretText> json,
                                             Duration time_limit, const char* silence) {
  const net::HttpClient client(
      {.time_limit = time_limit, .connect_limit = 3s, .https_only = false, .loopback_directly = true});
  const auto url = server.resolve(function);
  auto answer = co_await client.send(
      {.url = require(url, "Invalid AI server address"), .json = std::move(json), .largest_answer = largest_reply});
  require(answer && answer->status() < 400, silence);
  co_return *std::move(answer);
}

/// What the server said, or the sentence for an answer that is no such record.
template <class Record>
async::Awaitable<Record> read_answer(net::HttpAnswer answer, backend::Decoder<Record> decode, const char* sentence) {
  const auto body = co_await answer.body();
  require(body.has_value(), sentence);
  co_return require(backend::try_decode(decode, body->bytes()), sentence);
}

async::Awaitable<AiConnection> connect_to(SecretText address, std::string preferred_model) {
  const net::Url server = normalize_ai_server_address(address);
  auto answer = co_await ask_server(server, "api/tags", std::nullopt, 6s, "The AI server did not answer");
  const backend::Tags tags =
      co_await read_answer(std::move(answer), backend::decode_ai_model_tags, "This address is not an AI server");
  std::vector<std::string> models;
  for (const backend::Tag& tag : tags.models) {
    if (tag.name.size() <= longest_model_name && models.size() < most_models) models.push_back(tag.name);
  }
  require(!models.empty(), "The AI server has no models installed");
  std::string model = choose_ai_model(models, preferred_model);
  co_return AiConnection{std::string(normal_text(address)), std::move(models), std::move(model)};
}

bool is_base64_text(std::string_view text) {
  return std::ranges::all_of(text, [](char c) {
    const char lower = to_ascii_lower(c);
    return is_ascii_digit(c) || (lower >= 'a' && lower <= 'z') || c == '+' || c == '/' || c == '=';
  });
}

SecretText chat_request(AiQuestion question) {
  json::Value asked = json::object({{"role", "user"}, {"content", std::move(question.prompt)}});
  if (question.image) asked.object()->emplace("images", json::Value::Array{*std::move(question.image)});
  json::Value::Array messages{json::object({{"role", "system"}, {"content", std::move(question.system)}})};
  messages.push_back(std::move(asked));
  return json::write(json::object({{"model", std::move(question.model)},
                                   {"stream", false},
                                   {"options", json::object({{"temperature", 0.2}, {"num_predict", 700}})},
                                   {"messages", std::move(messages)}}));
}

std::string_view first_characters(std::string_view text, std::size_t count) {
  std::string_view rest = text;
  while (count-- > 0 && !rest.empty()) take_character(rest);
  return text.substr(0, text.size() - rest.size());
}

}  // namespace

net::Url normalize_ai_server_address(std::string_view address) {
  const std::string_view text = normal_text(address);
  require(text.size() <= longest_address, "Enter the address of your AI server");
  auto url = net::Url::parse(std::string(text) + "/");
  const bool is_server = url && (url->scheme() == "http" || url->scheme() == "https") && url->host() &&
                         url->username().empty() && !url->query();
  require(is_server, "Enter the address of your AI server, e.g. http://192.168.1.20:11434");
  return *std::move(url);
}

std::string choose_ai_model(const std::vector<std::string>& installed, std::string_view preferred) {
  if (!preferred.empty() && std::ranges::find(installed, preferred) != installed.end()) return std::string(preferred);
  for (const std::string_view beginning : {"gemma3:12b", "gemma4", "llava", "gemma3"}) {
    const auto found = std::ranges::find_if(installed, [&](const auto& name) { return name.starts_with(beginning); });
    if (found != installed.end()) return *found;
  }
  return installed.front();
}

async::Awaitable<AiConnection> connect_ai(SecretText address, SecretText preferred_model) {
  const std::string preferred(preferred_model.view());
  if (!trim(address).empty()) co_return co_await connect_to(std::move(address), preferred);
  try {
    co_return co_await connect_to(SecretText("http://127.0.0.1:11434"), preferred);
  } catch (const EngineError&) {
    // None runs here.
  }
  co_return co_await connect_to(SecretText(deployment().assistant_server), preferred);
}

async::Awaitable<SecretText> ask_ai(SecretText address, AiQuestion question) {
  net::Url server = normalize_ai_server_address(address);
  const bool is_sound = !trim(question.prompt).empty() && question.prompt.size() <= longest_prompt &&
                        question.system.size() <= longest_system_text && !question.model.empty() &&
                        question.model.size() <= longest_model_name;
  require(is_sound, "The question is empty or too long");
  require(!question.image || (question.image->size() <= largest_image && is_base64_text(*question.image)),
          "The screenshot is too large");
  auto answer = co_await ask_server(std::move(server), "api/chat", chat_request(std::move(question)), 240s,
                                    "The AI server did not answer in time");
  const backend::Reply reply =
      co_await read_answer(std::move(answer), backend::decode_ai_chat_reply, "The AI server sent an unreadable answer");
  const std::string_view content = trim(reply.message.content);
  require(!content.empty(), "The AI server sent an empty answer");
  co_return SecretText(first_characters(content, longest_answer));
}

}  // namespace zelto::upkeep
