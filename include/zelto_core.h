/*
 * Zelto Remote for applications.
 *
 * An application creates one engine. It sends commands, each a name with a JSON object of arguments, and gets JSON
 * back. It asks for the state and the pictures of its sessions as often as it likes, and hands in what the person types
 * and clicks.
 *
 *     ZeltoEngine *engine = NULL;
 *     char *answer = NULL;
 *     if (zelto_engine_new("/home/me/.local/share/my-app", &engine, &answer) != 0) {
 *       fprintf(stderr, "%s\n", answer);
 *       zelto_string_free(answer);
 *       return 1;
 *     }
 *     if (zelto_engine_call(engine, "remote_signup_available", NULL, &answer) == 0) puts(answer);
 *     zelto_string_free(answer);
 *     zelto_engine_shutdown(engine, NULL);
 *     zelto_engine_free(engine);
 *
 * Every function that returns a number returns 0 when it did its work and 1 when it failed.
 *
 * Texts are UTF-8 and end with a zero byte. What you hand in stays yours: the library copies it. A text that you
 * receive is yours too; return it with `zelto_string_free`. Where a function takes the address of a text, that address
 * may be NULL when you don't want the text. A function that fails stores there an English sentence for the person at
 * the screen. What is called `error` stays as it was when nothing failed.
 *
 * All functions may be called from any thread and at the same time. Those that say so wait for their result, so call
 * them where waiting is fine, and not from the thread that draws your windows.
 *
 * An engine does not come along into a forked process. There, start a program (`exec`) before you use this library; the
 * multiprocessing of Python does so with its method "spawn".
 *
 * The engine starts programs, too. Where an application ignores SIGCHLD, or waits for all its children without asking
 * for one of them, the engine can't learn how they ended: scripts and `device_health` then fail.
 *
 * Load the library before your process goes to another folder, and before you give it a title where that takes the
 * place of the command line, as in Node.js. The engine starts your application again by that line and from where it
 * was: with the desktop, and after an update.
 */
#ifndef ZELTO_CORE_H
#define ZELTO_CORE_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#if defined(__GNUC__)
#define ZELTO_EXPORT __attribute__((visibility("default")))
#else
#define ZELTO_EXPORT
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* One engine. What is inside is the library's own business. */
typedef struct ZeltoEngine ZeltoEngine;

/* The version of this interface: 1. It changes when a program made for an older one would no longer work. */
ZELTO_EXPORT uint32_t zelto_core_abi_version(void);

/*
 * Creates an engine for the folder in which your application keeps its data. The path must be absolute; the folder is
 * created when it is missing. The engine does nothing on its own until a command asks for it.
 *
 * The identity of the computer and the sign-in don't lie there but with the user's other data ($XDG_DATA_HOME, else
 * ~/.local/share). So all engines of a user are one computer to others: let only one of them be online.
 *
 * `engine` receives the new engine and stays as it was on failure; `error` receives the reason.
 */
ZELTO_EXPORT int32_t zelto_engine_new(const char* data_dir, ZeltoEngine** engine, char** error);

/*
 * Runs one command and waits for its answer. `arguments` is a JSON object; NULL stands for one without members.
 * docs/commands.md describes all commands.
 *
 * `result` receives the answer as JSON ("null" when there is nothing to say), or the reason on failure.
 */
ZELTO_EXPORT int32_t zelto_engine_call(const ZeltoEngine* engine, const char* command, const char* arguments,
                                       char** result);

/*
 * Tells what this build is, without waiting:
 * {"abi":1,"controller_only":false,"platform":"windows","version":"2.2.9"}
 */
ZELTO_EXPORT int32_t zelto_engine_info(const ZeltoEngine* engine, char** result);

/*
 * Sends one thing that the person did to the computer that a session shows, and waits until it is on its way; for text
 * and buttons until the other side has confirmed it. `session` is its `id` in `remote_status`, `event` a JSON object:
 *
 *     {"kind":"pointer","x":32768,"y":32768}               0 to 65535 across the display, from its upper left corner
 *     {"kind":"button","button":1,"down":true}             1 left, 2 middle, 3 right, 4 back, 5 forward
 *     {"kind":"button_click","button":1,"down":true,"clicks":2}
 *     {"kind":"wheel","horizontal":0,"vertical":-120}      120 for each notch, positive is away from the person; add
 *                                                          parts of a notch up yourself, since 30 means 30 notches
 *     {"kind":"key","usage":4,"down":true}                 a key's number in the USB HID usage tables, page 7
 *     {"kind":"text","text":"Hello"}
 *     {"kind":"release_all"}                               lets go of every key and button
 *     {"kind":"select_display","index":1}
 *     {"kind":"action","name":"lock"}                      one of the host's actions, see docs/commands.md
 *     {"kind":"action","name":"voice:on"}                  the two people talk to each other; "voice:off" ends that
 *     {"kind":"action","name":"sound:off"}                 what the host plays is not heard here; "sound:on" again
 *
 * `applied` receives false when the other computer doesn't take input now. It may be NULL.
 */
ZELTO_EXPORT int32_t zelto_engine_input(const ZeltoEngine* engine, const char* session, const char* event,
                                        bool* applied, char** error);

/*
 * Gets the next picture of a session, and waits at most a twentieth of a second for it. There is one only when
 * something has changed on the screen, so keep the last. `session` is its `id` in `remote_status`.
 *
 * `data` and `size` receive the picture, or NULL and 0 when there is no new one. Return it with `zelto_bytes_free`.
 * All its numbers are little-endian. With `compressed` 0 you get the latest picture as it is to be shown:
 *
 *     offset 0   "ZRF2"
 *            4   width, height and bytes of each row, 4 bytes each
 *           16   number of the picture, 8 bytes
 *           24   its time in microseconds, 8 bytes
 *           32   the rows from top to bottom, each pixel as red, green, blue and 255
 *
 * With any other value you get every packet of the H.264 stream, to decode it yourself. Before the first one, which
 * can be decoded alone, a picture in the form above may still come.
 *
 *     offset 0   "ZRH1"
 *            4   1 when decoding can begin here, else 0
 *           16   number of the packet, 8 bytes
 *           24   its time in microseconds, 8 bytes
 *           32   one access unit in Annex B form
 */
ZELTO_EXPORT int32_t zelto_engine_next_video(const ZeltoEngine* engine, const char* session, uint8_t compressed,
                                             uint8_t** data, size_t* size, char** error);

/*
 * Ends the sessions, goes offline and forgets the sign-in, unless the person stays signed in. Waits until that is
 * done. Call it before your application quits. The engine can be used again afterwards.
 */
ZELTO_EXPORT int32_t zelto_engine_shutdown(const ZeltoEngine* engine, char** error);

/*
 * Frees an engine; NULL is ignored. Calls that still wait in other threads return with a failure. Nobody may begin a
 * new call with this engine, nor may one begin late that you gave to a pool of threads.
 */
ZELTO_EXPORT void zelto_engine_free(ZeltoEngine* engine);

/* Frees a text that the library handed out; NULL is ignored. */
ZELTO_EXPORT void zelto_string_free(char* text);

/* Frees a picture, given the size that came with it; NULL is ignored. */
ZELTO_EXPORT void zelto_bytes_free(uint8_t* data, size_t size);

#ifdef __cplusplus
}
#endif

#endif
