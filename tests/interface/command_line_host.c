/* An application that would start its window where this one says so. */
#include <stdio.h>

#include "zelto_binding.h"

int main(int argument_count, char** arguments) {
  int32_t exit_code = -1;
  if (zelto_run_command_line(argument_count, arguments, &exit_code)) return exit_code;
  puts("a window opens");
  return 0;
}
