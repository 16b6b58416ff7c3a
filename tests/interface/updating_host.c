/*
 * An application that leaves its folder, installs an update, prints the answer, and quits a second later or, with
 * FROZEN set, never.
 */
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

#include "zelto_core.h"

int main(void) {
  ZeltoEngine* engine = NULL;
  char* answer = NULL;
  if (chdir("/") == 0 && zelto_engine_new(getenv("XDG_DATA_HOME"), &engine, &answer) == 0) {
    zelto_engine_call(engine, "update_install", NULL, &answer);
  }
  puts(answer);
  fflush(stdout);
  zelto_string_free(answer);
  while (getenv("FROZEN") != NULL) pause();
  sleep(1);
  zelto_engine_free(engine);
  return 0;
}
