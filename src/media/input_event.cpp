/*
 * Answers two yes-or-no questions about an input event by visiting its variant: whether it lets go
 * of something, and whether its values are in range. Neither function keeps state or changes the
 * event.
 */
#include "media/input_event.hpp"

#include "base/overloaded.hpp"
#include "base/text.hpp"

namespace zelto::media {
namespace {

// Counts bytes of UTF-8, not characters: 1024 letters of two bytes each reach it.
constexpr std::size_t longest_text = 2048;

bool is_button(std::uint8_t button) {
  return button >= 1 && button <= 5;
}

}  // namespace

bool is_release(const InputEvent& event) {
  return std::visit(Overloaded{
                        [](const ButtonEvent& button) { return !button.down; },
                        [](const KeyEvent& key) { return !key.down; },
                        [](const ClickEvent& click) { return !click.down; },
                        [](const ReleaseAll&) { return true; },
                        [](const auto&) { return false; },
                    },
                    event);
}

bool is_valid_input(const InputEvent& event) {
  // The last handler takes each kind without one of its own, so a new kind of event passes
  // unchecked until it gets a handler here.
  return std::visit(
      Overloaded{
          [](const ButtonEvent& button) { return is_button(button.button); },
          [](const KeyEvent& key) { return key.usage >= 4 && key.usage <= 231; },
          [](const TextEvent& typed) {
            const std::string_view text = typed.text.view();
            return text.size() <= longest_text && text.find('\0') == text.npos && is_valid_utf8(text);
          },
          [](const ClickEvent& click) { return is_button(click.button) && click.clicks >= 1 && click.clicks <= 3; },
          [](const auto&) { return true; },
      },
      event);
}

}  // namespace zelto::media
