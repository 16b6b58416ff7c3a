#include "base/json_value.hpp"

namespace zelto::json {

std::optional<Number> Value::number() const {
  if (const auto* value = std::get_if<std::uint64_t>(&content_)) return *value;
  if (const auto* value = std::get_if<std::int64_t>(&content_)) return *value;
  if (const auto* value = std::get_if<double>(&content_)) return *value;
  return std::nullopt;
}

std::optional<std::string_view> Value::text() const {
  if (const auto* text = std::get_if<SecretText>(&content_)) return text->view();
  return std::nullopt;
}

const Value* Value::find(std::string_view key) const {
  const Object* members = object();
  if (!members) return nullptr;
  const auto member = members->find(key);
  return member == members->end() ? nullptr : &member->second;
}

const Value& Value::operator[](std::string_view key) const {
  static const Value null;
  const Value* value = find(key);
  return value ? *value : null;
}

Value object(std::initializer_list<std::pair<std::string_view, Value>> members) {
  Value::Object object;
  for (const auto& [key, value] : members) object.insert_or_assign(SecretText(key), value);
  return object;
}

Value read_value(Reader& reader) {
  switch (reader.kind()) {
    case Kind::null:
      reader.take_null();
      return {};
    case Kind::boolean:
      return reader.boolean();
    case Kind::number:
      return std::visit([](auto number) { return Value(number); }, reader.number());
    case Kind::text:
      return reader.text();
    case Kind::array: {
      Value::Array elements;
      reader.enter_array();
      while (reader.next_element()) elements.push_back(read_value(reader));
      return elements;
    }
    case Kind::object: {
      Value::Object members;
      reader.enter_object();
      while (const auto key = reader.next_key()) {
        SecretText owned(*key);
        members.insert_or_assign(std::move(owned), read_value(reader));
      }
      return members;
    }
  }
  return {};
}

void write_value(Writer& writer, const Value& value) {
  if (const auto* elements = value.array()) {
    writer.begin_array();
    for (const Value& element : *elements) write_value(writer, element);
    writer.end_array();
  } else if (const auto* members = value.object()) {
    writer.begin_object();
    for (const auto& [key, member] : *members) {
      writer.key(key);
      write_value(writer, member);
    }
    writer.end_object();
  } else if (const auto text = value.text()) {
    writer.text(*text);
  } else if (const auto number = value.number()) {
    std::visit([&](auto exact) { writer.number(exact); }, *number);
  } else if (const bool* truth = value.boolean()) {
    writer.boolean(*truth);
  } else {
    writer.null();
  }
}

}  // namespace zelto::json
