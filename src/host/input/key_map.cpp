#include "host/input/key_map.hpp"

#include <array>

namespace zelto::host {
namespace {

constexpr std::uint8_t pause_key = 0x13;

struct ScanCode {
  std::uint8_t code;
  bool is_extended = false;
};

constexpr ScanCode extended(std::uint8_t code) {
  return {code, true};
}

/// Usages 4 to 101, from the letter A to the menu key. Pause has no scan code.
constexpr std::array<ScanCode, 98> common_keys = {{
    {30},         {48},         {46},         {32},         {18}, {33},         {34}, {35}, {23}, {36},
    {37},         {38},         {50},  // A to M
    {49},         {24},         {25},         {16},         {19}, {31},         {20}, {22}, {47}, {17},
    {45},         {21},         {44},                                                                    // N to Z
    {2},          {3},          {4},          {5},          {6},  {7},          {8},  {9},  {10}, {11},  // 1 to 9, 0
    {28},         {1},          {14},         {15},         {57},        // Enter, Escape, Backspace, Tab, Space
    {12},         {13},         {26},         {27},         {43}, {43},  // - = [ ] backslash, non-US #
    {39},         {40},         {41},         {51},         {52}, {53},  // ; ' ` , . /
    {58},                                                                // Caps Lock
    {59},         {60},         {61},         {62},         {63}, {64},         {65}, {66}, {67}, {68},
    {87},         {88},                                                          // F1 to F12
    extended(55), {70},         {0},                                             // Print Screen, Scroll Lock, Pause
    extended(82), extended(71), extended(73),                                    // Insert, Home, Page Up
    extended(83), extended(79), extended(81),                                    // Delete, End, Page Down
    extended(77), extended(75), extended(80), extended(72),                      // Right, Left, Down, Up
    extended(69), extended(53), {55},         {74},         {78}, extended(28),  // Num Lock, keypad / * - + Enter
    {79},         {80},         {81},         {75},         {76}, {77},         {71}, {72}, {73}, {82},
    {83},                        // keypad 1 to 9, 0, period
    {86},         extended(93),  // non-US backslash, menu
}};

/// Usages 224 to 231: Ctrl, Shift, Alt and the logo key, left and right.
constexpr std::array<ScanCode, 8> modifiers = {
    {{29}, {42}, {56}, extended(91), extended(29), {54}, extended(56), extended(92)}};

/// The keys that go by their virtual key; 0 for all others.
std::uint8_t virtual_key_of(std::uint16_t usage) {
  if (usage >= 104 && usage <= 115) return static_cast<std::uint8_t>(0x7C + usage - 104);  // F13 to F24
  if (usage == 127) return 0xAD;                                                           // mute
  if (usage == 128) return 0xAF;                                                           // volume up
  if (usage == 129) return 0xAE;                                                           // volume down
  return 0;
}

}  // namespace

std::optional<platform::KeyPlace> key_of_usage(std::uint16_t usage, platform::InputSink& sink) {
  if (usage == 72) return platform::KeyPlace{.virtual_key = pause_key};
  if (const std::uint8_t virtual_key = virtual_key_of(usage)) {
    const platform::KeyPlace place = sink.place_of_virtual_key(virtual_key);
    return place.scan == 0 ? std::nullopt : std::optional(place);
  }
  const ScanCode* code = nullptr;
  if (usage >= 4 && usage < 4 + common_keys.size()) code = &common_keys[usage - 4];
  if (usage >= 224 && usage < 224 + modifiers.size()) code = &modifiers[usage - 224];
  if (code == nullptr) return std::nullopt;
  return platform::KeyPlace{.scan = code->code, .is_extended = code->is_extended};
}

}  // namespace zelto::host
