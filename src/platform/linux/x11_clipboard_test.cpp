/*
 * Checks what other programs get from the clipboard and what it gets from them, each test against
 * a virtual X server of its own. The clipboard under test comes from x11_seat; the other side is
 * xclip, paste_selection or a second connection that speaks the selection protocol by hand. Two
 * helpers turn the outcome into text to compare: one gives what xclip printed, the other the
 * message of the error that a copy threw. Tests of hangs and races rest on real delays, so their
 * limits belong together.
 */
#include <gtest/gtest.h>

#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <thread>

#include "base/error.hpp"
#include "platform/linux/x11_connection.hpp"
#include "platform/linux/x11_seat.hpp"
#include "platform/linux/x11_selection.hpp"
#include "platform/scripted/virtual_server.hpp"

namespace zelto::platform {
namespace {

/// What another program pastes.
std::string pasted(const VirtualServer& server, const std::string& form = "UTF8_STRING") {
  // The form stands in quotes because a name such as text/plain;charset=utf-8 would end the
  // shell's command at the semicolon. Messages of xclip join its output, so a failed paste shows
  // its reason in the comparison, and the timeout ends a paste that nobody answers.
  const std::string command =
      "timeout 10 xclip -display " + server.display() + " -selection clipboard -o -t '" + form + "' 2>&1";
  // pclose as the deleter also waits until the shell has ended.
  const std::unique_ptr<FILE, int (*)(FILE*)> program(popen(command.c_str(), "r"), &pclose);
  std::string text;
  // With elements of one byte fread counts bytes, so a short last part is added at its true length
  // and zero ends the loop.
  std::array<char, 65536> part;
  while (const std::size_t size = fread(part.data(), 1, part.size(), program.get())) text.append(part.data(), size);
  return text;
}

// Turns the error into its message, or gives "taken" if none was thrown. Exceptions of other types
// pass through and fail the test.
std::string refusal(Clipboard& clipboard, std::string_view text) {
  try {
    set_local_clipboard_text(clipboard, SecretText(text));
  } catch (const EngineError& error) {
    return error.what();
  }
  return "taken";
}

TEST(X11Clipboard, HandsTextsToOtherPrograms) {
  const VirtualServer server;
  const auto seat = x11_seat(server.display());
  Clipboard& clipboard = seat->clipboard();
  EXPECT_EQ(refusal(clipboard, "first"), "taken");
  // The second copy replaces the first, and its letters of two and three bytes show whether the
  // encoding survives.
  EXPECT_EQ(refusal(clipboard, "Größe: 你好\n"), "taken");
  EXPECT_EQ(pasted(server), "Größe: 你好\n");
  // The whole list is compared, so a form that is added or moved needs a change here as well.
  EXPECT_EQ(pasted(server, "TARGETS"), "UTF8_STRING\ntext/plain;charset=utf-8\ntext/plain\nTEXT\nTARGETS\n");
  // Exactly 1,048,576 bytes are still accepted; the same text with one more letter is refused
  // below.
  const std::string longest(1'048'576, 'x');
  EXPECT_EQ(refusal(clipboard, longest), "taken");
  EXPECT_EQ(pasted(server), longest);

  EXPECT_EQ(refusal(clipboard, longest + "x"), "The clipboard does not contain supported plain text");
  // The explicit length of 3 is needed, since the literal alone would end at its zero byte.
  EXPECT_EQ(refusal(clipboard, std::string_view("a\0b", 3)), "The clipboard does not contain supported plain text");
  // A seat can be had without a server that answers; the failure comes out when something is
  // copied.
  EXPECT_EQ(refusal(x11_seat(":99999")->clipboard(), "lost"), "The local clipboard could not complete this operation");
}

TEST(X11Clipboard, HandsFilesToTheFileManagersOfAllDesktops) {
  const VirtualServer server;
  const auto seat = x11_seat(server.display());
  ASSERT_TRUE(seat->clipboard().set_files({"/tmp/a b", "/tmp/ß"}));
  // The space becomes %20, and ß becomes %C3%9F, one escape for each of its two UTF-8 bytes. Here
  // each line ends with CR LF, the last one too, while the forms below start with "copy" and have
  // no line end after the last file.
  EXPECT_EQ(pasted(server, "text/uri-list"), "file:///tmp/a%20b\r\nfile:///tmp/%C3%9F\r\n");
  for (const char* const target : {"x-special/gnome-copied-files", "x-special/mate-copied-files"}) {
    EXPECT_EQ(pasted(server, target), "copy\nfile:///tmp/a%20b\nfile:///tmp/%C3%9F") << target;
  }
}

TEST(X11Clipboard, GivesAlsoTextsThatProgramsReadFromOldFiles) {
  const VirtualServer server;
  // The doubled backslashes leave the octal escapes to printf, which writes the bytes F6 and DF:
  // "öß" in Latin-1, but not valid UTF-8, although xclip offers them as UTF8_STRING.
  const std::string copy = "printf 'file:///Gr\\366\\337e' | timeout 60 xclip -display " + server.display() +
                           " -selection clipboard -t UTF8_STRING";
  ASSERT_EQ(std::system(copy.c_str()), 0);
  const auto seat = x11_seat(server.display());
  auto text = seat->clipboard().text();
  // At most 500 waits of 10 ms, so about five seconds for xclip to become the owner.
  for (int i = 0; i < 500 && !text; ++i) {  // it goes on in the background
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    text = seat->clipboard().text();
  }
  // Each of the two invalid bytes turns into a replacement character of its own, and the letters
  // around them stay.
  EXPECT_EQ(text.value(), "file:///Gr\uFFFD\uFFFDe");
  EXPECT_FALSE(seat->clipboard().files()) << "the program would give its text as anything";
}

TEST(X11Clipboard, KeepsNobodyWaitingWhenTheServerHangs) {
  const VirtualServer server;
  auto seat = x11_seat(server.display());
  ASSERT_TRUE(seat->clipboard().set_text(SecretText("left")));
  ::kill(server.process(), SIGSTOP);
  // Wakes the server after five seconds, so that a seat which waits for an answer fails the limit
  // of four seconds below instead of blocking the test for good.
  std::thread waker([&] {
    std::this_thread::sleep_for(std::chrono::seconds(5));
    ::kill(server.process(), SIGCONT);
  });
  const Instant start = SteadyClock::now();
  seat.reset();
  EXPECT_LT(SteadyClock::now() - start, std::chrono::seconds(4));
  // The thread refers to the server, and the server must run again before it is taken down.
  waker.join();
}

TEST(X11Clipboard, BelievesNoServerThatClaimsMoreThanItSent) {
  const VirtualServer server;
  const auto x = X11Connection::open(server.display()).value();
  const auto is_taken = [&](auto sent) {
    // Stands in for one of xcb's reply functions without asking the server. The copy comes from
    // malloc because xcb's replies are released with free.
    const auto read = [&](xcb_connection_t*, int, xcb_generic_error_t**) {
      return new (std::malloc(sizeof(sent))) auto(sent);
    };
    return x->reply(read, 0).has_value();
  };
  // The length counts units of four bytes after the first 32, so 1 leaves room for four values of
  // 8 bits, but not for five.
  EXPECT_TRUE(is_taken(xcb_get_property_reply_t{.format = 8, .length = 1, .value_len = 4}));
  EXPECT_FALSE(is_taken(xcb_get_property_reply_t{.format = 8, .length = 1, .value_len = 5}));
  // 2^30 values of four bytes make 2^32 bytes, which would wrap to 0 in 32 bits and seem to fit.
  EXPECT_FALSE(is_taken(xcb_get_property_reply_t{.format = 32, .length = 1, .value_len = 1u << 30}));
  EXPECT_FALSE(is_taken(xcb_get_atom_name_reply_t{.length = 1, .name_len = 5}));
  EXPECT_FALSE(is_taken(xcb_query_tree_reply_t{.length = 1, .children_len = 2}));
  // The single pixel uses up the four bytes, which leaves none for the name.
  EXPECT_FALSE(
      is_taken(xcb_xfixes_get_cursor_image_and_name_reply_t{.length = 1, .width = 1, .height = 1, .nbytes = 1}));
  EXPECT_FALSE(is_taken(xcb_randr_get_monitors_reply_t{.nMonitors = 1}));
  EXPECT_FALSE(is_taken(xcb_render_query_pict_formats_reply_t{.num_screens = 1}));
  EXPECT_FALSE(is_taken(xcb_input_xi_query_device_reply_t{.num_infos = 1}));
  EXPECT_FALSE(is_taken(xcb_input_query_device_state_reply_t{.num_classes = 1}));
  // The 32 bytes of keys start at byte 8, so 24 of them lie in the first 32 bytes and the other 8
  // need a length of 2.
  EXPECT_TRUE(is_taken(xcb_query_keymap_reply_t{.length = 2}));
  EXPECT_FALSE(is_taken(xcb_query_keymap_reply_t{.length = 1}));

  // What has no size could be there any number of times.
  struct {
    // The 12 bytes of the device and the 8 after it are the five units stated here. The class in
    // those zero bytes gives its own length as 0, so steps of that length would stay in place for
    // all 65,535 classes.
    xcb_input_xi_query_device_reply_t reply{.length = 5, .num_infos = 1};
    xcb_input_xi_device_info_t device{.num_classes = 65'535};
    std::uint8_t part[8]{};
  } const endless;
  // Asked directly, since is_taken would copy the reply without the device behind it.
  EXPECT_FALSE(is_whole(endless.reply));
}

TEST(X11Clipboard, HeedsNoMessagesOfOtherPrograms) {
  const VirtualServer server;
  const auto seat = x11_seat(server.display());
  set_local_clipboard_text(seat->clipboard(), SecretText("still there"));
  const auto x = X11Connection::open(server.display()).value();
  const auto owner = x->reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(*x, x->atom("CLIPBOARD"))).value();
  xcb_client_message_event_t message{};
  message.response_type = XCB_CLIENT_MESSAGE;
  message.format = 32;
  message.window = owner->owner;
  message.type = x->atom("WM_PROTOCOLS");
  // With an empty event mask the server sends the message to the program that made the window,
  // here the clipboard's owner. The check waits for the server, so the message comes before the
  // request of the paste below.
  ASSERT_TRUE(x->check(xcb_send_event_checked(*x, 0, owner->owner, 0, reinterpret_cast<const char*>(&message))));
  EXPECT_EQ(pasted(server), "still there");
}

TEST(X11Clipboard, GivesTheNewContentAfterAPasteThatWasBrokenOff) {
  const VirtualServer server;
  const auto seat = x11_seat(server.display());
  const auto pasted_up_to = [&](std::size_t longest) {
    return paste_selection(server.display(), "UTF8_STRING", longest);
  };
  // Same length but different letters, so that any rest of the old text would show.
  const std::string old(3'000'000, 'a'), present(3'000'000, 'b');
  ASSERT_TRUE(seat->clipboard().set_text(SecretText(old)));
  EXPECT_FALSE(pasted_up_to(1'500'000)) << "gives up at the second part";
  ASSERT_TRUE(seat->clipboard().set_text(SecretText(present)));
  // The server calls the window of the next program like that of the last one.
  const auto content = pasted_up_to(3'000'000);
  ASSERT_TRUE(content);
  // Compared outside of EXPECT_EQ, which would print both texts of three million letters on
  // failure.
  EXPECT_TRUE(as_text(*content) == present);
}

TEST(X11Clipboard, PastesNoLongerThanItsLimit) {
  const VirtualServer server;
  const auto x = X11Connection::open(server.display()).value();
  const xcb_window_t window = xcb_generate_id(*x);
  xcb_create_window(*x, XCB_COPY_FROM_PARENT, window, x->root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                    XCB_COPY_FROM_PARENT, 0, nullptr);
  const xcb_atom_t in_parts = x->atom("INCR");
  ASSERT_TRUE(x->check(xcb_set_selection_owner_checked(*x, window, x->atom("CLIPBOARD"), XCB_CURRENT_TIME)));
  // A program that gives a letter at a time, without an end.
  const std::jthread program([&](const std::stop_token& stop) {
    const std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE, size = 1;
    while (!stop.stop_requested()) {
      while (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(*x)}) {
        if ((event->response_type & 0x7f) == XCB_SELECTION_REQUEST) {
          const auto& request = reinterpret_cast<const xcb_selection_request_event_t&>(*event);
          // Must come before the property is written: the reader asks for each part by deleting
          // the last one, and a deletion before this would go unnoticed.
          xcb_change_window_attributes(*x, request.requestor, XCB_CW_EVENT_MASK, &events);
          xcb_change_property(*x, XCB_PROP_MODE_REPLACE, request.requestor, request.property, in_parts, 32, 1, &size);
          xcb_selection_notify_event_t answer{};
          answer.response_type = XCB_SELECTION_NOTIFY;
          answer.requestor = request.requestor;
          answer.property = request.property;
          xcb_send_event(*x, 0, request.requestor, 0, reinterpret_cast<const char*>(&answer));
        } else if ((event->response_type & 0x7f) == XCB_PROPERTY_NOTIFY) {
          const auto& change = reinterpret_cast<const xcb_property_notify_event_t&>(*event);
          // The program's own writes are reported too; answering those would write again without
          // the reader having asked.
          if (change.state != XCB_PROPERTY_DELETE) continue;
          xcb_change_property(*x, XCB_PROP_MODE_REPLACE, change.window, change.atom, XCB_ATOM_STRING, 8, 1, "x");
        }
      }
      xcb_flush(*x);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  // With a pause of 1 ms after each letter, some 300 letters fit into the 300 ms, far from the
  // 5,000 allowed, so it is the time that runs out.
  const auto content = paste_selection(server.display(), "UTF8_STRING", 5'000, std::chrono::milliseconds(300));
  ASSERT_FALSE(content);
  EXPECT_EQ(content.error().kind, Failure::Kind::timed_out);
}

TEST(X11Clipboard, GivesWhatItTookWhileAnotherProgramCopied) {
  const VirtualServer server;
  const auto seat = x11_seat(server.display());
  const auto x = X11Connection::open(server.display()).value();
  const xcb_atom_t clipboard = x->atom("CLIPBOARD");
  const xcb_window_t window = xcb_generate_id(*x);
  xcb_create_window(*x, XCB_COPY_FROM_PARENT, window, x->root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                    XCB_COPY_FROM_PARENT, 0, nullptr);
  int kept = 0, lost = 0;
  for (int i = 0; i < 400; ++i) {
    std::thread other([&] {
      // Delays of 0 to 399 microseconds move the other copy across the whole course of set_text.
      std::this_thread::sleep_for(std::chrono::microseconds(i));
      x->check(xcb_set_selection_owner_checked(*x, window, clipboard, XCB_CURRENT_TIME));
    });
    const bool is_taken = seat->clipboard().set_text(SecretText("mine")).has_value();
    other.join();
    const auto owner = x->reply(xcb_get_selection_owner_reply, xcb_get_selection_owner(*x, clipboard)).value();
    // Rounds in which the other program copied last, or the text was refused, say nothing about
    // the seat's own content.
    if (!is_taken || owner->owner == window) continue;
    ++kept;
    if (!seat->clipboard().text()) ++lost;
  }
  EXPECT_EQ(lost, 0) << "of " << kept;
  // Without a single round that counted, zero losses would prove nothing.
  EXPECT_GT(kept, 0);
}

}  // namespace
}  // namespace zelto::platform
