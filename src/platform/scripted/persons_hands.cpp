#include "platform/scripted/persons_hands.hpp"

#include <xcb/xinput.h>
#include <xcb/xtest.h>

#include <string_view>

#include "base/error.hpp"

namespace zelto::platform {

PersonsHands::PersonsHands(const std::string& display) : x_(X11Connection::open(display).value()) {
  x_->reply(xcb_input_xi_query_version_reply, xcb_input_xi_query_version(*x_, 2, 2));
  const auto devices = x_->reply(xcb_input_xi_query_device_reply, xcb_input_xi_query_device(*x_, XCB_INPUT_DEVICE_ALL));
  for (auto device = xcb_input_xi_query_device_infos_iterator(devices.value().get()); device.rem > 0;
       xcb_input_xi_device_info_next(&device)) {
    const std::string_view name(xcb_input_xi_device_info_name(device.data),
                                static_cast<std::size_t>(xcb_input_xi_device_info_name_length(device.data)));
    if (name == "Xvfb keyboard") keyboard_ = static_cast<std::uint8_t>(device.data->deviceid);
    if (name == "Xvfb mouse") mouse_ = static_cast<std::uint8_t>(device.data->deviceid);
  }
  require(keyboard_ != 0 && mouse_ != 0, "The virtual server has no devices");
}

void PersonsHands::key(std::uint8_t code, bool down) const {
  send(keyboard_, down ? XCB_INPUT_DEVICE_KEY_PRESS : XCB_INPUT_DEVICE_KEY_RELEASE, code);
}

void PersonsHands::button(std::uint8_t number, bool down) const {
  send(mouse_, down ? XCB_INPUT_DEVICE_BUTTON_PRESS : XCB_INPUT_DEVICE_BUTTON_RELEASE, number);
}

void PersonsHands::send(std::uint8_t device, std::uint8_t event, std::uint8_t detail) const {
  const std::uint8_t first_event = xcb_get_extension_data(*x_, &xcb_input_id)->first_event;
  const auto sent = x_->check(xcb_test_fake_input_checked(*x_, static_cast<std::uint8_t>(first_event + event), detail,
                                                          XCB_CURRENT_TIME, XCB_NONE, 0, 0, device));
  require(sent.has_value(), "The virtual server refuses its own devices");
}

}  // namespace zelto::platform
