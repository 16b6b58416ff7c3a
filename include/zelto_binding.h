/*
 * For bindings of Zelto Remote to other languages: the same engine as in zelto_core.h, but calls are awaited without
 * blocking a thread, and results have a length. examples/zelto_remote.py is a complete binding for Python.
 *
 * Texts that you hand in are UTF-8, end with a zero byte and are copied. Results are `data` and `size`; return them
 * with `zelto_bytes_free`. Both addresses may be NULL when you don't want the result. Lengths and numbers inside
 * results are big-endian, except in pictures, which are those of zelto_core.h.
 */
#ifndef ZELTO_BINDING_H
#define ZELTO_BINDING_H

#include "zelto_core.h"

#ifdef __cplusplus
extern "C" {
#endif

/* How something ended, and what its result then is. */
enum {
  ZELTO_DONE = 0,       /* the value */
  ZELTO_FAILED = 1,     /* the number 1 and the length of a sentence for the person, 4 bytes each, and the sentence */
  ZELTO_UNEXPECTED = 2, /* a text for the developer: an argument of the wrong kind, or a fault */
  ZELTO_CANCELLED = 3   /* nothing */
};

/*
 * A binding compares these with the numbers that it was made for when it loads the library, and refuses another one:
 * first the rules of this page, then the arguments and results of each function.
 */
ZELTO_EXPORT uint32_t zelto_binding_contract_version(void);
ZELTO_EXPORT uint16_t zelto_binding_new_checksum(void);
ZELTO_EXPORT uint16_t zelto_binding_call_checksum(void);
ZELTO_EXPORT uint16_t zelto_binding_info_checksum(void);
ZELTO_EXPORT uint16_t zelto_binding_input_checksum(void);
ZELTO_EXPORT uint16_t zelto_binding_next_video_checksum(void);
ZELTO_EXPORT uint16_t zelto_binding_shutdown_checksum(void);
ZELTO_EXPORT uint16_t zelto_run_command_line_checksum(void);

/*
 * An engine whose references are counted. `zelto_binding_new` gives the first one, `zelto_binding_clone` another, which
 * is the same pointer. The engine ends with the last.
 *
 * Each function below that begins something with an engine takes a reference of its own and gives it back when that is
 * over. So hand in a clone, and free your own reference whenever you like: calls that are under way go on.
 */
typedef struct ZeltoBinding ZeltoBinding;

/* `engine` receives the new engine. The folder is that of `zelto_engine_new`. */
ZELTO_EXPORT int32_t zelto_binding_new(const char* data_dir, ZeltoBinding** engine, uint8_t** data, size_t* size);
ZELTO_EXPORT ZeltoBinding* zelto_binding_clone(ZeltoBinding* engine);
ZELTO_EXPORT int32_t zelto_binding_free(ZeltoBinding* engine, uint8_t** data, size_t* size);

/* The version and the platform, each as its length in 4 bytes and its text, and one byte: 1 if this build only controls
 * other computers. */
ZELTO_EXPORT int32_t zelto_binding_info(ZeltoBinding* engine, uint8_t** data, size_t* size);

/*
 * A call that you await. It does nothing until you poll it for the first time. NULL when there is no memory left.
 *
 *     1. Poll it. True: it is over. False: `wake` will be called with your context once it is worth polling again.
 *     2. Take its result.
 *     3. Free it.
 *
 * `wake` is called in any thread, also while you still poll. It must not call this library; let it wake your event
 * loop, and return without waiting for it: `zelto_pending_free` waits for `wake`. Some languages run a function of
 * yours in the thread of the event loop only, and let the caller wait for that. There, write `wake` in C.
 */
typedef struct ZeltoPending ZeltoPending;
typedef void (*ZeltoWake)(void* context);

/* The functions of zelto_core.h. Their values: JSON; one byte, 0 or 1; a picture or nothing; nothing. */
ZELTO_EXPORT ZeltoPending* zelto_binding_call(ZeltoBinding* engine, const char* command, const char* arguments);
ZELTO_EXPORT ZeltoPending* zelto_binding_input(ZeltoBinding* engine, const char* session, const char* event);
ZELTO_EXPORT ZeltoPending* zelto_binding_next_video(ZeltoBinding* engine, const char* session, uint8_t compressed);
ZELTO_EXPORT ZeltoPending* zelto_binding_shutdown(ZeltoBinding* engine);

/* Never waits. */
ZELTO_EXPORT bool zelto_pending_poll(ZeltoPending* pending, ZeltoWake wake, void* context);

/* Gives the result, once. */
ZELTO_EXPORT int32_t zelto_pending_complete(ZeltoPending* pending, uint8_t** data, size_t* size);

/* The call is over at once. What it began in the engine goes on, and nobody hears of it. */
ZELTO_EXPORT void zelto_pending_cancel(ZeltoPending* pending);

/*
 * Afterwards `wake` is not called any more. So this waits for a `wake` that is still running. Free every call before
 * your language ends its work, or `wake` may find nothing there.
 */
ZELTO_EXPORT void zelto_pending_free(ZeltoPending* pending);

/*
 * Lets an application's program answer scripts and installers without opening a window. Call it first thing with what
 * `main` was given. It returns false when the application should start as usual, and true when the work is done: then
 * end the process with `exit_code`, which may be NULL.
 *
 *     --version                  prints the version
 *     --validate-public-config   checks the service configuration on standard input; 0 when it is valid, else 2
 *
 * Only the first argument after the program's name counts.
 */
ZELTO_EXPORT bool zelto_run_command_line(int argument_count, char* const* arguments, int32_t* exit_code);

#ifdef __cplusplus
}
#endif

#endif
