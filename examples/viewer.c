/*
 * A viewer: it asks for the screen of another computer, shows it in a window, and works there with your keyboard and
 * mouse.
 *
 *     viewer CONNECTION-ID [DATA-FOLDER]
 *
 *     cc -std=c99 viewer.c -I<repository>/include -L<build folder> -lzelto_core -Wl,-rpath,<build folder> \
 *         $(pkg-config --cflags --libs sdl2 libcjson) -o viewer
 *
 * Three threads share the work, since most functions of the engine wait for something:
 *
 *     main        has the window, and never calls the engine while the window is open
 *     the session signs in, asks for the screen and receives its pictures: read `run_session` first
 *     the hands   send what you type and click, one thing after the other
 */
#include <SDL.h>
#include <cjson/cJSON.h>
#include <stdio.h>
#include <stdlib.h>

#include "zelto_core.h"

/* One thing that you did, on its way to the other computer. */
typedef struct Deed {
  struct Deed* next;
  cJSON* event;
  bool is_move;
} Deed;

/* What the threads share. All but `engine`, `host` and `is_closing` belongs to whoever holds the lock. */
typedef struct Viewer {
  ZeltoEngine* engine;
  const char* host;
  SDL_atomic_t is_closing; /* the window is */

  SDL_mutex* lock;
  SDL_cond* has_deeds;
  char title[256];
  char session[40]; /* empty until there is one */
  uint8_t* picture; /* the latest that the window has not shown yet */
  size_t picture_size;
  Deed* first_deed;
  Deed* last_deed;
} Viewer;

static uint32_t news; /* the SDL event by which the window learns of a new title or picture */

static bool is_closing(Viewer* viewer) {
  return SDL_AtomicGet(&viewer->is_closing) != 0;
}

static void tell_window(void) {
  SDL_Event event = {.type = news};
  SDL_PushEvent(&event);
}

/* Says in the title of the window what happens. */
static void say(Viewer* viewer, const char* message) {
  SDL_LockMutex(viewer->lock);
  bool is_new = strcmp(viewer->title, message) != 0;
  SDL_strlcpy(viewer->title, message, sizeof viewer->title);
  SDL_UnlockMutex(viewer->lock);
  if (is_new) tell_window();
}

/*
 * Runs a command and gives its answer, to be returned with `cJSON_Delete`. When it fails, the window shows the sentence
 * that says why, and the answer is NULL. `arguments` may be NULL and is used up.
 */
static cJSON* ask(Viewer* viewer, const char* command, cJSON* arguments) {
  char* text = arguments != NULL ? cJSON_PrintUnformatted(arguments) : NULL;
  char* answer = NULL;
  int32_t failed = zelto_engine_call(viewer->engine, command, text, &answer);
  cJSON* result = failed ? NULL : cJSON_Parse(answer);
  if (failed) say(viewer, answer);
  zelto_string_free(answer);
  cJSON_free(text);
  cJSON_Delete(arguments);
  return result;
}

/* The same for commands of which only the success matters. */
static bool tell(Viewer* viewer, const char* command, cJSON* arguments) {
  cJSON* answer = ask(viewer, command, arguments);
  cJSON_Delete(answer);
  return answer != NULL;
}

static cJSON* with_text(const char* name, const char* text) {
  cJSON* arguments = cJSON_CreateObject();
  cJSON_AddStringToObject(arguments, name, text);
  return arguments;
}

static const char* text_of(const cJSON* object, const char* name) {
  const char* text = cJSON_GetStringValue(cJSON_GetObjectItemCaseSensitive(object, name));
  return text != NULL ? text : "";
}

/* ---- The session ---- */

/*
 * Asks for a status every now and then until its phase is `wanted`, and shows its message meanwhile. False when it came
 * to rest somewhere else.
 */
static bool wait_for_phase(Viewer* viewer, const char* command, const char* wanted) {
  static const char* const dead_ends[] = {"signed_out", "mfa_required", "profile_setup", "offline", "error"};
  while (!is_closing(viewer)) {
    cJSON* status = ask(viewer, command, NULL);
    if (status == NULL) return false;
    const char* phase = text_of(status, "phase");
    bool is_there = strcmp(phase, wanted) == 0;
    bool is_over = is_there;
    for (size_t i = 0; i < SDL_arraysize(dead_ends); ++i) is_over |= strcmp(phase, dead_ends[i]) == 0;
    say(viewer, text_of(status, "message"));
    cJSON_Delete(status);
    if (is_over) return is_there;
    SDL_Delay(100);
  }
  return false;
}

/* Lets you sign in with the browser, unless your last sign-in still holds: the engine takes that up first. */
static bool sign_in(Viewer* viewer) {
  if (wait_for_phase(viewer, "account_status", "authenticated")) return true;
  if (is_closing(viewer)) return false;

  cJSON* arguments = cJSON_CreateObject();
  cJSON_AddTrueToObject(arguments, "open_browser");
  return tell(viewer, "account_sign_in", arguments) && wait_for_phase(viewer, "account_status", "authenticated");
}

/*
 * Puts this computer online: only then may it ask for another one's screen. It has to be one of yours. In a company it
 * was added before, with `saas_add_this_device`.
 */
static bool go_online(Viewer* viewer) {
  cJSON* status = ask(viewer, "account_status", NULL);
  const cJSON* account = cJSON_GetObjectItemCaseSensitive(status, "account");
  bool is_personal = cJSON_IsTrue(cJSON_GetObjectItemCaseSensitive(account, "personal"));
  cJSON_Delete(status);
  return (!is_personal || tell(viewer, "register_personal_device", with_text("name", "Example viewer"))) &&
         tell(viewer, "remote_register", NULL) && wait_for_phase(viewer, "remote_status", "ready");
}

/* Somebody without an account becomes one of yours by this, and can be reached some seconds later. */
static bool claim_host(Viewer* viewer) {
  const int host = atoi(viewer->host);
  cJSON* arguments = cJSON_CreateObject();
  cJSON_AddNumberToObject(arguments, "host", host);
  cJSON* answer = ask(viewer, "quick_phone_claim", arguments);
  bool is_there = !cJSON_IsTrue(answer);
  cJSON_Delete(answer);
  while (!is_there && !is_closing(viewer)) {
    say(viewer, "Waiting for the other computer");
    arguments = cJSON_CreateObject();
    cJSON_AddItemToObject(arguments, "hosts", cJSON_CreateIntArray(&host, 1));
    if (!tell(viewer, "remote_presence", arguments)) return false;
    SDL_Delay(250);
    cJSON* status = ask(viewer, "remote_status", NULL);
    is_there = cJSON_GetArraySize(cJSON_GetObjectItemCaseSensitive(status, "online")) > 0;
    cJSON_Delete(status);
  }
  return is_there;
}

/* Asks for the screen. From now on the other computer's person, or its engine, decides. */
static bool request_session(Viewer* viewer) {
  cJSON* arguments = cJSON_CreateObject();
  cJSON_AddNumberToObject(arguments, "host", atoi(viewer->host));
  cJSON* session = ask(viewer, "remote_request", arguments);
  if (session == NULL) return false;
  SDL_LockMutex(viewer->lock);
  SDL_strlcpy(viewer->session, cJSON_GetStringValue(session), sizeof viewer->session);
  SDL_UnlockMutex(viewer->lock);
  cJSON_Delete(session);
  return true;
}

/* Shows how the session is. False once it is over. */
static bool follow_session(Viewer* viewer) {
  cJSON* status = ask(viewer, "remote_status", NULL);
  const cJSON* session = NULL;
  cJSON_ArrayForEach(session, cJSON_GetObjectItemCaseSensitive(status, "sessions")) {
    if (strcmp(text_of(session, "id"), viewer->session) == 0) break;
  }
  const cJSON* refusal = cJSON_GetObjectItemCaseSensitive(status, "last_refusal");
  if (session != NULL) {
    say(viewer, text_of(session, "message"));
  } else {
    say(viewer, cJSON_IsObject(refusal) ? text_of(refusal, "message") : "The session is over");
  }
  cJSON_Delete(status);
  return session != NULL;
}

/* Receives the pictures. The window shows the latest; one that it was too slow for is given back unseen. */
static void receive_pictures(Viewer* viewer) {
  uint32_t last_look = 0;
  while (!is_closing(viewer)) {
    uint32_t now = SDL_GetTicks();
    if (now - last_look >= 250) {
      last_look = now;
      if (!follow_session(viewer)) return;
    }
    uint8_t* picture = NULL;
    size_t size = 0;
    char* error = NULL;
    if (zelto_engine_next_video(viewer->engine, viewer->session, 0, &picture, &size, &error) != 0) {
      say(viewer, error);
      zelto_string_free(error);
      return;
    }
    if (picture == NULL) {
      SDL_Delay(5); /* nothing to wait for as long as nobody has agreed */
      continue;
    }
    SDL_LockMutex(viewer->lock);
    zelto_bytes_free(viewer->picture, viewer->picture_size);
    viewer->picture = picture;
    viewer->picture_size = size;
    SDL_UnlockMutex(viewer->lock);
    tell_window();
  }
}

static int run_session(void* data) {
  Viewer* viewer = data;
  if (sign_in(viewer) && go_online(viewer) && claim_host(viewer) && request_session(viewer)) receive_pictures(viewer);
  return 0;
}

/* ---- The hands ---- */

/* Sends one thing after the other, until the window closes. */
static int send_deeds(void* data) {
  Viewer* viewer = data;
  SDL_LockMutex(viewer->lock);
  while (!is_closing(viewer)) {
    Deed* deed = viewer->first_deed;
    if (deed == NULL) {
      SDL_CondWait(viewer->has_deeds, viewer->lock);
      continue;
    }
    viewer->first_deed = deed->next;
    if (deed->next == NULL) viewer->last_deed = NULL;
    SDL_UnlockMutex(viewer->lock);

    char* event = cJSON_PrintUnformatted(deed->event);
    /* While the session pauses, what you do there has no effect. Its title says so. */
    zelto_engine_input(viewer->engine, viewer->session, event, NULL, NULL);
    cJSON_free(event);
    cJSON_Delete(deed->event);
    free(deed);
    SDL_LockMutex(viewer->lock);
  }
  SDL_UnlockMutex(viewer->lock);
  return 0;
}

static cJSON* event_of(const char* kind) {
  return with_text("kind", kind);
}

/* Hands an event over. A movement takes the place of one that still waits: only the last position counts. */
static void act(Viewer* viewer, cJSON* event, bool is_move) {
  SDL_LockMutex(viewer->lock);
  if (viewer->session[0] == '\0') {
    cJSON_Delete(event);
  } else if (is_move && viewer->last_deed != NULL && viewer->last_deed->is_move) {
    cJSON_Delete(viewer->last_deed->event);
    viewer->last_deed->event = event;
  } else {
    Deed* deed = calloc(1, sizeof *deed);
    deed->event = event;
    deed->is_move = is_move;
    *(viewer->last_deed != NULL ? &viewer->last_deed->next : &viewer->first_deed) = deed;
    viewer->last_deed = deed;
    SDL_CondSignal(viewer->has_deeds);
  }
  SDL_UnlockMutex(viewer->lock);
}

static void press(Viewer* viewer, const char* kind, const char* member, int number, bool down) {
  cJSON* event = event_of(kind);
  cJSON_AddNumberToObject(event, member, number);
  cJSON_AddBoolToObject(event, "down", down);
  act(viewer, event, false);
}

/* ---- The window ---- */

typedef struct Window {
  SDL_Window* window;
  SDL_Renderer* renderer;
  SDL_Texture* screen; /* NULL until the first picture */
  int width, height;   /* of the other computer's screen; SDL gives positions in its pixels */
  bool is_down[SDL_NUM_SCANCODES];
} Window;

static uint32_t number_at(const uint8_t* bytes) {
  return bytes[0] | (uint32_t)bytes[1] << 8 | (uint32_t)bytes[2] << 16 | (uint32_t)bytes[3] << 24;
}

/* Takes up the title and the picture that have come. */
static void take_news(Viewer* viewer, Window* window) {
  SDL_LockMutex(viewer->lock);
  SDL_SetWindowTitle(window->window, viewer->title);
  uint8_t* picture = viewer->picture;
  size_t size = viewer->picture_size;
  viewer->picture = NULL;
  SDL_UnlockMutex(viewer->lock);
  if (picture == NULL) return;

  int width = (int)number_at(picture + 4), height = (int)number_at(picture + 8);
  if (window->screen == NULL || width != window->width || height != window->height) {
    SDL_DestroyTexture(window->screen);
    window->screen =
        SDL_CreateTexture(window->renderer, SDL_PIXELFORMAT_RGBA32, SDL_TEXTUREACCESS_STREAMING, width, height);
    SDL_RenderSetLogicalSize(window->renderer, width, height); /* keeps its shape, however you resize the window */
    window->width = width;
    window->height = height;
  }
  SDL_UpdateTexture(window->screen, NULL, picture + 32, (int)number_at(picture + 12));
  zelto_bytes_free(picture, size);
}

static void draw(const Window* window) {
  SDL_SetRenderDrawColor(window->renderer, 0, 0, 0, 255);
  SDL_RenderClear(window->renderer);
  if (window->screen != NULL) SDL_RenderCopy(window->renderer, window->screen, NULL, NULL);
  SDL_RenderPresent(window->renderer);
}

/* A position goes from 0 to 65535 across the screen. */
static int share_of(int position, int size) {
  if (position < 0 || size < 2) return 0;
  return position >= size ? 65535 : (int)((int64_t)position * 65535 / (size - 1));
}

static void point(Viewer* viewer, const Window* window, int x, int y) {
  cJSON* event = event_of("pointer");
  cJSON_AddNumberToObject(event, "x", share_of(x, window->width));
  cJSON_AddNumberToObject(event, "y", share_of(y, window->height));
  act(viewer, event, true);
}

/*
 * Whether a key that went down writes something: then SDL has put its text right behind it. Text reaches the other side
 * as you wrote it, whatever keyboard is there. Everything else, shortcuts too, goes as keys.
 */
static bool writes_text(const SDL_KeyboardEvent* key) {
  SDL_Event next;
  return (key->keysym.mod & (KMOD_CTRL | KMOD_LALT | KMOD_GUI)) == 0 &&
         SDL_PeepEvents(&next, 1, SDL_PEEKEVENT, SDL_KEYDOWN, SDL_TEXTINPUT) == 1 && next.type == SDL_TEXTINPUT;
}

/* SDL numbers the keys as the engine does. Those above are of no standard keyboard. */
static bool is_known_key(SDL_Scancode key) {
  return key >= 4 && key <= 231;
}

static void type(Viewer* viewer, Window* window, const SDL_KeyboardEvent* key) {
  SDL_Scancode code = key->keysym.scancode;
  bool down = key->type == SDL_KEYDOWN;
  /* A held key repeats itself at the other side. */
  if (!is_known_key(code) || window->is_down[code] == down || (down && writes_text(key))) return;
  window->is_down[code] = down;
  press(viewer, "key", "usage", (int)code, down);
}

/* Goes on until the window is closed. */
static void run_window(Viewer* viewer, Window* window) {
  SDL_Event event;
  while (SDL_WaitEvent(&event) && event.type != SDL_QUIT) {
    switch (event.type) {
      case SDL_MOUSEMOTION:
        point(viewer, window, event.motion.x, event.motion.y);
        break;
      case SDL_MOUSEBUTTONDOWN:
      case SDL_MOUSEBUTTONUP:
        point(viewer, window, event.button.x, event.button.y);
        press(viewer, "button", "button", event.button.button, event.type == SDL_MOUSEBUTTONDOWN);
        break;
      case SDL_MOUSEWHEEL: {
        cJSON* wheel = event_of("wheel");
        cJSON_AddNumberToObject(wheel, "horizontal", event.wheel.x * 120);
        cJSON_AddNumberToObject(wheel, "vertical", event.wheel.y * 120);
        act(viewer, wheel, false);
        break;
      }
      case SDL_KEYDOWN:
      case SDL_KEYUP:
        type(viewer, window, &event.key);
        break;
      case SDL_TEXTINPUT: {
        if ((SDL_GetModState() & (KMOD_CTRL | KMOD_LALT | KMOD_GUI)) != 0) break; /* a shortcut, sent as keys */
        cJSON* text = event_of("text");
        cJSON_AddStringToObject(text, "text", event.text.text);
        act(viewer, text, false);
        break;
      }
      case SDL_WINDOWEVENT:
        if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) { /* the keys will be released somewhere else */
          memset(window->is_down, 0, sizeof window->is_down);
          act(viewer, event_of("release_all"), false);
        }
        draw(window);
        break;
      default:
        if (event.type != news) break;
        take_news(viewer, window);
        draw(window);
    }
  }
}

/* ---- Beginning and end ---- */

static bool open_window(Window* window) {
  if (SDL_Init(SDL_INIT_VIDEO) != 0) return false;
  if (strcmp(SDL_GetCurrentVideoDriver(), "offscreen") == 0) { /* nobody would see that */
    SDL_SetError("no display can be reached");
    return false;
  }
  SDL_SetHint(SDL_HINT_RENDER_SCALE_QUALITY, "linear"); /* small letters stay readable */
  /* The quickest way without a graphics card, and quick enough with one. */
  SDL_SetHint(SDL_HINT_RENDER_DRIVER, "software");
  SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
  window->window = SDL_CreateWindow("Zelto Remote", SDL_WINDOWPOS_UNDEFINED, SDL_WINDOWPOS_UNDEFINED, 1280, 720,
                                    SDL_WINDOW_RESIZABLE);
  if (window->window != NULL) window->renderer = SDL_CreateRenderer(window->window, -1, 0);
  news = SDL_RegisterEvents(1);
  return window->renderer != NULL;
}

static void close_window(Window* window) {
  SDL_DestroyTexture(window->screen);
  SDL_DestroyRenderer(window->renderer);
  SDL_DestroyWindow(window->window);
}

/* Ends the session and what else the engine does. */
static int quit(Viewer* viewer) {
  if (viewer->session[0] != '\0') tell(viewer, "remote_close", with_text("session", viewer->session));
  char* error = NULL;
  int32_t failed = zelto_engine_shutdown(viewer->engine, &error);
  if (failed) fprintf(stderr, "%s\n", error);
  zelto_string_free(error);
  zelto_engine_free(viewer->engine);

  zelto_bytes_free(viewer->picture, viewer->picture_size);
  while (viewer->first_deed != NULL) {
    Deed* deed = viewer->first_deed;
    viewer->first_deed = deed->next;
    cJSON_Delete(deed->event);
    free(deed);
  }
  return failed;
}

int main(int argument_count, char** arguments) {
  if (argument_count < 2) {
    fprintf(stderr, "Usage: viewer CONNECTION-ID [DATA-FOLDER]\n");
    return 2;
  }
  char folder[4096];
  const char* home = getenv("HOME");
  snprintf(folder, sizeof folder, "%s/.local/share/zelto-remote-viewer", home != NULL ? home : "");

  Viewer viewer = {.host = arguments[1]};
  char* error = NULL;
  if (zelto_engine_new(argument_count > 2 ? arguments[2] : folder, &viewer.engine, &error) != 0) {
    fprintf(stderr, "%s\n", error);
    zelto_string_free(error);
    return 1;
  }
  Window window = {0};
  if (!open_window(&window)) {
    fprintf(stderr, "There is no window to be had: %s\n", SDL_GetError());
    zelto_engine_free(viewer.engine);
    return 1;
  }
  viewer.lock = SDL_CreateMutex();
  viewer.has_deeds = SDL_CreateCond();
  SDL_Thread* session = SDL_CreateThread(run_session, "session", &viewer);
  SDL_Thread* hands = SDL_CreateThread(send_deeds, "hands", &viewer);

  run_window(&viewer, &window);

  close_window(&window); /* nobody has to watch the rest */
  SDL_AtomicSet(&viewer.is_closing, 1);
  SDL_LockMutex(viewer.lock);
  SDL_CondSignal(viewer.has_deeds);
  SDL_UnlockMutex(viewer.lock);
  SDL_WaitThread(hands, NULL);
  SDL_WaitThread(session, NULL);
  int failed = quit(&viewer);
  SDL_DestroyCond(viewer.has_deeds);
  SDL_DestroyMutex(viewer.lock);
  SDL_Quit();
  return failed;
}
