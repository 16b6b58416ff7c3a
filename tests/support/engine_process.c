/*
 * An application with one engine that does what a test asks for, line by line:
 *
 *     engine_process FOLDER
 *     call COMMAND ARGUMENTS      answers "0 RESULT" or "1 SENTENCE"
 *     input SESSION EVENT         answers "0 applied", "0 ignored" or "1 SENTENCE"
 *     video SESSION COMPRESSED    answers "0 SIZE MICROSECONDS": the size of the next picture, which then lies in
 *                                 descriptor 3, and when it came; 0 when there is none
 *     aside LINE                  answers "0 " at once, and does what the line asks for beside the next ones
 *     is-busy                     answers "0 1" as long as it does, otherwise "0 0"
 *     finish                      waits until that is done, and gives its answer
 *
 * It ends with its input.
 */
#define _GNU_SOURCE
#include <pthread.h>
#include <signal.h>
#include <stdatomic.h>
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

static void answer(FILE* out, int code, char* text, const char* otherwise) {
  fprintf(out, "%d %s\n", code, text != NULL ? text : otherwise);
  zelto_string_free(text);
}

static void take_picture(const ZeltoEngine* engine, const char* session, int compressed, void* place, FILE* out) {
  uint8_t* data = NULL;
  size_t size = 0;
  char* error = NULL;
  if (zelto_engine_next_video(engine, session, compressed != 0, &data, &size, &error) != 0) {
    answer(out, 1, error, "");
    return;
  }
  const long long now = microseconds();
  if (size != 0) memcpy(place, data, size);
  zelto_bytes_free(data, size);
  fprintf(out, "0 %zu %lld\n", size, now);
}

/* False for a line that makes no sense, such as "return". */
static bool perform(const ZeltoEngine* engine, char* line, void* place, FILE* out) {
  char* rest = line;
  const char* kind = strsep(&rest, " ");
  const char* subject = strsep(&rest, " ");
  char* text = NULL;
  if (rest == NULL) {
    return false;
  } else if (strcmp(kind, "call") == 0) {
    const int code = zelto_engine_call(engine, subject, rest, &text);
    answer(out, code, text, "");
  } else if (strcmp(kind, "input") == 0) {
    bool applied = false;
    const int code = zelto_engine_input(engine, subject, rest, &applied, &text);
    answer(out, code, text, applied ? "applied" : "ignored");
  } else {
    take_picture(engine, subject, atoi(rest), place, out);
  }
  return true;
}

struct Aside {
  const ZeltoEngine* engine;
  void* place;
  char* line;
  char* answer;
  pthread_t thread;
  atomic_bool is_busy;
};

static void* perform_aside(void* subject) {
  struct Aside* const aside = subject;
  size_t size = 0;
  FILE* const out = open_memstream(&aside->answer, &size);
  perform(aside->engine, aside->line, aside->place, out);
  fclose(out);
  free(aside->line);
  aside->is_busy = false;
  return NULL;
}

int main(int count, char** words) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  void* place = mmap(NULL, largest_picture, PROT_READ | PROT_WRITE, MAP_SHARED, picture_descriptor, 0);
  ZeltoEngine* engine = NULL;
  if (count != 2 || place == MAP_FAILED || zelto_engine_new(words[1], &engine, NULL) != 0) return 1;

  struct Aside aside = {.engine = engine, .place = place};
  char* line = NULL;
  size_t room = 0;
  while (getline(&line, &room, stdin) > 0) {
    line[strcspn(line, "\n")] = 0;
    if (strncmp(line, "aside ", 6) == 0) {
      aside.line = strdup(line + 6);
      aside.is_busy = true;
      if (pthread_create(&aside.thread, NULL, perform_aside, &aside) != 0) return 1;
      puts("0 ");
    } else if (strcmp(line, "is-busy") == 0) {
      printf("0 %d\n", aside.is_busy);
    } else if (strcmp(line, "finish") == 0) {
      pthread_join(aside.thread, NULL);
      fputs(aside.answer, stdout);
      free(aside.answer);
    } else if (!perform(engine, line, place, stdout)) {
      return 1;
    }
    fflush(stdout);
  }
  free(line);
  const int code = zelto_engine_shutdown(engine, NULL);
  zelto_engine_free(engine);
  return code;
}
