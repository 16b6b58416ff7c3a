/*
 * An application with one engine that does what a test asks for, line by line:
 *
 *     engine_process FOLDER
 *     call COMMAND ARGUMENTS      answers "0 RESULT" or "1 SENTENCE"
 *     input SESSION EVENT         answers "0 applied", "0 ignored" or "1 SENTENCE"
 *     video SESSION COMPRESSED    answers "0 SIZE MICROSECONDS": the size of the next picture, which then lies in
 *                                 descriptor 3, and when it came; 0 when there is none
 *
 * It ends with its input.
 */
#define _GNU_SOURCE
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <time.h>

#include "zelto_core.h"

enum { picture_descriptor = 3, largest_picture = 1 << 28 };

static long long microseconds(void) {
  struct timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * 1000000LL + now.tv_nsec / 1000;
}

static void answer(int code, char* text, const char* otherwise) {
  printf("%d %s\n", code, text != NULL ? text : otherwise);
  zelto_string_free(text);
}

static void take_picture(const ZeltoEngine* engine, const char* session, int compressed, void* place) {
  uint8_t* data = NULL;
  size_t size = 0;
  char* error = NULL;
  if (zelto_engine_next_video(engine, session, compressed != 0, &data, &size, &error) != 0) {
    answer(1, error, "");
    return;
  }
  const long long now = microseconds();
  if (size != 0) memcpy(place, data, size);
  zelto_bytes_free(data, size);
  printf("0 %zu %lld\n", size, now);
}

int main(int count, char** words) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  void* place = mmap(NULL, largest_picture, PROT_READ | PROT_WRITE, MAP_SHARED, picture_descriptor, 0);
  ZeltoEngine* engine = NULL;
  if (count != 2 || place == MAP_FAILED || zelto_engine_new(words[1], &engine, NULL) != 0) return 1;

  char* line = NULL;
  size_t room = 0;
  while (getline(&line, &room, stdin) > 0) {
    line[strcspn(line, "\n")] = 0;
    char* rest = line;
    const char* kind = strsep(&rest, " ");
    const char* subject = strsep(&rest, " ");
    char* text = NULL;
    if (rest == NULL) {
      return 1;
    } else if (strcmp(kind, "call") == 0) {
      const int code = zelto_engine_call(engine, subject, rest, &text);
      answer(code, text, "");
    } else if (strcmp(kind, "input") == 0) {
      bool applied = false;
      const int code = zelto_engine_input(engine, subject, rest, &applied, &text);
      answer(code, text, applied ? "applied" : "ignored");
    } else {
      take_picture(engine, subject, atoi(rest), place);
    }
    fflush(stdout);
  }
  free(line);
  const int code = zelto_engine_shutdown(engine, NULL);
  zelto_engine_free(engine);
  return code;
}
