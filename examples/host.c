/*
 * A host: somebody without an account gets help. Tell its number to the helper, who starts `viewer` with it, and answer
 * its question with yes or no. Enter ends the session, and then the program.
 *
 *     host DATA-FOLDER
 *
 *     cc -std=c99 host.c -I<repository>/include -L<build folder> -lzelto_core -Wl,-rpath,<build folder> \
 *         $(pkg-config --cflags --libs libcjson) -o host
 */
#define _POSIX_C_SOURCE 200809L
#include <cjson/cJSON.h>
#include <poll.h>
#include <stdio.h>
#include <string.h>
#include <unistd.h>

#include "zelto_core.h"

/* Runs a command and gives its answer, or NULL when it has said why there is none. `arguments` is used up. */
static cJSON* ask(const ZeltoEngine* engine, const char* command, cJSON* arguments) {
  char* text = arguments != NULL ? cJSON_PrintUnformatted(arguments) : NULL;
  char* answer = NULL;
  int32_t failed = zelto_engine_call(engine, command, text, &answer);
  if (failed) puts(answer);
  cJSON* result = failed ? NULL : cJSON_Parse(answer);
  zelto_string_free(answer);
  cJSON_free(text);
  cJSON_Delete(arguments);
  return result;
}

static const char* text_of(const cJSON* object, const char* name) {
  const char* text = cJSON_GetStringValue(cJSON_GetObjectItemCaseSensitive(object, name));
  return text != NULL ? text : "";
}

/* Who agrees shares the first display, and lets the helper work there. */
static void decide(const ZeltoEngine* engine, const char* session, bool agrees) {
  cJSON* displays = agrees ? ask(engine, "capture_targets", NULL) : NULL;
  agrees = displays != NULL; /* or the helper would wait for a screen that can't be shared */
  cJSON* arguments = cJSON_CreateObject();
  cJSON* decision = cJSON_AddObjectToObject(arguments, "decision");
  cJSON_AddStringToObject(decision, "session", session);
  cJSON_AddStringToObject(decision, "source", text_of(cJSON_GetArrayItem(displays, 0), "id"));
  static const char* const flags[] = {"accept", "confirm", "control", "clipboard", "files"};
  for (int i = 0; i < 5; ++i) cJSON_AddBoolToObject(decision, flags[i], agrees);
  cJSON_Delete(ask(engine, "remote_decide", arguments));
  cJSON_Delete(displays);
}

/* Tells what happens, and does what the person says. False when that was all. */
static bool serve(const ZeltoEngine* engine, char told[200]) {
  cJSON* status = ask(engine, "remote_status", NULL);
  const char *message = text_of(status, "message"), *session = text_of(status, "session");
  bool is_asked = strcmp(text_of(status, "phase"), "incoming") == 0;
  if (strcmp(message, told) != 0) printf("%s%s\n", message, is_asked ? " (yes or no)" : "");
  snprintf(told, 200, "%s", message);

  char line[80];
  struct pollfd keyboard = {.fd = STDIN_FILENO, .events = POLLIN};
  bool has_spoken = poll(&keyboard, 1, 250) > 0;
  bool is_over = has_spoken && (read(STDIN_FILENO, line, sizeof line) <= 0 || session[0] == '\0');
  if (has_spoken && !is_over && is_asked) {
    decide(engine, session, line[0] == 'y');
  } else if (has_spoken && !is_over) {
    cJSON* arguments = cJSON_CreateObject();
    cJSON_AddStringToObject(arguments, "session", session);
    cJSON_Delete(ask(engine, "remote_close", arguments));
  }
  cJSON_Delete(status);
  return !is_over;
}

int main(int argument_count, char** arguments) {
  if (argument_count < 2) {
    fprintf(stderr, "Usage: host DATA-FOLDER\n");
    return 2;
  }
  ZeltoEngine* engine = NULL;
  char* error = NULL;
  if (zelto_engine_new(arguments[1], &engine, &error) != 0) {
    puts(error);
    zelto_string_free(error);
    return 1;
  }
  cJSON* number = ask(engine, "rapid_assist_start", NULL);
  if (number != NULL) printf("Your number: %.0f\n", cJSON_GetNumberValue(number));
  char told[200] = "";
  while (number != NULL && serve(engine, told)) fflush(stdout);
  cJSON_Delete(number);
  int32_t failed = zelto_engine_shutdown(engine, NULL);
  zelto_engine_free(engine);
  return failed;
}
