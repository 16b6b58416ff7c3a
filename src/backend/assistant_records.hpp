#pragma once

#include <string>
#include <vector>

#include "backend/record_codec.hpp"

// What the language-model server of the assistant answers.
namespace zelto::backend {

struct AiChatMessage {
  std::string content;
};
constexpr auto json_record(json::Tag<AiChatMessage>) {
  return json::record(json::field("content", &AiChatMessage::content));
}

struct Reply {
  AiChatMessage message;
};
constexpr auto json_record(json::Tag<Reply>) {
  return json::record(json::field("message", &Reply::message));
}

/// An installed model.
struct Tag {
  std::string name;
};
constexpr auto json_record(json::Tag<Tag>) {
  return json::record(json::field("name", &Tag::name));
}

struct Tags {
  std::vector<Tag> models;
};
constexpr auto json_record(json::Tag<Tags>) {
  return json::record(json::field("models", &Tags::models));
}

inline constexpr Decoder<Reply> decode_ai_chat_reply = json::read;
inline constexpr Decoder<Tags> decode_ai_model_tags = json::read;

}  // namespace zelto::backend
