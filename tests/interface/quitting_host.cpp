// An application that quits while its engine is busy: `quitting_host MILLISECONDS [openssl] [global] [thread] [fork]`.
#include <openssl/ssl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "zelto_core.h"

namespace {

class Application {
public:
  ~Application() {
    quits_ = true;
    // Joining must come before the free, since an asker may still be inside a call on engine_ when
    // quits_ turns true.
    for (std::thread& asker : askers_) asker.join();
    zelto_engine_free(engine_);
  }

  void start() {
    const std::string folder = std::string(std::getenv("XDG_DATA_HOME")) + "/application";
    if (zelto_engine_new(folder.c_str(), &engine_, nullptr) != 0) std::abort();
    for (int i = 0; i < 4; ++i) askers_.emplace_back([this] { ask(); });
  }

  /// As when a program could not be started from there. Tells whether it ended well.
  bool ends_in_forked_process() const {
    const pid_t process = ::fork();
    if (process == 0) {
      // The child has only the thread that forked, so it frees the engine while the askers it was
      // busy with do not run here.
      zelto_engine_free(engine_);
      std::exit(0);
    }
    int status = -1;
    return ::waitpid(process, &status, 0) == process && status == 0;
  }

private:
  void ask() const {
    while (!quits_) {
      char* answer = nullptr;
      zelto_engine_call(engine_, "sign_in_options", R"({"email":"max@example.com"})", &answer);
      zelto_string_free(answer);
    }
  }

  ZeltoEngine* engine_ = nullptr;
  std::atomic<bool> quits_ = false;
  std::vector<std::thread> askers_;
};

Application global;

}  // namespace

int main(int count, char** arguments) {
  const auto is_wanted = [&](const char* way) {
    return std::find(arguments + 2, arguments + count, std::string(way)) != arguments + count;
  };
  // This makes OpenSSL register its exit handler now, after the constructor of global has run.
  // Exit work runs in reverse order, so that handler comes before the destructor of global.
  if (is_wanted("openssl")) SSL_CTX_free(SSL_CTX_new(TLS_client_method()));
  // The application made with new is never deleted, so its askers are still calling the engine
  // when the process ends.
  Application& application = is_wanted("global") ? global : *new Application;
  application.start();
  std::this_thread::sleep_for(std::chrono::milliseconds(std::atoi(arguments[1])));
  if (is_wanted("fork") && !application.ends_in_forked_process()) return 1;
  // The exit starts on a second thread while main waits in join, which does not return because the
  // process ends first.
  if (is_wanted("thread")) std::thread([] { std::exit(0); }).join();
  return 0;
}
