/*
 * The smallest application on Zelto Remote: it starts an engine, asks it a few things and ends.
 *
 *     cc -std=c99 hello.c -I<repository>/include -L<build folder> -lzelto_core -Wl,-rpath,<build folder> -o hello
 */
#include <stdio.h>
#include <stdlib.h>

#include "zelto_core.h"

/* Runs one command and shows its answer, which is JSON, or the sentence that says why there is none. */
static void show(const ZeltoEngine* engine, const char* command, const char* arguments) {
  char* answer = NULL;
  int32_t failed = zelto_engine_call(engine, command, arguments, &answer);
  printf("%s: %s%s\n", command, failed ? "failed: " : "", answer);
  zelto_string_free(answer);
}

int main(int argument_count, char** arguments) {
  char data_dir[4096];
  const char* home = getenv("HOME");
  if (argument_count > 1) {
    snprintf(data_dir, sizeof data_dir, "%s", arguments[1]);
  } else {
    snprintf(data_dir, sizeof data_dir, "%s/.local/share/zelto-remote-example", home ? home : "");
  }

  ZeltoEngine* engine = NULL;
  char* text = NULL;
  if (zelto_engine_new(data_dir, &engine, &text) != 0) {
    fprintf(stderr, "%s\n", text);
    zelto_string_free(text);
    return 1;
  }

  if (zelto_engine_info(engine, &text) == 0) printf("build: %s\n", text);
  zelto_string_free(text);

  show(engine, "remote_signup_available", NULL);
  show(engine, "this_computer_name", "{\"device_name\": \"Front desk\"}");
  show(engine, "make_coffee", NULL);

  /* Signs out and ends what is still running; then nothing of the engine is left. */
  int32_t failed = zelto_engine_shutdown(engine, &text);
  if (failed) {
    fprintf(stderr, "%s\n", text);
    zelto_string_free(text);
  }
  zelto_engine_free(engine);
  return failed;
}
