/*
 * What a language binding of Zelto Remote needs beside zelto_core.h.
 */
#ifndef ZELTO_BINDING_H
#define ZELTO_BINDING_H

#include "zelto_core.h"

#ifdef __cplusplus
extern "C" {
#endif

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
