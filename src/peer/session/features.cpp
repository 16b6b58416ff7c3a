#include "peer/session/features.hpp"

#include "features/chat/chat_task.hpp"
#include "features/clipboard/host_clipboard.hpp"
#include "features/clipboard/viewer_clipboard.hpp"
#include "features/drawings/drawings.hpp"
#include "features/files/file_channel.hpp"
#include "features/input/input_sender.hpp"
#include "features/pointer/pointer_shape.hpp"
#include "features/printing/host_printing.hpp"
#include "features/printing/viewer_printing.hpp"
#include "features/recording/recording_feed.hpp"
#include "features/sound/own_sound.hpp"
#include "features/sound/voice.hpp"
#include "host/input/remote_input.hpp"
#include "host/viewer_wishes.hpp"
#include "peer/session/idle_limit.hpp"

namespace zelto::peer {

// Peers hear of what begins here by the words in session/connection/peer_features.cpp.
void start_features(const session::LiveConnection& connection, async::TaskGroup& tasks) {
  if (connection.session->facts.is_host) {
    // A colleague only watches, and has nothing to do.
    if (!connection.session->facts.is_colleague) tasks.start(end_when_idle(connection));
    tasks.start(host::take_remote_input(connection));
    tasks.start(host::follow_viewer_wishes(connection));
    tasks.start(features::answer_clipboard_requests(connection));
    tasks.start(features::show_drawings(connection));
    tasks.start(features::send_own_sound(connection));
    tasks.start(features::watch_print_spool(connection));
    tasks.start(features::send_print_jobs(connection));
  } else {
    tasks.start(features::send_input(connection));
    tasks.start(features::send_clipboard_requests(connection));
    tasks.start(features::play_sound_of_host(connection));
    tasks.start(features::receive_print_jobs(connection));
    tasks.start(features::feed_recording(connection));
    tasks.start(features::send_drawings(connection));
  }
  tasks.start(features::speak(connection));
  tasks.start(features::hear_voice(connection));
  tasks.start(features::share_pointer_shape(connection));
  tasks.start(features::run_chat_task(connection));
  tasks.start(features::run_file_channel_task(connection));
}

}  // namespace zelto::peer
